import {sql} from 'drizzle-orm';
import {isOneOf} from '#/db/one-of';
import type {Pause} from '#/domain/waiting/pause';
import type {Entity, WireRecord} from '#/server/formats/team-records';
import {BATCH_RECORDS} from '#/server/formats/team-records';
import {ENTITY_ORDER} from '#/sync/capture/entity-order';
import {namedBy} from '#/sync/capture/fields';
import {withoutCapture, writeTeamState} from '#/sync/capture/state';
import {applyRows} from '#/sync/pass/pull/remote-rows';
import type {TeamStore} from '#/sync/pass/store';

// A start over leaves no rows, while another device may go on with what they were.

/** The rows whose deletion the server hasn't heard of come back as deleted ones. */
export async function putBackUnsent(
  store: TeamStore,
  pause: Pause,
  entities: readonly Entity[] = ENTITY_ORDER,
): Promise<void> {
  for (const entity of entities) {
    if (entity === 'material_stock') continue;
    for (let after: string | undefined = ''; after !== undefined; await pause()) {
      after = putBack(store, entity, after);
    }
  }
}

/** The next rows after an id; gives the last. */
function putBack(store: TeamStore, entity: Entity, after: string): string | undefined {
  const table = sql.identifier(entity);
  return store.tx(tx => {
    const bodies = tx.values<[string]>(sql`
      SELECT body FROM _team_dirty
      WHERE entity = ${entity} AND record_id > ${after} AND json_valid(body)
        AND record_id NOT IN (SELECT id FROM ${table})
      ORDER BY record_id LIMIT ${BATCH_RECORDS}`);
    if (bodies.length === 0) return undefined;
    const records = bodies.map(([body]) => JSON.parse(body) as WireRecord);
    const ids = records.map(({id}) => id);
    withoutCapture(tx, () => {
      applyRows(tx, entity, records);
      // When a row was last changed went with it: should it be needed after all, what others hold is newer.
      tx.run(sql`UPDATE ${table} SET updated_at = created_at WHERE ${isOneOf(sql`id`, ids)}`);
    });
    return ids.at(-1);
  });
}

/** For records that name what is gone here: all that those of the entity can name is there again, as deleted. */
export async function bringBackNamed(
  store: TeamStore,
  entity: Entity,
  pause: Pause,
): Promise<void> {
  const named = namedBy(entity);
  await putBackUnsent(
    store,
    pause,
    ENTITY_ORDER.filter(entity => named.includes(entity)),
  );
  askForGone(store, named);
}

/** What the server has heard of comes with the next pull. */
function askForGone(store: TeamStore, entities: readonly Entity[]): void {
  const gone = entities.map(
    named => sql`entity = ${named} AND record_id NOT IN (SELECT id FROM ${sql.identifier(named)})`,
  );
  store.tx(tx => {
    const revisions = tx.values<[number]>(sql`
      DELETE FROM _team_versions WHERE (${sql.join(gone, sql` OR `)})
        AND (entity, record_id) NOT IN (SELECT entity, record_id FROM _team_dirty)
      RETURNING revision`);
    const cursor = Math.min(store.cursor(), ...revisions.map(([revision]) => revision - 1));
    writeTeamState(tx, {cursor});
  });
}
