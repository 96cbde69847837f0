import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {storedJson} from '#/db/stored-json';
import type {RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {literal, touchRows} from '#/sync/capture/statements';
import {applyRows} from '#/sync/pass/pull/remote-rows';
import {leaveOutbox, setVersions} from '#/sync/pass/versions';
import type {Saying} from './both-changes';
import {withBothChanges} from './both-changes';
import {isLater, waitingState} from './later-change';
import {firstTwinId, hasPlace} from './twins';

const PER_UNIT = ['qty', 'default_price', 'bill_price', 'low_stock_threshold'];

/** What a sack costs is no price for a kilo. */
function isOfOtherUnit(before: Saying, one: Saying, other: Saying): boolean {
  const isChanged = (said: Saying, field: string) =>
    (said[field] ?? null) !== (before[field] ?? null);
  return (
    one.unit !== other.unit &&
    [one, other].every(said => ['unit', ...PER_UNIT].some(field => isChanged(said, field)))
  );
}

/**
 * The record with what both devices have changed of it since they last agreed. Null when both have changed the same
 * field, unless that is settled, or when nobody knows what it said before.
 */
export function joinedRecord(
  db: Database,
  record: RemoteRecord,
  settles = false,
): RemoteRecord | null {
  const {entity, id} = record;
  const [held] = db.values<[string | null]>(
    sql`SELECT data FROM _team_versions WHERE entity = ${entity} AND record_id = ${id}`,
  );
  const before = storedJson(held?.[0]) as WireRecord['data'] | null;
  const local = before && waitingState(db, record);
  if (!local || local.deleted || record.deleted) return null;
  if (isOfOtherUnit(before, local.data, record.data)) return null;
  const [later, earlier] = isLater(local, record) ? [local, record] : [record, local];
  // A price or a norm may have gone over to another card: of two values for one place the later holds, as ever.
  const data = withBothChanges(before, later.data, earlier.data, settles && !hasPlace(entity));
  const both = data && {...record, updated_at: later.updated_at, data};
  return both && firstTwinId(db, entity, [both]) === undefined ? both : null;
}

/**
 * The record as it stands on this device though others have deleted it, with what they had changed of it before. Null
 * where nobody knows what that was, or another row has taken its place.
 */
export function keptRecord(
  db: Database,
  record: RemoteRecord,
  {waits}: {waits: boolean},
): RemoteRecord | null {
  const live = {...record, deleted: false};
  if (!waits) return firstTwinId(db, record.entity, [live]) === undefined ? live : null;
  // Nothing that was changed here gives way to it.
  return joinedRecord(db, {...live, updated_at: record.data.created_at as string}, true);
}

/** As if this device had made its change after it heard of the other one. Capture must be on. */
export function takeBothChanges(tx: Database, record: RemoteRecord, settles: boolean): void {
  const both = joinedRecord(tx, record, settles);
  if (!both) return;
  const {entity, id} = record;
  withoutCapture(tx, () => applyRows(tx, entity, [both]));
  leaveOutbox(tx, [record]);
  setVersions(tx, [record]);
  tx.run(sql.raw(touchRows(entity, `id = ${literal(id)}`)));
}
