import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materialStock} from '#/db/schema/ledger';
import type {RemoteRecord} from '#/server/formats/team-records';
import {MOVES_STOCK} from '#/sync/capture/stock-movements';

// A page or a batch is asked about in one statement: the phone prepares each statement anew.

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

export function newerRecords(db: Database, records: readonly RemoteRecord[]): RemoteRecord[] {
  const known = knownOf(db, records);
  return records.filter(({revision}, i) => revision > known[i]!.version);
}

/** What the server holds of a record at a revision. */
interface Version extends RecordName {
  revision: number;
  data?: Record<string, unknown>;
  deleted?: boolean;
  /** Of a record that the phone has sent: the revision before. */
  base_revision?: number;
}

/** A phone that knows a revision must capture from then on. */
export function setVersions(tx: Database, records: readonly Version[]): void {
  if (records.length === 0) return;
  const rows = JSON.stringify(
    records.map(({entity, id, revision, base_revision}) => {
      return [entity, id, revision, Number(base_revision === 0)];
    }),
  );
  tx.run(sql`UPDATE _team_state SET armed = 1 WHERE armed = 0`);
  tx.run(sql`
    INSERT INTO _team_versions (entity, record_id, revision, made_here)
    SELECT value ->> 0, value ->> 1, value ->> 2, value ->> 3 FROM json_each(${rows}) WHERE 1
    ON CONFLICT (entity, record_id) DO UPDATE SET revision = excluded.revision`);
  noteStock(tx, records);
}

const HOLDS_STOCK: readonly string[] = [...MOVES_STOCK, 'material_stock'];

/** Stock is a counter: only what a row held then tells what this phone has added to it since. */
function noteStock(tx: Database, records: readonly Version[]): void {
  const held = records.flatMap(({entity, id, data, deleted}) => {
    if (!data || !HOLDS_STOCK.includes(entity)) return [];
    const isGone = Number(deleted ?? false);
    if (entity === 'writeoffs') {
      return [[id, data.object_own_qty, data.customer_qty, data.material_id, isGone]];
    }
    const holds = entity === 'material_stock' && !deleted;
    return [
      [id, ...(holds ? [data.own_qty, data.customer_qty] : [0, 0]), data.material_id, isGone],
    ];
  });
  if (held.length === 0) return;
  tx.run(sql`
    INSERT INTO _team_stock (record_id, own_qty, customer_qty, material_id, is_deleted)
    SELECT value ->> 0, value ->> 1, value ->> 2, value ->> 3, value ->> 4
    FROM json_each(${JSON.stringify(held)}) WHERE 1
    ON CONFLICT (record_id) DO UPDATE SET own_qty = excluded.own_qty,
      customer_qty = excluded.customer_qty, material_id = excluded.material_id,
      is_deleted = excluded.is_deleted`);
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

/** With a version its deletion travels, so that a copy which holds the row won't add it again. */
export function deleteStock(tx: Database, id: string): void {
  const name = {entity: 'material_stock', id};
  if (knownOf(tx, [name])[0]!.version === 0) setVersions(tx, [{...name, revision: 0}]);
  tx.delete(materialStock).where(eq(materialStock.id, id)).run();
}
