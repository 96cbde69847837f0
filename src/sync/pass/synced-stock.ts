import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamDirty, teamStock} from '#/db/schema/team';
import {roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import type {WireRecord} from '#/server/formats/team-records';
import type {StockChange} from './moved-stock';
import {isAt, MOVES_STOCK, stockMovedBy, undone} from './moved-stock';
import {knownOf} from './versions';

/** As a record names it. */
type Place = WireRecord['data'];

/** What a stock row or a write-off held on the server; nothing is known of what an earlier release has synced. */
export function heldAtSync(tx: Database, id: string) {
  return tx.select().from(teamStock).where(eq(teamStock.record_id, id)).all()[0];
}

/** What the phone has added to a stock row, which holds `now`, since the server last knew it. */
export function addedSinceSync(tx: Database, record: WireRecord, now: PlaceQty): PlaceQty {
  const held = heldAtSync(tx, record.id);
  if (!held) return knownOf(tx, [record])[0]!.version === 0 ? now : addedByUnsent(tx, record);
  const {own_qty: own, customer_qty: customer} = held;
  return {own: roundQty(now.own - own), customer: roundQty(now.customer - customer)};
}

/** For a row that an earlier release has synced: the records that wait tell what they have added. */
function addedByUnsent(tx: Database, {data}: WireRecord): PlaceQty {
  return addedAt(unsentChanges(tx), data);
}

/**
 * By what the phone's records differ from the server's. `deletedThere` are those that the server has
 * deleted, though the phone may keep them.
 */
export function unsentChanges(
  tx: Database,
  deletedThere: ReadonlySet<string> = new Set(),
): StockChange[] {
  const waiting = tx
    .select({body: teamDirty.body})
    .from(teamDirty)
    .where(sql`${isOneOf(teamDirty.entity, MOVES_STOCK)} AND json_valid(${teamDirty.body})`)
    .all()
    .map(({body}) => JSON.parse(body) as WireRecord);
  const known = knownOf(tx, waiting);
  return waiting.flatMap((record, i) => {
    const standsThere = known[i]!.version > 0 && !deletedThere.has(record.id);
    if (standsThere !== record.deleted) return [];
    const changes = stockMovedBy(tx, {...record, deleted: false});
    return record.deleted ? undone(changes) : changes;
  });
}

export function addedAt(
  changes: readonly StockChange[],
  {material_id, object_id}: Place,
): PlaceQty {
  const there = changes.filter(change => isAt(change, material_id, object_id));
  const total = (part: keyof PlaceQty) =>
    roundQty(there.reduce((sum, change) => sum + change[part], 0));
  return {own: total('own'), customer: total('customer')};
}
