import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {storedJson} from '#/db/stored-json';
import type {Quantity} from '#/domain';
import type {RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {literal, touchRows} from '#/sync/capture/statements';
import {uuid5} from '#/sync/name-ids';
import {applyRows} from '#/sync/pass/pull/remote-rows';
import {leaveOutbox, setVersions} from '#/sync/pass/versions';
import type {Saying} from './both-changes';
import {withBothChanges} from './both-changes';
import {afterPurchases, unsentNews} from './bought-wishes';
import {isLater, waitingState} from './later-change';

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

interface How {
  settles?: boolean;
  /** What comes with it, and was never here. */
  news?: readonly RemoteRecord[];
}

/**
 * The record with what both devices have changed of it since they last agreed, and beside a wish what was bought of it.
 * Null when both have changed the same field, unless that is settled, or when nobody knows what it said before.
 */
export function joinedRecords(
  db: Database,
  record: RemoteRecord,
  {settles = false, news = []}: How = {},
): RemoteRecord[] | null {
  const {entity, id} = record;
  const [held] = db.values<[string | null]>(
    sql`SELECT data FROM _team_versions WHERE entity = ${entity} AND record_id = ${id}`,
  );
  const before = storedJson(held?.[0]) as WireRecord['data'] | null;
  const local = before && waitingState(db, record);
  if (!local || local.deleted || record.deleted) return null;
  if (isOfOtherUnit(before, local.data, record.data)) return null;
  const here = {said: local, news: entity === 'buy_items' ? unsentNews(db) : []};
  const there = {said: record, news};
  const [later, earlier] = isLater(local, record) ? [here, there] : [there, here];
  const bought = entity === 'buy_items' ? afterPurchases(before, [later, earlier]) : null;
  const [one, other] = [later, earlier].map(({said}) => ({...said.data, ...bought?.[0]}));
  const data = withBothChanges(before, one!, other!, settles);
  if (!data) return null;
  const [left, ended] = bought ?? [];
  const deleted = left?.done_at === null && (left.qty as Quantity) <= 0;
  const both = {...record, updated_at: later.said.updated_at, deleted, data};
  if (!ended) return [both];
  return [both, {...both, id: uuid5(id, both.updated_at), data: {...data, ...ended}}];
}

/** As if this device had made its change after it heard of the other one. Capture must be on. */
export function takeBothChanges(tx: Database, record: RemoteRecord, how: How): void {
  const both = joinedRecords(tx, record, how);
  if (!both) return;
  const {entity} = record;
  withoutCapture(tx, () => applyRows(tx, entity, both));
  leaveOutbox(tx, [record]);
  setVersions(tx, [record]);
  for (const {id} of both) tx.run(sql.raw(touchRows(entity, `id = ${literal(id)}`)));
}
