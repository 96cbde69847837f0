import {and, eq, isNotNull, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {coveredMoment, isWorkOfPeriod} from './billing';

type Output = typeof outputs.$inferSelect;

/**
 * Reports cover work by the time it was recorded. Work that comes back to its object is as old as it
 * was there, or it would count beside the bill that holds it; unless a report has gone out without it.
 */
export function resumeRecordedTime(
  tx: Database,
  outputId: string,
  {created_at, deleted_at}: Pick<Output, 'created_at' | 'deleted_at'>,
): void {
  const sentWithout = tx
    .select({id: reports.id})
    .from(reports)
    .innerJoin(outputs, and(eq(outputs.id, outputId), isWorkOfPeriod))
    .where(
      and(
        isNull(reports.deleted_at),
        isNotNull(reports.sent_at),
        sql`${coveredMoment} > ${deleted_at}`,
      ),
    )
    .limit(1)
    .all();
  if (sentWithout.length > 0) return;
  tx.update(outputs).set({created_at}).where(eq(outputs.id, outputId)).run();
}

/**
 * The version that stood on the object before moves carried the work elsewhere: each move began a
 * version at the very moment at which it took out another.
 */
export function versionBeforeMoves(
  tx: Database,
  {created_at}: Pick<Output, 'created_at'>,
  objectId: string,
): Output | null {
  const [before] = tx.select().from(outputs).where(eq(outputs.deleted_at, created_at)).all();
  if (!before || before.object_id === objectId) return before ?? null;
  return before.created_at < created_at ? versionBeforeMoves(tx, before, objectId) : null;
}
