import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamStock} from '#/db/schema/team';
import {roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {BATCH_RECORDS} from '#/server/formats/team-records';
import {MOVES_STOCK} from '#/sync/capture/stock-movements';
import type {StockChange} from './moved-stock';
import {isAt, stockMovedBy, undone, without} from './moved-stock';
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
  return without(now, {own: held.own_qty, customer: held.customer_qty});
}

/** For a row that an earlier release has synced: the records that wait tell what they have added. */
function addedByUnsent(tx: Database, {data}: WireRecord): PlaceQty {
  return addedAt(movedBy(tx, unsentRecords(tx)), data);
}

/** What the server holds of a record. */
type ServerState = Pick<WireRecord, 'entity' | 'data' | 'deleted'>;

export interface UnsentRecord {
  record: WireRecord;
  /** Null when the server has none. */
  onServer: ServerState | null;
}

/** The records of a pull that is under way. */
export type FindPulled = (entity: Entity, ids: readonly string[]) => readonly RemoteRecord[];

/**
 * The records that move stock otherwise than the server's. Those that were not pulled stand on the
 * server as the phone has them, or would if they were not deleted. `isSame` spares a look at captures
 * that are known to be what the server has.
 */
export function unsentRecords(
  tx: Database,
  pulled: FindPulled = () => [],
  isSame: (id: string, seq: number) => boolean = () => false,
): UnsentRecord[] {
  const found: UnsentRecord[] = [];
  for (const entity of MOVES_STOCK) {
    const waiting = tx
      .values<[string, number]>(
        sql`SELECT record_id, seq FROM _team_dirty WHERE entity = ${entity}`,
      )
      .flatMap(([id, seq]) => (isSame(id, seq) ? [] : id));
    for (let i = 0; i < waiting.length; i += BATCH_RECORDS) {
      const ids = waiting.slice(i, i + BATCH_RECORDS);
      const there = new Map(pulled(entity, ids).map(record => [record.id, record]));
      const records = waitingRecords(tx, entity, ids).map(({record}) => record);
      const known = knownOf(tx, records);
      for (const [j, record] of records.entries()) {
        const sent = known[j]!.version > 0 ? {...record, deleted: false} : null;
        const onServer = there.get(record.id) ?? sent;
        if (!onServer || !isAlike(record, onServer)) found.push({record, onServer});
      }
    }
  }
  return found;
}

/** Damaged ones left out. */
export function waitingRecords(
  tx: Database,
  entity: Entity,
  ids: readonly string[],
): {record: WireRecord; seq: number}[] {
  return tx
    .values<[string, number]>(
      sql`SELECT body, seq FROM json_each(${JSON.stringify(ids)}) CROSS JOIN _team_dirty
      WHERE entity = ${entity} AND record_id = value AND json_valid(body)`,
    )
    .map(([body, seq]) => ({record: JSON.parse(body) as WireRecord, seq}));
}

/** As nearly all are: to ask for each one's purchase would take long. */
export function isAlike(record: ServerState, {data, deleted}: ServerState): boolean {
  const fields = Object.entries(record.data);
  return record.deleted === deleted && fields.every(([field, value]) => data[field] === value);
}

/** By what the phone's records move stock otherwise than the server's. */
export function movedBy(tx: Database, unsent: readonly UnsentRecord[]): StockChange[] {
  return unsent.flatMap(({record, onServer}) => [
    ...stockMovedBy(tx, record),
    ...undone(stockMovedBy(tx, onServer)),
  ]);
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
