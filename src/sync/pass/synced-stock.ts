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

/** What the server holds of a record. */
type ServerState = Pick<WireRecord, 'entity' | 'data' | 'deleted'>;

/**
 * By what the phone's records move stock otherwise than the server's. Those that are not `there`
 * stand on the server as the phone has them, or would if they were not deleted.
 */
export function unsentChanges(
  tx: Database,
  there: ReadonlyMap<string, ServerState> = new Map(),
): StockChange[] {
  const waiting = tx
    .select({body: teamDirty.body})
    .from(teamDirty)
    .where(sql`${isOneOf(teamDirty.entity, MOVES_STOCK)} AND json_valid(${teamDirty.body})`)
    .all()
    .map(({body}) => JSON.parse(body) as WireRecord);
  const known = knownOf(tx, waiting);
  return waiting.flatMap((record, i) => {
    const sent = known[i]!.version > 0 ? {...record, deleted: false} : null;
    const onServer = there.get(record.id) ?? sent;
    if (onServer && isSame(record, onServer)) return [];
    return [...stockMovedBy(tx, record), ...undone(stockMovedBy(tx, onServer))];
  });
}

/** As nearly all are: to ask for each one's purchase would take long. */
export function isSame(record: ServerState, {data, deleted}: ServerState): boolean {
  const fields = Object.entries(record.data);
  return record.deleted === deleted && fields.every(([field, value]) => data[field] === value);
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
