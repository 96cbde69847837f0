import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {writeoffs} from '#/db/schema/ledger';
import {returnWriteoff, roundQty, writeoffDay} from '#/domain';
import {assertBrigadeRecordChangeable, assertNoBrigadeMove} from '#/ledger/crews/guards';
import {
  brigadeRecordDeleting,
  brigadeRecordSaved,
  recordReplaced,
} from '#/ledger/crews/record-hooks';
import {putInTrash} from '#/ledger/trash/trash';
import {materialForRevert, saveStockBalance, stockBalance} from './materials';
import {addToPlace, samePlace} from './places';
import type {Writeoff, WriteoffInput} from './writeoff-booking';
import {withFormerBooking, withLegacyWarehouse, writeoffMaterial} from './writeoff-booking';

function findLive(db: Database, writeoffId: string): Writeoff | null {
  const writeoff = db.select().from(writeoffs).where(eq(writeoffs.id, writeoffId)).get();
  return writeoff && !writeoff.deleted_at ? writeoff : null;
}

export function getWriteoff(db: Database, writeoffId: string): Writeoff {
  const writeoff = findLive(db, writeoffId);
  if (!writeoff) throw new DomainError('Списание уже удалено');
  return writeoff;
}

/** What an output wrote off changes with the output only. */
function freeWriteoff(db: Database, writeoffId: string): Writeoff {
  const writeoff = getWriteoff(db, writeoffId);
  if (writeoff.output_id) {
    throw new DomainError('Это списание по выработке - правьте выработку');
  }
  return writeoff;
}

/** Gives the material back to where it was taken from. Part of the caller's transaction. */
export function returnWriteoffStock(tx: Database, writeoff: Writeoff, deps: ServiceDeps): void {
  const {material_id, object_id, qty, customer_qty: customer, object_own_qty} = writeoff;
  const stock = stockBalance(materialForRevert(tx, material_id));
  saveStockBalance(tx, material_id, returnWriteoff(stock, qty, customer), deps);
  const own = object_id ? object_own_qty : 0;
  if (object_id) addToPlace(tx, material_id, object_id, {customer, own}, deps);
  addToPlace(tx, material_id, null, {own: roundQty(qty - customer - own)}, deps);
}

function revertWriteoff(tx: Database, writeoff: Writeoff, deps: ServiceDeps): void {
  returnWriteoffStock(tx, writeoff, deps);
  const now = deps.now();
  tx.update(writeoffs)
    .set({deleted_at: now, updated_at: now})
    .where(eq(writeoffs.id, writeoff.id))
    .run();
}

/** Part of the caller's transaction; what is deleted already is left alone. */
export function revertWriteoffs(
  tx: Database,
  writeoffIds: readonly string[],
  deps: ServiceDeps,
): void {
  for (const id of writeoffIds) {
    const writeoff = findLive(tx, id);
    if (writeoff) revertWriteoff(tx, writeoff, deps);
  }
}

export function deleteWriteoff(db: Database, writeoffId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    const writeoff = freeWriteoff(tx, writeoffId);
    assertBrigadeRecordChangeable(tx, 'writeoffs', writeoffId);
    brigadeRecordDeleting(tx, 'writeoffs', writeoffId, deps);
    revertWriteoff(tx, writeoff, deps);
    putInTrash(tx, 'writeoff', writeoffId, deps);
  });
}

/** What the input leaves out stays: the day and whether a report made it. */
export function updateWriteoff(
  db: Database,
  writeoffId: string,
  input: Omit<WriteoffInput, 'output_id'>,
  clock: ServiceDeps,
): string {
  return db.transaction(tx => {
    // The new write-off is known by its time for the one that the old one was.
    const deps = atOneMoment(clock);
    const old = freeWriteoff(tx, writeoffId);
    assertNoBrigadeMove(tx, old.object_id, input.object_id);
    assertBrigadeRecordChangeable(tx, 'writeoffs', writeoffId);
    revertWriteoff(tx, old, deps);
    const renewed = {
      material_id: input.material_id,
      qty: input.qty,
      object_id: input.object_id,
      for_date: input.for_date === undefined ? writeoffDay(old) : input.for_date,
      from_report: input.from_report ?? old.from_report,
    };
    const former = samePlace(old.object_id, input.object_id) ? [old] : [];
    const newId = withLegacyWarehouse(tx, [old], () =>
      withFormerBooking(former, [renewed], () => writeoffMaterial(tx, renewed, deps)),
    );
    brigadeRecordSaved(tx, 'writeoffs', newId, deps, writeoffId);
    recordReplaced(tx, writeoffId, newId);
    return newId;
  });
}
