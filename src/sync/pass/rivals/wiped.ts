import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {RecordName} from '#/sync/pass/versions';

/**
 * A condition on the outbox in SQL. Whatever else is deleted keeps its row, which was changed at that moment or
 * later; one that was put back for others to name was not.
 */
export const wentInStartOver = (entity: string) =>
  `record_id NOT IN (SELECT id FROM ${entity}
    WHERE deleted_at IS NULL OR deleted_at = updated_at OR updated_at <> created_at)`;

/** Whether the record went in a start over that the server hasn't heard of. */
export function isWiped(db: Database, {entity, id}: RecordName): boolean {
  const waiting = db.values(sql`
    SELECT 1 FROM _team_dirty
    WHERE entity = ${entity} AND record_id = ${id} AND ${sql.raw(wentInStartOver(entity))}`);
  return waiting.length > 0;
}
