import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {reports} from '#/db/schema/records';
import type {ReportModel} from '#/domain';
import {formatPeriod} from '#/domain';
import type {ReportContent} from '#/reports/records/records';
import {saveReport} from '#/reports/records/records';
import type {KeloClient} from '#/server/client/kelo-client';
import type {FileRef} from '#/server/client/requests';
import {flushLinkRevocations, queueLinkRevocation, unqueueLinkRevocation} from './link-revocations';
import {sendInTx} from './sent-reports';

export const MAX_LINK_PHOTOS = 12;

export interface LinkedVersion extends ReportContent {
  reportId: string;
  /** What the customer's page shows. */
  model: ReportModel;
  photo: (uri: string) => FileRef;
}

/** Puts the report on the server and marks it sent; gives the address for the customer. */
export async function sendReportLink(
  db: Database,
  client: Pick<KeloClient, 'createReportLink' | 'revokeReportLink'>,
  {reportId, period, lines, model, photo}: LinkedVersion,
  deps: ServiceDeps,
): Promise<string> {
  const photos = model.photos.slice(0, MAX_LINK_PHOTOS).map(uri => photo(uri));
  const {id, url} = await client.createReportLink(model, photos);
  // Until the report holds it, the link is one that must not stay open.
  queueLinkRevocation(db, id, reportId, deps);
  try {
    db.transaction(tx => {
      sendInTx(tx, reportId, {period, lines, format: 'link'}, deps);
      const unanswered = {accepted_by: null, accepted_at: null, comments_json: null};
      const link = {link_id: id, link_url: url, link_status: 'active' as const};
      saveReport(tx, reportId, {...link, ...unanswered}, deps);
      unqueueLinkRevocation(tx, id);
    });
  } finally {
    // What it leaves stays queued, and says nothing about the sending.
    await flushLinkRevocations(db, client).catch(console.warn);
  }
  return url;
}

/** The message that carries a link to the customer. */
export function shareText({object, period}: ReportModel, url: string): string {
  return `Отчёт о работах: ${object.name}, ${formatPeriod(period)}\n${url}`;
}

/**
 * Fetches what the customer has done with the object's open links, and tells for how many reports.
 * One that the server doesn't answer for stays as it is.
 */
export async function refreshLinkStatuses(
  db: Database,
  client: Pick<KeloClient, 'reportLinkStatus'>,
  objectId: string,
  deps: ServiceDeps,
): Promise<number> {
  const linked = db
    .select({id: reports.id, link_id: reports.link_id})
    .from(reports)
    .where(
      and(
        eq(reports.object_id, objectId),
        eq(reports.link_status, 'active'),
        isNull(reports.deleted_at),
      ),
    )
    .all();
  let refreshed = 0;
  for (const {id, link_id} of linked) {
    if (link_id === null) continue;
    const answer = await client.reportLinkStatus(link_id).catch(() => null);
    if (!answer) continue;
    const {status, accepted_at, accepted_by, comments} = answer;
    db.update(reports)
      .set({
        link_status: status,
        ...(accepted_at !== null && {accepted_at, accepted_by}),
        comments_json: JSON.stringify(comments),
        updated_at: deps.now(),
      })
      .where(and(eq(reports.id, id), eq(reports.link_id, link_id)))
      .run();
    refreshed += 1;
  }
  return refreshed;
}
