import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {roundQty, writeoffDay} from '#/domain';
import {
  assertBrigadeRecordChangeable,
  assertNoBrigadeMove,
  assertPlaceWritable,
} from '#/ledger/crews/guards';
import {brigadeRecordDeleting, brigadeRecordSaved} from '#/ledger/crews/record-hooks';
import {dayToStore} from '#/ledger/limits';
import type {Past} from '#/ledger/past/corrections';
import {changePast, enterInPast} from '#/ledger/past/corrections';
import {putInTrash} from '#/ledger/trash/trash';
import {takeVersionsAlong} from '#/ledger/trash/versions';
import {carriedSoFar, carryAlong} from './given-material';
import {changeStock, samePlace} from './places';
import type {FromWarehouse, Writeoff, WriteoffInput} from './writeoff-booking';
import {copyWriteoff, fromWarehouse, historyOf, writeoffMaterial} from './writeoff-booking';

export function getWriteoff(db: Database, writeoffId: string): Writeoff {
  const writeoff = findLive(db, writeoffs, writeoffId);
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

/** Gives the material back to where it was taken from, or takes it again. Part of the caller's transaction. */
export function returnWriteoffStock(
  tx: Database,
  writeoff: Writeoff,
  deps: ServiceDeps,
  sign: 1 | -1 = 1,
): void {
  const {material_id, object_id, qty, customer_qty: customer} = writeoff;
  const own = object_id ? writeoff.object_own_qty : 0;
  const places = [
    [object_id, {customer: sign * customer, own: sign * own}],
    [null, {own: sign * roundQty(qty - customer - own)}],
  ] as const;
  changeStock(tx, material_id, places, deps);
}

/** Its material stays where it is. */
export function retireWriteoffs(tx: Database, ids: readonly string[], deps: ServiceDeps): void {
  deleteLive(tx, writeoffs, isOneOf(writeoffs.id, ids), deps.now());
}

/**
 * Corrects what was used: `book` writes it anew, with the history of the old write-offs, and names its
 * records, and those that go with the old ones. It comes from where it would have come from then, and costs
 * what it would have cost. Part of the caller's transaction.
 */
export function useInstead(
  tx: Database,
  old: readonly Writeoff[],
  materialIds: readonly string[],
  deps: ServiceDeps,
  book: (warehouse: FromWarehouse) => Past,
): void {
  const used = old.map(({id}) => id);
  changePast(tx, [...old.map(({material_id}) => material_id), ...materialIds], deps, () => {
    for (const writeoff of old) returnWriteoffStock(tx, writeoff, deps);
    retireWriteoffs(tx, used, deps);
    const {gone = [], stands} = book(fromWarehouse(tx, old));
    return {gone: [...used, ...gone], stands};
  });
}

/** Part of the caller's transaction; what is deleted already is left alone. */
export function revertWriteoffs(
  tx: Database,
  writeoffIds: readonly string[],
  deps: ServiceDeps,
): void {
  const live = writeoffIds.flatMap(id => findLive(tx, writeoffs, id) ?? []);
  const gone = live.map(({id}) => id);
  const materials = live.map(writeoff => writeoff.material_id);
  changePast(tx, materials, deps, () => {
    for (const writeoff of live) returnWriteoffStock(tx, writeoff, deps);
    retireWriteoffs(tx, gone, deps);
    return {gone};
  });
}

/** A deleted write-off stands again, at its place among the entries. Part of the caller's transaction. */
export function restoreWriteoff(tx: Database, old: Writeoff, deps: ServiceDeps): string {
  assertPlaceWritable(tx, old.object_id, deps);
  const restored = enterInPast(tx, [old.material_id], deps, () => {
    returnWriteoffStock(tx, old, deps, -1);
    return copyWriteoff(tx, old, {output_id: null, for_date: writeoffDay(old)}, deps);
  });
  brigadeRecordSaved(tx, 'writeoffs', restored, deps, old.id);
  return restored;
}

export function deleteWriteoff(db: Database, writeoffId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    freeWriteoff(tx, writeoffId);
    assertBrigadeRecordChangeable(tx, 'writeoffs', writeoffId, deps);
    brigadeRecordDeleting(tx, 'writeoffs', writeoffId, deps);
    revertWriteoffs(tx, [writeoffId], deps);
    putInTrash(tx, 'writeoff', writeoffId, deps);
  });
}

type Correction = Pick<WriteoffInput, 'material_id' | 'qty' | 'object_id' | 'for_date'>;

const isSameUse = (old: Writeoff, {material_id, qty, object_id}: Correction) =>
  old.material_id === material_id &&
  old.qty === roundQty(qty) &&
  samePlace(old.object_id, object_id);

function writeOffAnew(
  tx: Database,
  old: Writeoff,
  {material_id, qty, object_id, for_date}: Correction,
  deps: ServiceDeps,
): string {
  const {from_report} = old;
  const carried = carriedSoFar(tx, 'writeoff', old.id);
  let newId = '';
  useInstead(tx, [old], [material_id], deps, warehouse => {
    const history = historyOf(old, material_id);
    const line = {material_id, qty, object_id, for_date, from_report, history, warehouse};
    const used = {object_id, date: for_date ?? writeoffDay(old), lines: [line]};
    const given = carryAlong(tx, {id: old.id, carried}, used, deps);
    newId = writeoffMaterial(tx, given.lines[0]!, deps);
    return {...given, stands: [newId, ...given.stands]};
  });
  return newId;
}

/** The same use in another quantity. Part of the caller's transaction. */
export function correctWriteoffQty(
  tx: Database,
  writeoffId: string,
  qty: Quantity,
  deps: ServiceDeps,
): string {
  const old = freeWriteoff(tx, writeoffId);
  return writeOffAnew(tx, old, {...old, qty, for_date: writeoffDay(old)}, atOneMoment(deps));
}

/** The day stays unless another is given. */
export function updateWriteoff(
  db: Database,
  writeoffId: string,
  input: Correction,
  clock: ServiceDeps,
): string {
  return db.transaction(tx => {
    // The new write-off is known by its time for the one that the old one was.
    const deps = atOneMoment(clock);
    const old = freeWriteoff(tx, writeoffId);
    assertNoBrigadeMove(tx, old.object_id, input.object_id);
    assertBrigadeRecordChangeable(tx, 'writeoffs', writeoffId, deps);
    const {for_date = writeoffDay(old)} = input;
    let newId = '';
    if (isSameUse(old, input)) {
      retireWriteoffs(tx, [old.id], deps);
      newId = copyWriteoff(tx, old, {for_date: for_date && dayToStore(for_date)}, deps);
    } else {
      newId = writeOffAnew(tx, old, {...input, for_date}, deps);
    }
    brigadeRecordSaved(tx, 'writeoffs', newId, deps, writeoffId);
    takeVersionsAlong(tx, 'writeoff', writeoffId);
    return newId;
  });
}
