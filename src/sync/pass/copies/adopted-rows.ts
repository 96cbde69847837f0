import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {mapById} from '#/domain';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {DICTIONARIES} from '#/sync/capture/entity-order';
import {FILE_FIELDS} from '#/sync/capture/fields';
import {openWithRows} from '#/sync/capture/opening';
import {literal, touchRows} from '#/sync/capture/statements';
import {hasRecords} from '#/ledger/trash/object-tables';
import {isAlike, waitingRecords} from '#/sync/pass/rivals/later-change';
import {withdrawDeletion} from '#/sync/pass/rivals/settlement';
import {leaveOutbox, withdraw} from '#/sync/pass/versions';

/**
 * Opening the objects of a restored copy has put all of their rows in the outbox. Those that the server
 * has already needn't go again: sent anew they would clash with whatever waits on another device.
 */
export function dropSame(tx: Database, entity: Entity, adopted: readonly RemoteRecord[]): void {
  const onServer = mapById(adopted);
  const same = waitingRecords(tx, entity, [...onServer.keys()]).filter(({record}) => {
    const there = onServer.get(record.id)!;
    // Stock bookkeeping of earlier releases moved the time of a card.
    const isOfTime = entity === 'materials' || record.updated_at === there.updated_at;
    return isOfTime && isAlike(withFilesOf(there, record), there);
  });
  leaveOutbox(
    tx,
    same.map(({record: {id}, seq}) => ({entity, id, seq})),
  );
}

/** Both sides name one file of a record, each by its own address: nothing of it has to go up again. */
function withFilesOf(there: RemoteRecord, {data, deleted}: WireRecord) {
  const files = FILE_FIELDS.filter(field => data[field] && there.data[field]);
  const same = Object.fromEntries(files.map(field => [field, there.data[field]]));
  return {deleted, data: {...data, ...same}};
}

const named = (records: readonly RemoteRecord[]) =>
  records.map(({id}) => literal(id)).join(', ') || 'NULL';

/**
 * The rows of a restored copy go to the server when their objects are opened. What belongs to no open
 * object isn't captured then: once its revision is known, what the phone has otherwise must follow, or
 * the two would differ for good.
 */
export function captureAdopted(
  tx: Database,
  entity: Entity,
  adopted: readonly RemoteRecord[],
  deps: ServiceDeps,
): void {
  const live = adopted.filter(({deleted}) => !deleted);
  if (entity === 'objects') captureDeletions(tx, live, deps);
  else if (entity === 'buy_items') withdrawMoved(tx, live);
  else if (DICTIONARIES.includes(entity)) captureCards(tx, entity, adopted);
}

/** With records that another device has entered meanwhile the object comes back. */
function captureDeletions(tx: Database, live: readonly RemoteRecord[], deps: ServiceDeps): void {
  const deleted = tx.values<[string]>(sql`
    SELECT id FROM objects WHERE id IN (${sql.raw(named(live))}) AND deleted_at IS NOT NULL`);
  for (const [id] of deleted) {
    openWithRows(tx, id, deps);
    if (hasRecords(tx, id)) withdrawDeletion(tx, id);
  }
}

/** A wish alone goes from an object to none, or to a crew's, under the same id. */
function withdrawMoved(tx: Database, live: readonly RemoteRecord[]): void {
  const moved = tx.values<[string, string]>(sql`
    SELECT id, updated_at FROM buy_items
    WHERE id IN (${sql.raw(named(live))}) AND (object_id IS NULL
      OR object_id IN (SELECT object_id FROM brigade_links))`);
  const times = new Map(moved);
  withdraw(
    tx,
    live.flatMap(record => {
      const updated_at = times.get(record.id);
      return updated_at === undefined ? [] : {...record, updated_at};
    }),
  );
}

/** Those that no row of an open object has taken along. */
function captureCards(tx: Database, entity: Entity, adopted: readonly RemoteRecord[]): void {
  const onServer = JSON.stringify(
    adopted.map(({id, deleted, updated_at}) => [id, deleted, updated_at]),
  );
  const changed = tx.values<[string]>(sql`
    SELECT here.id FROM json_each(${onServer}) record
    JOIN ${sql.identifier(entity)} here ON here.id = record.value ->> 0
    WHERE (here.deleted_at IS NOT NULL) <> record.value ->> 1
      OR here.updated_at <> record.value ->> 2`);
  if (changed.length === 0) return;
  const ids = changed.map(([id]) => literal(id)).join(', ');
  tx.run(sql.raw(touchRows(entity, `id IN (${ids})`)));
}
