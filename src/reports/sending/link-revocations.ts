import {asc, count, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {reportLinkRevocations as queue} from '#/db/schema/records';

/** What the queue asks of the server's client. */
export interface LinkRevoker {
  revokeReportLink(linkId: number): Promise<unknown>;
}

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

/** How many links still wait to be closed, of one report or of all. */
export function pendingLinkRevocations(db: Database, reportId?: string): number {
  const waiting = db
    .select({count: count()})
    .from(queue)
    .where(reportId === undefined ? undefined : eq(queue.report_id, reportId))
    .get();
  return waiting?.count ?? 0;
}

const flushes = new WeakMap<Database, Promise<number>>();

/**
 * Asks the server to close the queued links and tells how many it closed; the others wait for the
 * next flush. Callers at the same time share one.
 */
export function flushLinkRevocations(db: Database, client: LinkRevoker): Promise<number> {
  const running = flushes.get(db);
  if (running) return running;
  const flush = revokeQueued(db, client).finally(() => flushes.delete(db));
  flushes.set(db, flush);
  return flush;
}

async function revokeQueued(db: Database, client: LinkRevoker): Promise<number> {
  const links = db.select({id: queue.link_id}).from(queue).orderBy(asc(queue.link_id)).all();
  let revoked = 0;
  for (const {id} of links) {
    try {
      await client.revokeReportLink(id);
    } catch {
      continue;
    }
    unqueueLinkRevocation(db, id);
    revoked += 1;
  }
  return revoked;
}
