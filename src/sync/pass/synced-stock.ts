import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamDirty, teamStock} from '#/db/schema/team';
import {roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import type {WireRecord} from '#/server/formats/team-records';
import {isAt, MOVES_STOCK, stockMovedBy} from './moved-stock';
import {knownOf} from './versions';

/** What the phone has added to a stock row, which holds `now`, since the server last knew it. */
export function addedSinceSync(tx: Database, record: WireRecord, now: PlaceQty): PlaceQty {
  const held = tx.select().from(teamStock).where(eq(teamStock.record_id, record.id)).all()[0];
  if (!held) return knownOf(tx, [record])[0]!.version === 0 ? now : addedByUnsent(tx, record);
  const {own_qty: own, customer_qty: customer} = held;
  return {own: roundQty(now.own - own), customer: roundQty(now.customer - customer)};
}

/** For a row that an earlier release has synced: the records that wait tell what they have added. */
function addedByUnsent(tx: Database, {data}: WireRecord): PlaceQty {
  const waiting = tx
    .select({body: teamDirty.body})
    .from(teamDirty)
    .where(sql`${isOneOf(teamDirty.entity, MOVES_STOCK)} AND json_valid(${teamDirty.body})`)
    .all()
    .map(({body}) => JSON.parse(body) as WireRecord);
  const known = knownOf(tx, waiting);
  const changes = waiting.flatMap((record, i) => {
    const isNew = known[i]!.version === 0;
    // A new record that is gone again has added nothing, nor has an old one that stands.
    if (isNew === record.deleted) return [];
    const sign = isNew ? 1 : -1;
    return stockMovedBy(tx, {...record, deleted: false})
      .filter(change => isAt(change, data.material_id, data.object_id))
      .map(({own, customer}) => ({own: sign * own, customer: sign * customer}));
  });
  const total = (part: keyof PlaceQty) =>
    roundQty(changes.reduce((sum, change) => sum + change[part], 0));
  return {own: total('own'), customer: total('customer')};
}
