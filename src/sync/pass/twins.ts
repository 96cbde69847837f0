import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputItems} from '#/db/schema/ledger';
import {moveVolumeInDraft} from '#/ledger/output/output-drafts';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {hasVersion} from '#/sync/capture/statements';
import {deleteStock} from './versions';

// Until its first pull a restored phone doesn't know what was added after the copy, and may make a
// row of its own for the same stock, price, norm or use. The server's row stays and takes it in.

interface Place {
  /** The columns in which live rows are unique. */
  key: [string, string];
  /** Of the two rows' values the later one holds. */
  value?: string;
}

const PLACES: Partial<Record<Entity, Place>> = {
  consumption_norms: {key: ['work_type_id', 'material_id'], value: 'qty_per_unit'},
  object_works: {key: ['object_id', 'work_type_id'], value: 'price'},
  material_stock: {key: ['object_id', 'material_id']},
  material_uses: {key: ['object_id', 'material_id']},
};

/** A row of the phone's, as it stood in the place of a pulled record. */
export interface Twin {
  row: {id: string; updated_at: string} & Record<string, unknown>;
  record: RemoteRecord;
}

/** Makes room for the records, and gives what stood there. Capture must be on. */
export function retireTwins(
  tx: Database,
  entity: Entity,
  records: readonly RemoteRecord[],
  {sentToo = false} = {},
): Twin[] {
  const twins = [
    ...twinsOf(tx, entity, records, false),
    ...(sentToo ? sentTwins(tx, entity, records) : []),
  ];
  for (const {row} of twins) {
    const table = sql.identifier(entity);
    if (entity === 'material_stock') {
      deleteStock(tx, row.id);
    } else {
      tx.run(sql`UPDATE ${table} SET deleted_at = updated_at WHERE id = ${row.id}`);
    }
  }
  return twins;
}

/** Those that the server knows already. Stock is none of them: it is settled by what the rows hold. */
export function sentTwins(db: Database, entity: Entity, records: readonly RemoteRecord[]): Twin[] {
  return entity === 'material_stock' ? [] : twinsOf(db, entity, records, true);
}

/** The phone's row that keeps one of the records out. */
export function firstTwinId(
  db: Database,
  entity: Entity,
  records: readonly WireRecord[],
): string | undefined {
  const twins = [false, true].flatMap(isSent => twinsOf(db, entity, records, isSent));
  return twins[0]?.row.id;
}

function twinsOf<Pulled extends WireRecord>(
  db: Database,
  entity: Entity,
  records: readonly Pulled[],
  isSent: boolean,
): {row: Twin['row']; record: Pulled}[] {
  const key = PLACES[entity]?.key;
  if (!key) return [];
  const live = records.filter(({deleted}) => !deleted);
  const places = JSON.stringify(live.map(({data}) => key.map(column => data[column])));
  const replaced = new Set(records.map(({id}) => id));
  return db
    .all<Twin['row'] & {place: number}>(
      sql`SELECT r.*, place.key AS place FROM json_each(${places}) place
      CROSS JOIN ${sql.identifier(entity)} r
      WHERE r.${sql.identifier(key[0])} = place.value ->> 0
        AND r.${sql.identifier(key[1])} = place.value ->> 1
        AND r.deleted_at IS NULL AND ${sql.raw(hasVersion(entity, 'r.id'))} = ${isSent}`,
    )
    .filter(({id}) => !replaced.has(id))
    .map(row => ({row, record: live[row.place]!}));
}

/** Once the record is a row of the books. Capture must be on: the outcome goes to the server. */
export function takeInTwin(tx: Database, {row, record}: Twin): void {
  const {entity, id} = record;
  const isLater = Date.parse(row.updated_at) > Date.parse(record.updated_at);
  const now = isLater ? row.updated_at : record.updated_at;
  const value = PLACES[entity]?.value;
  if (value && isLater) {
    tx.run(sql`
      UPDATE ${sql.identifier(entity)} SET ${sql.identifier(value)} = ${row[value]}, updated_at = ${now}
      WHERE id = ${id}`);
  }
  if (entity === 'material_stock') {
    // Each of the two has counted its own records from zero.
    tx.run(sql`
      UPDATE material_stock SET own_qty = round(own_qty + ${row.own_qty}, 3),
        customer_qty = round(customer_qty + ${row.customer_qty}, 3), updated_at = ${now}
      WHERE id = ${id}`);
  }
  if (entity === 'object_works') {
    const {object_work_id: line} = outputItems;
    tx.update(outputItems).set({object_work_id: id}).where(eq(line, row.id)).run();
    // A draft's setting is there already, and takes no new id.
    const deps = {now: () => now, newId: () => row.id};
    moveVolumeInDraft(tx, row.object_id as string, row.id, id, deps);
  }
}
