import {and, eq, isNotNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {objects} from '#/db/schema/ledger';
import {hasRecords, KEEPING} from '#/ledger/trash/object-tables';
import {reviveObject} from '#/ledger/trash/revive';
import type {WireRecord} from '#/server/formats/team-records';
import type {Arrival} from '#/sync/pass/pull/arrivals';
import type {Change} from './later-change';
import {isLater} from './later-change';
import {isWiped} from './wiped';

// An object is deleted only while nothing is entered on it. Another device may have done just that
// in the meantime, and its records must not vanish with the object.

const keepsObject = ({entity, data, deleted}: WireRecord) =>
  !deleted && KEEPING.includes(entity) && (entity !== 'reports' || data.sent_at !== null);

const placesOf = ({data}: Pick<WireRecord, 'data'>) =>
  [data.object_id, data.from_object_id, data.to_object_id].filter(id => typeof id === 'string');

/** Whether the server's deletion would take along what was entered here, and isn't to go in any case. */
export function hasUnsentRecords(
  db: Database,
  objectId: string,
  goes: (record: WireRecord) => boolean = () => false,
): boolean {
  const bodies = db.values<[string]>(sql`
    SELECT body FROM _team_dirty
    WHERE entity IN (SELECT value FROM json_each(${JSON.stringify(KEEPING)})) AND json_valid(body)`);
  return bodies.some(([body]) => {
    const record = JSON.parse(body) as WireRecord;
    return keepsObject(record) && placesOf(record).includes(objectId) && !goes(record);
  });
}

/** The objects whose deletion the server hasn't heard of yet, and when they went. */
export function unsentDeletions(db: Database): ReadonlyMap<string, string> {
  const deletions = db.values<[string, string]>(sql`
    SELECT record_id, body ->> '$.updated_at' FROM _team_dirty
    WHERE entity = 'objects' AND json_valid(body) AND body ->> '$.deleted'`);
  return new Map(deletions);
}

/** Those of them on which the record was entered, unless it had been deleted here by itself. */
export function deletedPlacesOf(
  deleted: ReadonlyMap<string, string>,
  {record, here}: Pick<Arrival, 'record' | 'here'>,
): string[] {
  if (deleted.size === 0 || !keepsObject(record)) return [];
  const isGone = here?.deleted && isLater(here, record);
  return placesOf(record).filter(
    id => deleted.has(id) && !(isGone && here.updated_at !== deleted.get(id)),
  );
}

/**
 * Whether an object went, too, where the record was deleted: its own, or another at the same moment, as in a start
 * over. `others` tells when the objects went whose deletion is yet to come in.
 */
export function wentWithObject(
  db: Database,
  record: WireRecord,
  here: Change,
  others: ReadonlyMap<string, string>,
): boolean {
  const at = record.deleted ? record.updated_at : here.updated_at;
  const place = (record.data.object_id ?? null) as string | null;
  if (others.has(place ?? '') || [...others.values()].includes(at)) return true;
  const isGone = or(
    eq(objects.deleted_at, at),
    and(eq(objects.id, place ?? ''), isNotNull(objects.deleted_at)),
  );
  return hasAny(db, objects, isGone) || (!record.deleted && isWiped(db, record));
}

/**
 * The deletion and what others have entered may reach the server at one moment, so that neither device stops
 * at the other's. The one that has deleted the object brings it back. Capture must be on.
 */
export function bringBackUsed(db: Database, deps: ServiceDeps): void {
  const deletedHere = db.values<[string]>(sql`
    SELECT DISTINCT o.id FROM trash JOIN objects o ON o.id = trash.record_id
    WHERE kind = 'object' AND restored_at IS NULL AND trash.created_at >= o.deleted_at`);
  for (const [id] of deletedHere) {
    if (!hasRecords(db, id)) continue;
    immediately(db, tx => reviveObject(tx, id, deps));
  }
}
