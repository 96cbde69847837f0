import type {SqlRunner} from '#/backup/sql-runner';
import {ENTITY_ORDER} from '#/sync/capture/entity-order';
import {wentInStartOver} from '#/sync/pass/rivals/wiped';

// A signed-in start over empties the account, too, but its deletions may still wait when the phone
// starts over again, signed out. They outlast that, or the books would come back with the next sign-in.

/** Reads what waits before the books go, and gives what puts it back once all else is forgotten. */
export function keepEmptying(runner: SqlRunner): () => void {
  const emptied = runner.all(
    `SELECT 1 FROM _team_dirty WHERE entity = 'objects' AND ${wentInStartOver('objects')} LIMIT 1`,
  );
  if (emptied.length === 0) return () => {};
  const [state] = runner.all<{account: number; space: string; sequence: number}>(
    'SELECT account, space, sequence FROM _team_state WHERE space_confirmed',
  );
  if (!state) return () => {};
  // Stock goes without a trace also while its object stands, as one that came from another phone since.
  const ofGone = ENTITY_ORDER.map(
    entity => `entity = '${entity}' AND ${wentInStartOver(entity)}
      AND (entity <> 'material_stock' OR body ->> '$.data.object_id' NOT IN (SELECT id FROM objects))`,
  );
  runner.exec(`
    CREATE TEMP TABLE _team_emptying AS
    SELECT entity, record_id, seq, body, revision FROM _team_dirty
    JOIN _team_versions USING (entity, record_id)
    WHERE json_valid(body) AND body ->> '$.deleted' AND (${ofGone.join(' OR ')})`);
  // The server may have taken it, and knows a repeat by its id.
  const sent = runner.all<{batch: string}>(`
    SELECT batch FROM _team_pending WHERE json_valid(batch) AND NOT EXISTS (
      SELECT 1 FROM json_each(batch, '$.batch.changes') WHERE NOT value ->> '$.deleted')`);
  return () => {
    for (const {batch} of sent) {
      runner.run('INSERT INTO _team_pending (id, batch) VALUES (1, ?)', [batch]);
    }
    runner.exec(`
      INSERT INTO _team_dirty (entity, record_id, seq, body)
      SELECT entity, record_id, seq, body FROM temp._team_emptying`);
    runner.exec(`
      INSERT INTO _team_versions (entity, record_id, revision)
      SELECT entity, record_id, revision FROM temp._team_emptying`);
    runner.run(
      'UPDATE _team_state SET account = ?, space = ?, sequence = ?, space_confirmed = 1, armed = 1',
      [state.account, state.space, state.sequence],
    );
    runner.exec('DROP TABLE temp._team_emptying');
  };
}
