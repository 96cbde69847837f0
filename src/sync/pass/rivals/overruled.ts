import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import type {Version} from '#/ledger/trash/versions';
import type {Entity, RemoteRecord} from '#/server/formats/team-records';
import {takeBackInWarehouse} from '#/sync/pass/stock/own-warehouse';

// Of two devices that have corrected or deleted one record, the later act stands, and did what it did in the
// warehouse of its own device. The other device must come out as if it had never touched the record.

/** What one side has made of a record. */
export interface Outcome {
  /** None after a deletion. */
  standing: string[];
  /** Those of them that were brought back from the trash. */
  restored: string[];
  versions: Version[];
  /** When the side has edited or deleted it and what came of it. */
  moments: string[];
  /** The last of these. */
  at: string;
}

interface Overruled {
  record: RemoteRecord;
  here: Outcome;
  onServer: Outcome;
}

/** What still stands of this device's versions is yet to be retired, or has been as its own. */
export function takeBackAct(
  tx: Database,
  {record, here, onServer}: Overruled,
  deps: ServiceDeps,
): void {
  const {entity, id} = record;
  const shared = new Set(onServer.versions.map(version => version.id));
  const made = here.versions.filter(version => !shared.has(version.id));
  const common = here.versions.filter(({id, deleted_at}) => deleted_at === null && shared.has(id));
  // Both roads end in what this device has made itself: that stands, and was not overruled.
  if (common.length > 0 && isMadeHere(tx, entity, common)) return;
  // Nothing was made of what was deleted, or all of it by both.
  const isDeletion =
    here.at !== onServer.at && (isDeletedHere(tx, record) || here.restored.length > 0);
  if (made.length > 0 ? !isMadeHere(tx, entity, made) : !isDeletion) return;
  // They stood until the other device retired them, at the moment of an act of its own.
  const retired = made.filter(
    ({id, deleted_at}) =>
      deleted_at !== null && onServer.moments.includes(deleted_at) && !isBroughtBack(tx, id),
  );
  takeBackInWarehouse(tx, entity, {id, made: retired.map(version => version.id)}, deps);
}

function isMadeHere(tx: Database, entity: Entity, versions: readonly Version[]): boolean {
  const ids = versions.map(({id}) => id);
  const received = tx.values(sql`
    SELECT 1 FROM _team_versions
    WHERE entity = ${entity} AND ${isOneOf(sql`record_id`, ids)} AND NOT made_here`);
  return received.length < ids.length;
}

/** And not brought back since. */
function isDeletedHere(tx: Database, {id}: RemoteRecord): boolean {
  const found = sql`SELECT 1 FROM trash WHERE record_id = ${id} AND restored_id IS NULL`;
  return tx.values(found).length > 0;
}

/** This device had deleted it by itself, and another record has taken its place. */
function isBroughtBack(tx: Database, id: string): boolean {
  const found = sql`SELECT 1 FROM trash WHERE record_id = ${id} AND restored_id IS NOT NULL`;
  return tx.values(found).length > 0;
}

/**
 * A version of another device that was retired here went at the moment of this one's act, which was done to
 * an earlier record. To be asked before the server's times of the two come into the books.
 */
export function isRetiredHere(tx: Database, {entity, id}: RemoteRecord): boolean {
  const table = sql.identifier(entity);
  const found = sql`
    SELECT 1 FROM ${table} gone JOIN ${table} earlier
    ON earlier.deleted_at = gone.deleted_at AND earlier.rowid < gone.rowid
    WHERE gone.id = ${id} LIMIT 1`;
  return tx.values(found).length > 0;
}
