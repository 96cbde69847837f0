import {and, eq, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {materialStock} from '#/db/schema/ledger';
import type {PlaceQty} from '#/ledger/stock/places';
import type {RemoteRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {NOTHING, sumOf} from './moved-stock';
import {applyRows, recountStock} from './remote-rows';
import {addedSinceSync} from './synced-stock';
import {deleteStock, knownOf, leaveOutbox, setVersions} from './versions';

type Row = typeof materialStock.$inferSelect;

const heldBy = (row: Row | undefined): PlaceQty =>
  row ? {own: row.own_qty, customer: row.customer_qty} : NOTHING;

/**
 * Adds what this phone has added to what the server holds. Two phones may also have made a row each
 * for one place: the one that comes takes in the other, and whatever is left of a deleted row goes to
 * the one that stands there. So the place's sum is right in whichever order phones settle.
 */
export function settleStock(
  tx: Database,
  records: readonly RemoteRecord[],
  deps: ServiceDeps,
): void {
  const known = knownOf(tx, records);
  const objects = knownOf(
    tx,
    records.map(({data}) => ({entity: 'objects', id: data.object_id as string})),
  );
  /** Rows that go when the slice is applied. */
  const going = new Set<string>();
  for (const [i, record] of records.entries()) {
    const {version, waits} = known[i]!;
    const {data, deleted} = record;
    const ofRecord = eq(materialStock.id, record.id);
    const place = and(
      eq(materialStock.material_id, data.material_id as string),
      eq(materialStock.object_id, data.object_id as string),
    );
    const [row] = tx.select().from(materialStock).where(ofRecord).all();
    const [twin] = tx
      .select()
      .from(materialStock)
      .where(and(place, ne(materialStock.id, record.id)))
      .all();
    if (deleted) going.add(record.id);
    // On an object that is known, both phones have made the row under one id, as from a crew's request.
    const isRestored = version === 0 && row !== undefined && objects[i]!.version === 0;
    const meetsTwin = !deleted && twin && !going.has(twin.id);
    if (isRestored || !(waits || meetsTwin)) continue;

    const added = waits ? addedSinceSync(tx, record, heldBy(row)) : NOTHING;
    const onServer = deleted
      ? NOTHING
      : {own: data.own_qty as number, customer: data.customer_qty as number};
    leaveOutbox(tx, [record]);
    if (deleted && twin) {
      save(tx, twin.id, sumOf(heldBy(twin), added), deps);
    } else if (!deleted || added.own !== 0 || added.customer !== 0) {
      going.delete(record.id);
      if (twin) deleteStock(tx, twin.id);
      withoutCapture(tx, () => applyRows(tx, 'material_stock', [{...record, deleted: false}]));
      setVersions(tx, [record]);
      save(tx, record.id, sumOf(sumOf(onServer, added), heldBy(twin)), deps);
    }
    recountStock(tx, [data.material_id as string]);
  }
}

function save(tx: Database, id: string, {own, customer}: PlaceQty, deps: ServiceDeps): void {
  tx.update(materialStock)
    .set({own_qty: own, customer_qty: customer, updated_at: deps.now()})
    .where(eq(materialStock.id, id))
    .run();
}
