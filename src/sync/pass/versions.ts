import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {BUMP, SEQ} from '#/sync/capture/statements';

// A page or a batch is asked about in one statement: the phone prepares each statement anew.

/** Records that are edited in their place, and of which each field stands for itself. */
const OF_FIELDS: readonly Entity[] = [
  ...(['work_types', 'materials', 'objects', 'buy_items'] as const),
  ...(['consumption_norms', 'object_works'] as const),
];

export interface RecordName {
  entity: string;
  id: string;
}

export interface Known {
  /** The server's revision as the phone last knew it; 0 when it knows none. */
  version: number;
  /** Whether a change of the record is in the outbox. */
  waits: boolean;
}

/** In the order of the records. */
export function knownOf(db: Database, records: readonly RecordName[]): Known[] {
  const names = JSON.stringify(records.map(({entity, id}) => [entity, id]));
  const same = sql`entity = name.value ->> 0 AND record_id = name.value ->> 1`;
  return db
    .values<[number | null, number]>(
      sql`SELECT (SELECT revision FROM _team_versions WHERE ${same}),
        EXISTS (SELECT 1 FROM _team_dirty WHERE ${same})
      FROM json_each(${names}) name ORDER BY name.key`,
    )
    .map(([version, waits]) => ({version: version ?? 0, waits: waits === 1}));
}

/** Whether the server has the record from this device. */
export function isMadeHere(db: Database, {entity, id}: RecordName): boolean {
  const made = db.values(sql`
    SELECT 1 FROM _team_versions WHERE entity = ${entity} AND record_id = ${id} AND made_here`);
  return made.length > 0;
}

export function newerRecords(db: Database, records: readonly RemoteRecord[]): RemoteRecord[] {
  const known = knownOf(db, records);
  return records.filter(({revision}, i) => revision > known[i]!.version);
}

/** The records that this device has deleted, and that the server still takes for standing. */
export function untoldDeletions(db: Database, entity: Entity): string[] {
  return db
    .values<[string]>(
      sql`SELECT record_id FROM _team_dirty JOIN _team_versions USING (entity, record_id)
        WHERE entity = ${entity} AND json_valid(body) AND body ->> '$.deleted'`,
    )
    .flat();
}

/** The records of which the server hasn't heard yet. */
export function untoldRecords(db: Database, entity: Entity): string[] {
  return db
    .values<[string]>(
      sql`SELECT record_id FROM _team_dirty LEFT JOIN _team_versions USING (entity, record_id)
        WHERE entity = ${entity} AND revision IS NULL`,
    )
    .flat();
}

interface Version extends RecordName {
  revision: number;
  /** Of a record that the phone has sent: the revision before. */
  base_revision?: number;
  data?: WireRecord['data'];
}

/** A phone that knows a revision must capture from then on. */
export function setVersions(tx: Database, records: readonly Version[]): void {
  if (records.length === 0) return;
  const rows = JSON.stringify(
    records.map(({entity, id, revision, base_revision, data}) => {
      const held = OF_FIELDS.includes(entity as Entity) ? data : null;
      return [entity, id, revision, Number(base_revision === 0), held];
    }),
  );
  tx.run(sql`UPDATE _team_state SET armed = 1 WHERE armed = 0`);
  tx.run(sql`
    INSERT INTO _team_versions (entity, record_id, revision, made_here, data)
    SELECT value ->> 0, value ->> 1, value ->> 2, value ->> 3, value ->> 4
    FROM json_each(${rows}) WHERE 1
    ON CONFLICT (entity, record_id) DO UPDATE SET revision = excluded.revision, data = excluded.data`);
}

/** With a `seq`, a row goes only if it has not been captured again since. */
export function leaveOutbox(tx: Database, records: readonly (RecordName & {seq?: number})[]): void {
  if (records.length === 0) return;
  const rows = JSON.stringify(records.map(({entity, id, seq}) => [entity, id, seq]));
  tx.run(sql`
    DELETE FROM _team_dirty WHERE rowid IN (
      SELECT d.rowid FROM json_each(${rows}) CROSS JOIN _team_dirty d
      WHERE d.entity = value ->> 0 AND d.record_id = value ->> 1
        AND d.seq = coalesce(value ->> 2, d.seq))`);
}

/** For records that stand on the server and not here. */
export function withdraw(tx: Database, records: readonly WireRecord[]): void {
  if (records.length === 0) return;
  const gone = records.map(({entity, id, data, updated_at}) => {
    return {entity, id, data, updated_at, deleted: true};
  });
  tx.run(sql.raw(BUMP));
  tx.run(sql`
    INSERT INTO _team_dirty (entity, record_id, seq, body)
    SELECT value ->> 'entity', value ->> 'id', ${sql.raw(SEQ)}, value
    FROM json_each(${JSON.stringify(gone)}) WHERE 1
    ON CONFLICT DO UPDATE SET seq = excluded.seq, body = excluded.body`);
}
