import {and, asc, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {reportLinkRevocations as queue, reports} from '#/db/schema/records';
import type {Report} from '#/reports/records/records';
import type {KeloClient} from '#/server/client/kelo-client';
import {hasStatus} from '#/server/errors';
import {hearCustomer, isLinkLost, rightAfter} from './link-answers';
import {isBeingWithdrawn, unqueueLinkRevocation} from './link-revocations';
import {staysAccepted, withdrawReport} from './sent-reports';

/** What the closing of links asks of the server's client. */
export type LinkCloser = Pick<KeloClient, 'reportLinkStatus' | 'revokeReportLink'>;

type QueuedLink = typeof queue.$inferSelect;

const flushes = new WeakMap<Database, Promise<number>>();

/**
 * Asks the server to close the queued links and tells how many it closed; the others wait for the
 * next flush. Callers at the same time share one.
 */
export function flushLinkRevocations(
  db: Database,
  client: LinkCloser,
  deps: ServiceDeps,
): Promise<number> {
  const running = flushes.get(db);
  if (running) return running;
  const flush = closeQueued(db, client, deps).finally(() => flushes.delete(db));
  flushes.set(db, flush);
  return flush;
}

async function closeQueued(db: Database, client: LinkCloser, deps: ServiceDeps): Promise<number> {
  const links = db.select({id: queue.link_id}).from(queue).orderBy(asc(queue.link_id)).all();
  let closed = 0;
  for (const {id} of links) {
    // Other books may have taken the place of these meanwhile, and use the link.
    const link = db.select().from(queue).where(eq(queue.link_id, id)).get();
    if (link && (await closeLink(db, client, link, deps).catch(() => false))) closed += 1;
  }
  return closed;
}

async function closeLink(
  db: Database,
  client: LinkCloser,
  link: QueuedLink,
  deps: ServiceDeps,
): Promise<boolean> {
  const isGivenUp = holderOf(db, link)
    ? await withdrawUnlessAccepted(db, client, link, deps)
    : await client.revokeReportLink(link.link_id).then(() => true);
  unqueueLinkRevocation(db, link.link_id);
  return isGivenUp;
}

/** The report that waits to be withdrawn with its link; any other has given the link up already. */
function holderOf(db: Database, {link_id}: QueuedLink): Report | null {
  const held = db
    .select({report: reports})
    .from(queue)
    .innerJoin(reports, and(eq(reports.id, queue.report_id), eq(reports.link_id, queue.link_id)))
    .where(and(eq(queue.link_id, link_id), isNull(reports.deleted_at)))
    .get();
  return held?.report ?? null;
}

/** The customer's word comes first, and it is final only once the link is closed. */
async function withdrawUnlessAccepted(
  db: Database,
  client: LinkCloser,
  link: QueuedLink,
  deps: ServiceDeps,
): Promise<boolean> {
  const hear = () => hearCustomer(db, client, link.report_id);
  await hear();
  // Other books may have taken the place of these meanwhile, and use the link.
  if (!isBeingWithdrawn(db, link)) return false;
  const held = holderOf(db, link);
  if (held && staysAccepted(held)) return false;
  try {
    await client.revokeReportLink(link.link_id);
  } catch (error) {
    // The user thought that it would be closed: knowing better, he can take the report back anew.
    if (held && isLinkLost(held) && hasStatus(error, 403)) return false;
    throw error;
  }
  await hear();
  return db.transaction(tx => {
    const report = holderOf(tx, link);
    if (!report) return true;
    if (staysAccepted(report)) return false;
    // It dates from the press: what another device has made of the report since outlasts it.
    const moment = [link.created_at, rightAfter(report)].sort().at(-1)!;
    withdrawReport(tx, report.id, {...deps, now: () => moment});
    return true;
  });
}
