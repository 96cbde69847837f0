/*
 * Merges one material card into another within one `inBulk` run. After the checks, the stock,
 * history, norms and uses of the dropped card are put under the kept one, and the dropped card is
 * emptied and marked as deleted. Both cards are read once at the start, and whether a place is
 * short is noted before the places are joined, since joining can hide it. Costs are settled only
 * when records and uses have their new owner; after that come the crew's reserve, drafts, jobs and
 * the kept import, which name the card by its id.
 */
import {and, eq, isNotNull, isNull} from 'drizzle-orm';
import type {SQLiteUpdateSetSource} from 'drizzle-orm/sqlite-core';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {inBulk} from '#/db/immediately';
import {
  materials,
  materialStock,
  materialUses,
  purchaseItems,
  stockMoves,
  writeoffs,
} from '#/db/schema/ledger';
import {mergedAverage, roundQty} from '#/domain';
import {joinBuy} from '#/ledger/buying/served-wishes';
import {mergeLines} from '#/ledger/bills/line-sources';
import {noteJoined} from '#/ledger/crews/material-names';
import {hasReserve, moveGiven} from '#/ledger/crews/reserve';
import {renameInJobs} from '#/ledger/jobs/merged-records';
import {amountToStore} from '#/ledger/limits';
import {renameMaterialInDrafts} from '#/ledger/output/output-drafts';
import {changePast, makeGood, owesSome, paySinceMerge} from '#/ledger/past/corrections';
import {afterMerge} from '#/ledger/past/merged-cards';
import {pricedStock} from '#/ledger/stock/bought';
import type {Material} from '#/ledger/stock/materials';
import {isBrigadeMaterial} from '#/ledger/stock/materials';
import {addToPlace, placesOf} from '#/ledger/stock/places';
import {noteSuccessor} from '#/ledger/successors';
import {timeOfTouch} from '#/ledger/trash/versions';
import {renameInImport} from '#/recognition/prices/kept-import';
import {assertSameUnit, mergeNorms} from './merging';

/** The history, stock and norms of one material go over to another. It can't be undone. */
export function mergeMaterials(
  db: Database,
  keepId: string,
  dropId: string,
  deps: ServiceDeps,
  /** Another device has merged them before, and what its records cost is settled since. */
  isSettled = false,
): void {
  // Without this check one card would be both sides: its stock would be doubled and then the card
  // emptied and deleted.
  if (keepId === dropId) throw new DomainError('Нечего объединять');
  inBulk(db, tx => {
    const keep = liveMaterial(tx, keepId);
    const drop = liveMaterial(tx, dropId);
    assertAlike(keep, drop);
    assertNotHeld(tx, keep, drop);
    const now = deps.now();
    // Gives the helpers one fixed time, so that what the merge writes through them shares the
    // moment in `now`. New ids are still drawn one by one.
    const moment = {now: () => now, newId: () => deps.newId()};
    // Has to be read before `mergePlaces`: -10 on one card and 15 on the other become 5, and the
    // shortage that still needs a price could no longer be seen.
    const isOwing = [keepId, dropId].some(id => owesSome(placesOf(tx, id)));
    mergeLines(tx, 'material', keep, drop, moment);
    mergeCards(tx, keep, drop, now);
    mergePlaces(tx, keepId, dropId, moment);
    // Deleted records too: what comes back from the trash must find its material.
    for (const table of [purchaseItems, writeoffs, stockMoves]) {
      // Only rows of the dropped card match, so the kept card's own history gets no merge time.
      // `merged_at` is worked out from what the row had before.
      tx.update(table)
        .set({
          material_id: keepId,
          merged_at: afterMerge(table.merged_at, now),
          updated_at: timeOfTouch(table, now),
        })
        .where(eq(table.material_id, dropId))
        .run();
    }
    joinBuy(tx, keepId, dropId, moment);
    mergeNorms(tx, 'material_id', keepId, dropId, now);
    mergeUses(tx, keepId, dropId, now);
    // Runs after `mergeUses`, since it looks for uses under the kept card. `assertAlike` has made
    // sure that both cards are of one kind, so the kept one answers for both. Ordinary materials
    // that were short nowhere need no settlement.
    if (keep.is_reusable) payForUses(tx, keepId, moment);
    else if (isOwing && isSettled) makeGood(tx, keepId, moment);
    else if (isOwing) paySinceMerge(tx, keepId, now, moment);
    // `assertNotHeld` has already refused a dropped card that is still held, but entries that
    // cancel out, such as 1 given and 1 returned, can still name it.
    moveGiven(tx, dropId, keepId, now);
    renameMaterialInDrafts(tx, dropId, keepId, deps);
    renameInJobs(tx, dropId, keepId);
    renameInImport(tx, dropId, keepId);
    noteJoined(tx, drop, keep, deps);
    noteSuccessor(dropId, keepId);
  });
}

/**
 * Reads a card that must still be in use. A merge marks the dropped card as deleted, so merging
 * the same pair a second time ends here.
 */
function liveMaterial(tx: Database, materialId: string): Material {
  const material = findRow(tx, materials, materialId);
  if (!material || material.deleted_at) {
    throw new DomainError('Материал уже удалён или объединён');
  }
  return material;
}

function assertAlike(keep: Material, drop: Material): void {
  assertSameUnit(keep, drop);
  if (keep.is_reusable !== drop.is_reusable) {
    throw new DomainError(
      'Многоразовое и обычное не объединяются - у них разный учёт себестоимости',
    );
  }
}

/** The crew, the server and the other devices go on naming the card that was handed over: it has to stay. */
function assertNotHeld(tx: Database, keep: Material, drop: Material): void {
  if ([keep, drop].some(({id}) => isBrigadeMaterial(tx, id))) {
    throw new DomainError('Материал, который передал заказчик, с другим не объединяется');
  }
  // Only the dropped card's reserve stands in the way, because the kept card's id remains valid
  // for whoever holds it.
  if (!hasReserve(tx, drop.id)) return;
  // Merging the other way round would drop the present `keep`, so it is advised only while the
  // crew holds none of that one.
  const advice = hasReserve(tx, keep.id)
    ? 'Сначала дождитесь списаний или возврата'
    : `Объедините наоборот: откройте «${keep.name}» и выберите «${drop.name}»`;
  throw new DomainError(`«${drop.name}» выдан бригаде и ещё у неё. ${advice}`);
}

function mergeCards(tx: Database, keep: Material, drop: Material, now: string): void {
  // The averages come from the cards as they were before the merge: 10 own at 10 000 and 30 at 20
  // 000 give 17 500. `bill_price` and the threshold fall back to the dropped card only when they
  // are null, so a 0 on the kept card stands.
  changeRow(tx, materials, keep.id, {
    stock_qty: roundQty(keep.stock_qty + drop.stock_qty),
    customer_qty: roundQty(keep.customer_qty + drop.customer_qty),
    avg_price: mergedAverage(pricedStock(tx, keep), pricedStock(tx, drop)),
    merged_at: now,
    bill_price: keep.bill_price ?? drop.bill_price,
    low_stock_threshold: keep.low_stock_threshold ?? drop.low_stock_threshold,
    updated_at: now,
  });
  // The row stays, emptied so that its stock is not counted twice. `deleted_at` is what
  // `liveMaterial` goes by.
  changeRow(tx, materials, drop.id, {
    stock_qty: 0,
    customer_qty: 0,
    deleted_at: now,
    updated_at: now,
  });
}

/**
 * Adds the dropped card's stock to the kept card place by place, own and customer parts apart, so
 * the places go on summing up to the card. A minus is added too: -10 on a site with 15 leaves 5.
 */
function mergePlaces(tx: Database, keepId: string, dropId: string, deps: ServiceDeps): void {
  const places = tx
    .select()
    .from(materialStock)
    .where(and(eq(materialStock.material_id, dropId), isNull(materialStock.deleted_at)))
    .all();
  for (const {id, object_id, own_qty, customer_qty} of places) {
    addToPlace(tx, keepId, object_id, {own: own_qty, customer: customer_qty}, deps);
    // The amounts are now with the kept card, so the old row goes to zero but is not deleted.
    changeRow(tx, materialStock, id, {own_qty: 0, customer_qty: 0, updated_at: deps.now()});
  }
}

/** What one card had no price for gets its share of the other one's. */
function payForUses(tx: Database, keepId: string, deps: ServiceDeps): void {
  const free = tx
    .select({id: materialUses.id})
    .from(materialUses)
    .where(
      and(
        eq(materialUses.material_id, keepId),
        eq(materialUses.cost, 0),
        isNull(materialUses.deleted_at),
      ),
    )
    .all();
  // When no use is without a cost, the past is left as it is.
  if (free.length === 0) return;
  changePast(tx, [keepId], deps, () => ({stands: free.map(({id}) => id)}));
}

/** An object on which both were used keeps one use, at the cost of the two. */
function mergeUses(tx: Database, keepId: string, dropId: string, now: string): void {
  // What a use gets when it changes owner, whether it is live, deleted or about to be closed.
  const ofDropped = {material_id: keepId, merged_at: afterMerge(materialUses.merged_at, now)};
  // Deleted uses change owner but add nothing to a live use on the same object, as their cost does
  // not count while they are in the trash.
  tx.update(materialUses)
    .set(ofDropped)
    .where(and(eq(materialUses.material_id, dropId), isNotNull(materialUses.deleted_at)))
    .run();
  const usesOf = (materialId: string) =>
    tx
      .select()
      .from(materialUses)
      .where(and(eq(materialUses.material_id, materialId), isNull(materialUses.deleted_at)))
      .all();
  // Live uses of the kept card by object, to find the one that a dropped card's use would stand
  // beside.
  const kept = new Map(usesOf(keepId).map(use => [use.object_id, use]));
  const change = (id: string, values: SQLiteUpdateSetSource<typeof materialUses>) =>
    changeRow(tx, materialUses, id, {...values, updated_at: now});
  for (const {id, object_id, cost} of usesOf(dropId)) {
    const same = kept.get(object_id);
    if (same) {
      // The surviving use takes the sum, so the object's cost is the same as with two uses.
      change(same.id, {cost: amountToStore(same.cost + cost)});
      // The other use is closed as well as moved; left live, its cost would count twice.
      change(id, {...ofDropped, deleted_at: now});
    } else {
      change(id, ofDropped);
    }
  }
}
