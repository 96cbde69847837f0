/*
 * Keeps the batch of changes that is being sent in a single row, and checks it on both sides of
 * the exchange. The stored text is returned as it is; a parsed value has to pass the check for
 * wholeness before its changes can be relied on, and the server's answer is then compared with
 * that same batch.
 */
import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {teamPending} from '#/db/schema/team';
import type {PushResult} from '#/server/formats/team-records';
import {PendingBatch} from '#/server/formats/team-records';
import {recordKey} from '#/sync/capture/entity-order';
import {checkContent} from '#/sync/capture/record-check';

export const DAMAGED_BATCH = 'Пачка синхронизации повреждена';

/**
 * Undefined when no batch is stored.
 */
export function storedBatch(db: Database): string | undefined {
  return db.select().from(teamPending).where(eq(teamPending.id, 1)).get()?.batch;
}

export function dropBatch(tx: Database): void {
  tx.delete(teamPending).where(eq(teamPending.id, 1)).run();
}

export function checkedBatch(value: unknown): PendingBatch {
  const stored = PendingBatch.parse(value);
  const {changes} = stored.batch;
  // The dirty entries and the changes must name the same records in the same order, none of them
  // twice.
  const keys = stored.dirty.map(recordKey);
  const isWhole =
    keys.length === changes.length &&
    new Set(keys).size === keys.length &&
    changes.every((change, i) => recordKey(change) === keys[i]);
  if (!isWhole) throw new DomainError(DAMAGED_BATCH);
  for (const change of changes) checkContent(change);
  return stored;
}

/** Every change once, each with a revision that the server can have given it. */
export function confirms({saved, server_revision}: PushResult, {batch}: PendingBatch): boolean {
  const revisions = new Map(saved.map(entry => [recordKey(entry), entry.revision]));
  return (
    saved.length === batch.changes.length &&
    batch.changes.every(change => {
      // A change that the answer leaves out counts as revision 0 and so is not confirmed.
      const revision = revisions.get(recordKey(change)) ?? 0;
      // With a base of 4 and a server at 9, revisions 5 to 9 pass; 4 would mean nothing was saved,
      // and 10 is beyond the server's own count.
      return revision > change.base_revision && revision <= server_revision;
    })
  );
}
