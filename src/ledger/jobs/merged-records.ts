import {isNull, sql} from 'drizzle-orm';
import type {AnySQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {llmJobs} from '#/db/schema/records';
import {idNow} from '#/ledger/successors';

/**
 * What waits to be recognised or confirmed goes on to the material or price line that another was merged
 * into. Part of the caller's transaction. Not stamped: the back-off counts from the last failure.
 */
export function renameInJobs(tx: Database, fromId: string, toId: string): void {
  const renamed = (json: AnySQLiteColumn) => sql<string>`replace(${json}, ${fromId}, ${toId})`;
  const {context_json, result_json, draft_json} = llmJobs;
  tx.update(llmJobs)
    .set({
      context_json: renamed(context_json),
      result_json: renamed(result_json),
      draft_json: renamed(draft_json),
    })
    .where(isNull(llmJobs.deleted_at))
    .run();
}

/** The answer as it is stored: what it matched may have been merged while the request was out. */
export function answerToStore(db: Database, result: unknown): string {
  return JSON.stringify(result, (key, value: unknown) =>
    key.endsWith('_match') && typeof value === 'string' ? idNow(db, value) : value,
  );
}
