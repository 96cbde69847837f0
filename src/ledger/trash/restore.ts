/*
 * Brings a line of the trash back into the books. restoreFromTrash checks the line, picks a
 * restorer by its kind and removes the line from the trash, all in one transaction, so a refusal
 * at any step undoes the steps before it. Records are read with the parts deleted alongside them
 * and posted through the same writers that enter new ones, so they get a new id; objects,
 * materials and works are revived in place. Restorers check objects and materials before they
 * write. Every new id begins with a head derived from the deleted record, by which devices
 * recognise a restored one.
 */
import type {SQL} from 'drizzle-orm';
import {and, between, eq, inArray, isNotNull} from 'drizzle-orm';
import type {SQLiteColumn, SQLiteTable} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive, findRow} from '#/db/find-row';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {
  cashOps,
  materials,
  materialUses,
  outputItems,
  outputPhotos,
  outputs,
  purchaseItems,
  purchasePhotos,
  purchases,
  stockMoves,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import {restorePurchase} from '#/ledger/buying/purchase-edits';
import {expensesOf} from '#/ledger/buying/purchases';
import {brigadeRecordSaved} from '#/ledger/crews/record-hooks';
import {reviveJob} from '#/ledger/jobs/jobs';
import {assertCashOpOwnChangeable, createCashOp} from '#/ledger/money/cash';
import {getObject} from '#/ledger/objects/objects';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {writeOutput} from '#/ledger/output/outputs';
import {changePast, enterInPast} from '#/ledger/past/corrections';
import {insertMove} from '#/ledger/stock/moves';
import {useAgain} from '#/ledger/stock/reusable';
import {restoreWriteoff, returnWriteoffStock} from '#/ledger/stock/writeoff-edits';
import {depsOfRestore} from './restored-ids';
import {deleted, reviveMaterial, reviveObject, reviveWork} from './revive';
import type {TrashKind} from './trash';
import {leaveTrash, TRASH_DAYS, trashCutoff} from './trash';
import {descendants, hasOtherVersion, isBackFromElsewhere} from './versions';

const CORRECTED_SINCE = 'Запись уже на месте - её исправили позже';
const RESTORED_ELSEWHERE = 'Запись уже на месте - её вернули на другом устройстве';

/** Gives back the record's id, or that of the record posted in its place. */
type Restorer = (tx: Database, recordId: string, deps: ServiceDeps, trashedAt: string) => string;

/**
 * A null id is skipped: a record may stand on no object, as a move from the general stock does.
 */
function assertObjectsLive(tx: Database, ...objectIds: (string | null)[]): void {
  for (const id of objectIds) {
    if (id && !getObject(tx, id)) {
      throw new DomainError('Объект этой записи удалён - сначала верните объект из корзины');
    }
  }
}

/**
 * Names only the first deleted material it finds, so with several the user learns of them one
 * restore at a time.
 */
function assertMaterialsLive(tx: Database, lines: readonly {material_id: string}[]): void {
  const ids = lines.map(line => line.material_id);
  const [material] = tx
    .select({name: materials.name})
    .from(materials)
    .where(and(inArray(materials.id, ids), isNotNull(materials.deleted_at)))
    .limit(1)
    .all();
  if (material) {
    throw new DomainError(`Материал «${material.name}» удалён - сначала верните его из корзины`);
  }
}

type Part = SQLiteTable & {deleted_at: SQLiteColumn};

/** Reads the rows that went with the record, not those removed from it earlier. */
function deletedWith(
  tx: Database,
  {id, deleted_at}: {id: string; deleted_at: string},
  trashedAt: string,
) {
  // Another device may have deleted it later.
  const until = deleted_at > trashedAt ? deleted_at : trashedAt;
  return <Table extends Part>(table: Table, parent: SQLiteColumn, which?: SQL) =>
    tx
      .select()
      .from(table as Part)
      .where(and(eq(parent, id), between(table.deleted_at, deleted_at, until), which))
      .orderBy(storageOrder(table))
      .all() as Table['$inferSelect'][];
}

const restoreOutput: Restorer = (tx, outputId, deps, trashedAt) => {
  const old = deleted(findRow(tx, outputs, outputId));
  assertObjectsLive(tx, old.object_id);
  const gone = deletedWith(tx, old, trashedAt);
  const items = gone(outputItems, outputItems.output_id);
  const photos = gone(outputPhotos, outputPhotos.output_id);
  const written = gone(writeoffs, writeoffs.output_id);
  // Uses are found by their object: the output has no index.
  const isThere = eq(materialUses.object_id, old.object_id);
  const used = gone(materialUses, materialUses.output_id, isThere);
  // Runs before anything is written, and covers the uses too, which are only booked at the end.
  assertMaterialsLive(tx, [...written, ...used]);
  // The old write-offs go in as kept, with writeoffs left empty, so that they aren't entered a
  // second time as new ones. The works of the old lines are allowed even if since removed from the
  // object, and recorded_at keeps the original time of entry.
  const input = {
    ...old,
    items,
    writeoffs: [],
    kept: written,
    photo_uris: photos.map(({uri}) => uri),
    allow_removed_work_ids: items.map(item => item.object_work_id),
    recorded_at: old.created_at,
  };
  let restored = '';
  const taken = written.map(writeoff => writeoff.material_id);
  changePast(tx, taken, deps, () => {
    // Deleting gave this stock back, so -1 turns the return round and takes it out again before
    // the output is written.
    for (const writeoff of written) returnWriteoffStock(tx, writeoff, deps, -1);
    restored = writeOutput(tx, input, deps);
    // Reports the write-offs that now stand under the new output; its id leaves the callback
    // through the outer variable.
    return {stands: getOutputForEdit(tx, restored)!.writeoffs.map(({id}) => id)};
  });
  // Gets both ids, so that what crews know of the deleted output can pass to the new one.
  brigadeRecordSaved(tx, 'outputs', restored, deps, outputId);
  // Each is known for itself, or the others would pass for what another device has brought back of it.
  for (const use of used) useAgain(tx, use, {output_id: restored}, depsOfRestore(use.id, deps));
  return restored;
};

const bringPurchaseBack: Restorer = (tx, purchaseId, deps, trashedAt) => {
  const old = deleted(findRow(tx, purchases, purchaseId));
  assertObjectsLive(tx, old.object_id);
  const gone = deletedWith(tx, old, trashedAt);
  const items = gone(purchaseItems, purchaseItems.purchase_id);
  const photos = gone(purchasePhotos, purchasePhotos.purchase_id);
  // Rows come in storage order, while the list of uris carries the order of the photos, so
  // position has to decide.
  photos.sort((a, b) => a.position - b.position);
  assertMaterialsLive(tx, items);
  const paidBeside = descendants(tx, 'cash', expensesOf(tx, old.created_at)).map(({id}) => id);
  // Of the expenses entered beside the purchase, only those trashed at the same moment come back
  // with it; one that was deleted separately stays in the trash.
  const expenses = tx
    .select()
    .from(trash)
    .where(and(isOneOf(trash.record_id, paidBeside), eq(trash.created_at, trashedAt)))
    .all();
  // An expense that is already back is skipped, as throwing would undo the purchase as well. The
  // nested call replaces the purchase's id head with the expense's own, so each is recognised for
  // itself.
  for (const line of expenses) if (!whyNotBack(tx, line)) restoreFromTrash(tx, line.id, deps);
  return restorePurchase(
    tx,
    old,
    {
      ...old,
      items,
      photo_uris: photos.map(({uri}) => uri),
      // Somebody else's payment doesn't become the user's by coming back.
      cash_out: old.total === 0 || gone(cashOps, cashOps.purchase_id).length > 0,
    },
    deps,
  );
};

const restoreCashOp: Restorer = (tx, opId, deps) => {
  const old = deleted(findRow(tx, cashOps, opId));
  // Comes first, so that a crew's payout is refused with its own message whatever the state of the
  // object.
  assertCashOpOwnChangeable(tx, old);
  assertObjectsLive(tx, old.object_id);
  return createCashOp(tx, old, deps);
};

const bringWriteoffBack: Restorer = (tx, writeoffId, deps) => {
  const old = deleted(findRow(tx, writeoffs, writeoffId));
  assertObjectsLive(tx, old.object_id);
  assertMaterialsLive(tx, [old]);
  return restoreWriteoff(tx, old, deps);
};

const restoreMove: Restorer = (tx, moveId, deps) => {
  const old = deleted(findRow(tx, stockMoves, moveId));
  // Both ends of the move must be live; the end in the general stock is null and passes.
  assertObjectsLive(tx, old.from_object_id, old.to_object_id);
  assertMaterialsLive(tx, [old]);
  return enterInPast(tx, [old.material_id], deps, () =>
    insertMove(tx, old, deps, {elsewhere: old.elsewhere}),
  );
};

const restoreUse: Restorer = (tx, useId, deps) => {
  const old = deleted(findRow(tx, materialUses, useId));
  assertObjectsLive(tx, old.object_id);
  assertMaterialsLive(tx, [old]);
  // If the output that the use belonged to is still deleted, the use comes back on its object
  // without it, rather than pointing to a deleted row.
  const isOfWork = hasLive(tx, outputs, eq(outputs.id, old.output_id ?? ''));
  const restored = useAgain(tx, old, {output_id: isOfWork ? old.output_id : null}, deps);
  // No id means that the object already has a live use of this material. restoreOutput ignores
  // that case, but here the use is all that was asked for, so it is a refusal.
  if (!restored) {
    throw new DomainError('На этом объекте использование уже отмечено заново - возвращать нечего');
  }
  return restored;
};

const restoreWork: Restorer = (tx, workTypeId, deps) => {
  // The row itself isn't needed, only the check on it; the revival goes by id.
  deleted(findRow(tx, workTypes, workTypeId));
  return reviveWork(tx, workTypeId, deps);
};

/**
 * Keyed by TrashKind, so a new kind doesn't compile until it has a restorer here.
 */
const RESTORERS: Record<TrashKind, Restorer> = {
  output: restoreOutput,
  purchase: bringPurchaseBack,
  cash: restoreCashOp,
  writeoff: bringWriteoffBack,
  move: restoreMove,
  use: restoreUse,
  object: reviveObject,
  material: reviveMaterial,
  work_type: restoreWork,
  job: reviveJob,
};

/** What is in the books again isn't brought back. */
function whyNotBack(tx: Database, line: typeof trash.$inferSelect): string | null {
  // Gives the message instead of throwing, because bringPurchaseBack only skips such a line while
  // restoreFromTrash refuses it. Null means that it may come back.
  const {record_id: recordId, created_at: trashedAt} = line;
  const kind = line.kind as TrashKind;
  if (line.restored_at) return 'Уже возвращено';
  if (hasOtherVersion(tx, {kind, recordId, trashedAt})) return CORRECTED_SINCE;
  return isBackFromElsewhere(tx, kind, recordId) ? RESTORED_ELSEWHERE : null;
}

/**
 * Posts a deleted record anew, as if it were entered today, or revives an object, a material or a
 * work in place.
 */
export function restoreFromTrash(db: Database, trashId: string, deps: ServiceDeps): string {
  return db.transaction(tx => {
    const line = findLive(tx, trash, trashId);
    if (!line) throw new DomainError('В корзине этого уже нет');
    // Strictly older than the cutoff, so a line of exactly thirty days still passes.
    if (line.created_at < trashCutoff(deps.now())) {
      throw new DomainError(`Прошло больше ${TRASH_DAYS} дней - вернуть нельзя`);
    }
    const refusal = whyNotBack(tx, line);
    if (refusal) throw new DomainError(refusal);
    const {record_id: recordId, created_at: trashedAt} = line;
    const restore = RESTORERS[line.kind as TrashKind];
    const restoredId = restore(tx, recordId, depsOfRestore(recordId, deps), trashedAt);
    // Comes last and gets both ids, which differ for a record posted anew and are equal for a card
    // revived in place.
    leaveTrash(tx, recordId, restoredId, deps);
    return restoredId;
  });
}
