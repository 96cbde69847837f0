import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputItems} from '#/db/schema/ledger';
import {moveVolumeInDraft} from '#/ledger/output/output-drafts';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';

// Two devices may each make a row for the same price, norm or use, as a restored phone does that doesn't
// know yet what was added after its copy. One row stays and takes in the other.

interface Place {
  /** The columns in which live rows are unique. */
  key: [string, string];
  /** Of the two rows' values the later one holds. */
  value?: string;
}

const PLACES: Partial<Record<Entity, Place>> = {
  consumption_norms: {key: ['work_type_id', 'material_id'], value: 'qty_per_unit'},
  object_works: {key: ['object_id', 'work_type_id'], value: 'price'},
  material_uses: {key: ['object_id', 'material_id']},
};

export const hasPlace = (entity: Entity) => PLACES[entity] !== undefined;

/** A row of the phone's, as it stood in the place of a pulled record. */
export interface Twin<Pulled extends WireRecord = RemoteRecord> {
  row: {id: string; updated_at: string} & Record<string, unknown>;
  record: Pulled;
  /** Null when the server doesn't know the row, 1 when it has it from this phone. */
  madeHere: number | null;
}

/**
 * Records that come too late: of two for one place that both are on the server every phone keeps the
 * older one.
 */
export function laterTwins(
  db: Database,
  entity: Entity,
  records: readonly RemoteRecord[],
): Set<RemoteRecord> {
  const key = PLACES[entity]?.key;
  if (!key) return new Set();
  const taken = twinsOf(db, entity, records).filter(
    ({row, record, madeHere}) => madeHere !== null && row.id < record.id,
  );
  const later = new Set(taken.map(({record}) => record));
  const byPlace = new Map<string, RemoteRecord>();
  for (const record of records.filter(record => !record.deleted && !later.has(record))) {
    const place = JSON.stringify(key.map(column => record.data[column]));
    const other = byPlace.get(place);
    if (other) later.add(other.id < record.id ? record : other);
    if (!other || record.id < other.id) byPlace.set(place, record);
  }
  return later;
}

/**
 * Makes room for the records, and gives what stood there and is now this phone's to join with them.
 * A row of another phone is that one's to withdraw, unless this one `settles`. Capture must be on.
 */
export function retireTwins(
  tx: Database,
  entity: Entity,
  records: readonly RemoteRecord[],
  {settles}: {settles: boolean},
): Twin[] {
  return twinsOf(tx, entity, records).filter(({row, record, madeHere}) => {
    const isOurs = settles || madeHere !== 0;
    const remove = () =>
      tx.run(sql`
        UPDATE ${sql.identifier(entity)} SET deleted_at = updated_at WHERE id = ${row.id}`);
    if (isOurs) remove();
    else withoutCapture(tx, remove);
    if (entity === 'object_works') moveVolume(tx, row, record);
    return isOurs;
  });
}

/** The phone's row that keeps one of the records out. */
export function firstTwinId(
  db: Database,
  entity: Entity,
  records: readonly WireRecord[],
): string | undefined {
  return twinsOf(db, entity, records)[0]?.row.id;
}

function twinsOf<Pulled extends WireRecord>(
  db: Database,
  entity: Entity,
  records: readonly Pulled[],
): Twin<Pulled>[] {
  const key = PLACES[entity]?.key;
  if (!key) return [];
  const live = records.filter(({deleted}) => !deleted);
  const places = JSON.stringify(live.map(({data}) => key.map(column => data[column])));
  const replaced = new Set(records.map(({id}) => id));
  return db
    .all<Twin['row'] & {place: number; made_here: number | null}>(
      sql`SELECT r.*, place.key AS place, (SELECT made_here FROM _team_versions
          WHERE entity = ${entity} AND record_id = r.id) AS made_here
      FROM json_each(${places}) place
      CROSS JOIN ${sql.identifier(entity)} r
      WHERE r.${sql.identifier(key[0])} = place.value ->> 0
        AND r.${sql.identifier(key[1])} = place.value ->> 1
        AND r.deleted_at IS NULL`,
    )
    .filter(({id}) => !replaced.has(id))
    .map(row => ({row, record: live[row.place]!, madeHere: row.made_here}));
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
  if (entity === 'object_works') {
    const {object_work_id: line} = outputItems;
    tx.update(outputItems).set({object_work_id: id}).where(eq(line, row.id)).run();
  }
}

/** What is typed and not yet entered. */
function moveVolume(tx: Database, row: Twin['row'], {id, updated_at}: RemoteRecord): void {
  // A draft's setting is there already, and takes no new id.
  const deps = {now: () => updated_at, newId: () => row.id};
  moveVolumeInDraft(tx, row.object_id as string, row.id, id, deps);
}
