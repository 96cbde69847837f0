import {and, eq, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {marksOf} from '#/db/migrations/0046_merged_cards';
import {isOneOf} from '#/db/one-of';
import {materials, purchaseItems, writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {groupBy} from '#/domain';
import {placeCarried} from '#/ledger/crews/carried-material';
import {noteJoined} from '#/ledger/crews/material-names';
import {afterMerge, withCards} from '#/ledger/past/merged-cards';
import {noteSuccessor} from '#/ledger/successors';
import {isRestoredId, originalsOf} from '#/ledger/trash/restored-ids';
import type {Entity, RemoteRecord} from '#/server/formats/team-records';
import {literal} from '#/sync/capture/statements';
import {MOVES_STOCK} from './object-stock';
import {noteReceived} from './received-prices';

// On which card a record was entered, where in the order, and when it got its price, doesn't travel. Without
// it a correction would mix what two cards or two weeks cost, here and then on every device. The capture is
// off: this is no news.

const ON_CARDS: readonly Entity[] = [...MOVES_STOCK, 'material_uses'];

/** Takes in the records: only a merge elsewhere gives one that is known here another card. */
export function followMerges(
  tx: Database,
  entity: Entity,
  records: readonly RemoteRecord[],
  deps: ServiceDeps,
  apply: () => void,
): void {
  if (!ON_CARDS.includes(entity) || records.length === 0) return apply();
  const table = sql.identifier(entity);
  const cards = records.map(({id, data, updated_at}) => [id, data.material_id, updated_at]);
  const merged = tx.all<{id: string; dropped: string; kept: string; at: string}>(sql`
    SELECT here.id, here.material_id AS dropped, record.value ->> 1 AS kept,
      coalesce((SELECT deleted_at FROM materials WHERE id = here.material_id), record.value ->> 2) AS at
    FROM json_each(${JSON.stringify(cards)}) record JOIN ${table} here ON here.id = record.value ->> 0
    WHERE here.material_id <> record.value ->> 1`);
  for (const [dropped, moved] of groupBy(merged, record => record.dropped)) {
    const [{kept}] = moved;
    noteSuccessor(dropped, kept);
    const [from, to] = [dropped, kept].map(id => findRow(tx, materials, id));
    if (from && to) noteJoined(tx, from, to, deps);
    // Where each device has joined one of two cards into the other, both stand, and what is left here has another price.
    const leaving = moved.map(({id}) => id);
    if (from?.deleted_at === null) noteReceived(tx, entity, leaving, deps);
  }
  for (const {id, at} of merged) {
    tx.run(sql`UPDATE ${table} SET merged_at = ${afterMerge(sql`merged_at`, at)} WHERE id = ${id}`);
  }
  apply();
  const ids = records.map(({id}) => literal(id)).join(', ');
  for (const mark of marksOf(entity, `${entity}.id IN (${ids})`)) tx.run(sql.raw(mark));
  if (entity === 'purchase_items') followCorrections(tx, ids);
  if (entity === 'stock_moves') placeCarried(tx, entity, sql.raw(ids));
  if (entity !== 'writeoffs') return;
  keepPlaces(tx, ids);
  for (const {id} of records) if (isRestoredId(id)) putBackInPlace(tx, id);
  placeCarried(tx, entity, sql.raw(ids));
}

/** What came back from the trash elsewhere stands where it stood before it was deleted. */
function putBackInPlace(tx: Database, restoredId: string): void {
  const restored = findRow(tx, writeoffs, restoredId);
  if (!restored || restored.entered_at !== null) return;
  const {output_id, material_id} = restored;
  const isOriginal = output_id
    ? isOneOf(writeoffs.output_id, originalsOf(tx, 'outputs', output_id))
    : isOneOf(writeoffs.id, originalsOf(tx, 'writeoffs', restoredId));
  const [first] = tx
    .select({at: sql<string | null>`min(coalesce(entered_at, created_at))`})
    .from(writeoffs)
    .where(and(isOriginal, eq(writeoffs.material_id, material_id)))
    .all();
  if (!first?.at) return;
  changeRow(tx, writeoffs, restoredId, {entered_at: first.at});
}

/**
 * A write-off that was corrected elsewhere stands where the old one stood, which went as it came. What its work hadn't
 * taken before stands where the work does.
 */
function keepPlaces(tx: Database, ids: string): void {
  tx.run(sql`
    UPDATE writeoffs SET entered_at = coalesce((
      SELECT min(coalesce(old.entered_at, old.created_at)) FROM writeoffs old
      -- The time of its last change is the one that an index knows.
      WHERE old.material_id = writeoffs.material_id AND old.updated_at = writeoffs.created_at
        AND old.deleted_at = writeoffs.created_at
    ), (
      SELECT min(old.created_at) FROM outputs old
      WHERE old.deleted_at = writeoffs.created_at AND writeoffs.output_id IS NOT NULL))
    WHERE id IN (${sql.raw(ids)}) AND entered_at IS NULL`);
}

/** The lines of a purchase that was corrected elsewhere are new here; it has the time of making of the old one. */
function followCorrections(tx: Database, ids: string): void {
  const versions = tx.all<{now: string; old: string | null}>(sql`
    SELECT DISTINCT p.id AS now, (
      SELECT old.id FROM purchases old
      WHERE old.created_at = p.created_at AND old.deleted_at <= line.created_at
      ORDER BY old.deleted_at DESC LIMIT 1) AS old
    FROM purchase_items line JOIN purchases p ON p.id = line.purchase_id
    WHERE line.id IN (${sql.raw(ids)}) AND line.created_at > p.created_at AND line.deleted_at IS NULL`);
  const linesOf = (purchases: readonly string[]) =>
    tx
      .select()
      .from(purchaseItems)
      .where(isOneOf(purchaseItems.purchase_id, purchases))
      .orderBy(storageOrder(purchaseItems))
      .all();
  for (const [old, parts] of groupBy(versions, version => version.old)) {
    const before = old === null ? [] : linesOf([old]);
    if (before.every(line => line.merged_at === null)) continue;
    const lines = linesOf(parts.map(part => part.now)).filter(line => line.deleted_at === null);
    withCards(before, lines).forEach(({merged_at}, i) =>
      changeRow(tx, purchaseItems, lines[i]!.id, {merged_at}),
    );
  }
}
