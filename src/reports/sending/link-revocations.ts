import {and, count, eq, inArray, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {reportLinkRevocations as queue, reports} from '#/db/schema/records';

/**
 * A link that its report no longer uses stays open to the customer until the server has closed it.
 * Part of the transaction that retires the link.
 */
export function queueLinkRevocation(
  db: Database,
  linkId: number | null,
  reportId: string,
  deps: ServiceDeps,
): void {
  if (linkId === null) return;
  db.insert(queue)
    .values({link_id: linkId, report_id: reportId, created_at: deps.now()})
    .onConflictDoNothing()
    .run();
}

export function unqueueLinkRevocation(db: Database, linkId: number): void {
  db.delete(queue).where(eq(queue.link_id, linkId)).run();
}

/** Whether the report was taken back and only waits for the server to close its link. */
export function isBeingWithdrawn(db: Database, {link_id}: {link_id: number | null}): boolean {
  return link_id !== null && hasAny(db, queue, eq(queue.link_id, link_id));
}

/** In books from a copy, a report may hold again what was retired since. */
export function keepLinksInUse(db: Database): void {
  const held = db
    .select({link_id: reports.link_id})
    .from(reports)
    .where(and(isNotNull(reports.link_id), isNull(reports.deleted_at)));
  db.delete(queue).where(inArray(queue.link_id, held)).run();
}

/** How many links still wait to be closed, of one report or of all. */
export function pendingLinkRevocations(db: Database, reportId?: string): number {
  const waiting = db
    .select({count: count()})
    .from(queue)
    .where(reportId === undefined ? undefined : eq(queue.report_id, reportId))
    .get();
  return waiting?.count ?? 0;
}
