import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {HEARD} from '#/ledger/crews/heard';
import type {RemoteRecord} from '#/server/formats/team-records';
import {DICTIONARIES} from '#/sync/capture/entity-order';
import {PARENTS} from '#/sync/capture/statements';
import type {Change} from '#/sync/pass/rivals/later-change';
import type {Known} from '#/sync/pass/versions';
import {knownOf} from '#/sync/pass/versions';
import type {Slice} from './slices';

/** A record that is newer than what the phone knows, beside what the phone has of it. */
export interface Arrival extends Known {
  record: RemoteRecord;
  /** Null when the phone has never had it. */
  here: Change | null;
  hasRow: boolean;
  /** What waits here is only what the server has told of it. */
  isHeard: boolean;
  /** Those that the record belongs to. */
  objects: unknown[];
}

/** The phone has the row, but never heard the server confirm it: it came from a restored copy. */
export const isRestored = ({version, hasRow}: Arrival) => version === 0 && hasRow;

export function arrivals(db: Database, {entity, records}: Slice): Arrival[] {
  const parent = PARENTS[entity];
  const ids = JSON.stringify(records.map(({id, data}) => [id, parent && data[parent.link]]));
  const objectOfParent = parent
    ? sql`(SELECT object_id FROM ${sql.identifier(parent.entity)} WHERE id = ids.value ->> 1)`
    : sql`NULL`;
  // A move that a correction has left with nothing to carry was not deleted by anybody.
  const isGone =
    entity === 'stock_moves' ? sql`here.asked_qty IS NULL AND here.qty IS NOT 0 AND` : sql``;
  type Found = [string | null, number | null, string | null, number, number | null, string | null];
  const found = db.values<Found>(sql`
    SELECT here.updated_at, ${isGone} here.deleted_at IS NOT NULL,
      waiting.body ->> 'updated_at', ${isGone} waiting.body ->> 'deleted',
      waiting.body ->> ${HEARD}, ${objectOfParent}
    FROM json_each(${ids}) ids
    LEFT JOIN ${sql.identifier(entity)} here ON here.id = ids.value ->> 0
    LEFT JOIN _team_dirty waiting ON waiting.entity = ${entity}
      AND waiting.record_id = ids.value ->> 0 AND json_valid(waiting.body)
    ORDER BY ids.key`);
  return knownOf(db, records)
    .map(({version, waits}, i): Arrival => {
      const record = records[i]!;
      const [changed, isDeleted, sent, isWithdrawn, isHeard, object] = found[i]!;
      const updated_at = sent ?? changed;
      const deleted = (sent === null ? isDeleted : isWithdrawn) === 1;
      return {
        ...{record, version, waits, hasRow: changed !== null, isHeard: isHeard === 1},
        here: updated_at === null ? null : {updated_at, deleted},
        objects: parent ? [object] : objectsOf(record),
      };
    })
    .filter(({record, version}) => record.revision > version);
}

function objectsOf({entity, id, data}: RemoteRecord): unknown[] {
  if (DICTIONARIES.includes(entity)) return [];
  if (entity === 'stock_moves') return [data.from_object_id, data.to_object_id];
  return [entity === 'objects' ? id : data.object_id];
}
