import {and, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {materialStock} from '#/db/schema/ledger';
import {teamDirty} from '#/db/schema/team';
import {addToPlace} from '#/ledger/stock/places';
import type {RemoteRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import type {StockChange} from './moved-stock';
import {MOVES_STOCK} from './moved-stock';
import {applyRows, recountStock} from './remote-rows';
import {addedAt, unsentChanges} from './synced-stock';
import {deleteStock, leaveOutbox, setVersions} from './versions';

type Place = Pick<StockChange, 'material_id' | 'object_id'>;

/**
 * Stock is a counter: where the server and a restored phone have both moved a row on, neither figure
 * is right. The server's is right for the server's records; what the phone's own do beyond is added.
 */
export class RestoredStock {
  /** What the server holds of the records that the phone has, too. */
  private readonly there = new Map<string, RemoteRecord>();
  private read: {key: string; changes: readonly StockChange[]} | null = null;

  constructor(private readonly deps: ServiceDeps) {}

  note(records: readonly RemoteRecord[]): void {
    for (const record of records) {
      if (MOVES_STOCK.includes(record.entity)) this.there.set(record.id, record);
    }
  }

  /** Once the records are in the books. Capture must be on: the outcome goes to the server. */
  count(tx: Database, records: readonly RemoteRecord[]): void {
    if (records.length === 0) return;
    const changes = this.changes(tx);
    const givingWay = rowsGivingWay(tx, records);
    for (const {id} of givingWay) deleteStock(tx, id);
    withoutCapture(tx, () => applyRows(tx, 'material_stock', records));
    leaveOutbox(tx, records);
    setVersions(tx, records);
    const places = [
      ...records.filter(({deleted}) => !deleted).map(({data}) => data as unknown as Place),
      ...givingWay.filter(row => isEmpty(tx, row)),
    ];
    for (const place of places) {
      addToPlace(tx, place.material_id, place.object_id, addedAt(changes, place), this.deps);
    }
    const touched = [...records.map(({data}) => data as unknown as Place), ...givingWay];
    recountStock(tx, [...new Set(touched.map(({material_id}) => material_id))]);
  }

  /** The outbox of large books takes long to read, and there are many slices of stock. */
  private changes(tx: Database): readonly StockChange[] {
    const [state] = tx.values(sql`
      SELECT max(seq), count(*) FROM _team_dirty WHERE ${isOneOf(teamDirty.entity, MOVES_STOCK)}`);
    const key = String(state);
    if (this.read?.key !== key) this.read = {key, changes: unsentChanges(tx, this.there)};
    return this.read.changes;
  }
}

/** Those at the places of the records, and the records' own that lie elsewhere or nowhere by now. */
function rowsGivingWay(tx: Database, records: readonly RemoteRecord[]): (Place & {id: string})[] {
  const rows = JSON.stringify(
    records.map(({id, deleted, data}) => [id, deleted ? null : data.material_id, data.object_id]),
  );
  const places = sql`json_each(${rows}) record CROSS JOIN material_stock here`;
  const isThere = sql`here.material_id = record.value ->> 1 AND here.object_id = record.value ->> 2`;
  return tx.all(sql`
    SELECT here.id, here.material_id, here.object_id FROM ${places}
    WHERE here.id = record.value ->> 0 AND (${isThere}) IS NOT 1
    UNION SELECT here.id, here.material_id, here.object_id FROM ${places}
    WHERE ${isThere} AND here.id <> record.value ->> 0`);
}

function isEmpty(tx: Database, {material_id, object_id}: Place): boolean {
  const isThere = and(
    eq(materialStock.material_id, material_id),
    eq(materialStock.object_id, object_id!),
  );
  return !hasAny(tx, materialStock, isThere);
}
