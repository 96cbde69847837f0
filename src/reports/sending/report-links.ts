import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {reports} from '#/db/schema/records';
import type {ReportLine, ReportModel} from '#/domain';
import {formatPeriod} from '#/domain';
import {storedLines} from '#/reports/lines/draft-lines';
import type {Report, ReportContent} from '#/reports/records/records';
import {getReportHead, saveReport} from '#/reports/records/records';
import {newestComments} from '#/ledger/bills/link-comments';
import type {KeloClient} from '#/server/client/kelo-client';
import type {FileRef} from '#/server/client/requests';
import type {ReportLinkStatus} from '#/server/formats/reports';
import {sameData} from '#/ui/hooks/query-runs';
import {flushLinkRevocations, queueLinkRevocation, unqueueLinkRevocation} from './link-revocations';
import {withLinkUnderWay} from './links-under-way';
import {sendInTx} from './sent-reports';

export const MAX_LINK_PHOTOS = 12;

const OVERTAKEN =
  'Пока готовилась ссылка, отчёт изменился, и она отменена. Если она ещё нужна, отправьте её заново.';

export interface LinkedVersion extends ReportContent {
  reportId: string;
  /** What the customer's page shows. */
  model: ReportModel;
  photo: (uri: string) => FileRef;
}

/** What a link would overwrite: how the report stands, and the lines that the books hold of it. */
function storedState(db: Database, id: string): {standing: string; lines: string} {
  const head = getReportHead(db, id);
  const standing = head && [
    ...[head.period_from, head.period_to, head.split_zones],
    ...[head.sent_at, head.accepted_at, head.link_id],
  ];
  return {standing: JSON.stringify(standing), lines: billOf(storedLines(db, id))};
}

function billOf(lines: readonly ReportLine[]): string {
  return JSON.stringify(
    lines.map(({kind, zone = '', name, unit, qty_billed, price_billed}) => [
      ...[kind, zone, name, unit, qty_billed, price_billed],
    ]),
  );
}

/**
 * Puts the report on the server and marks it sent; gives the address for the customer. Photos can
 * take a minute, and a report that has changed by then keeps the change and not the link.
 */
export function sendReportLink(
  db: Database,
  client: Pick<KeloClient, 'createReportLink' | 'revokeReportLink'>,
  {reportId, model, photo, ...content}: LinkedVersion,
  deps: ServiceDeps,
): Promise<string> {
  return withLinkUnderWay(db, reportId, async () => {
    const pressed = storedState(db, reportId);
    const photos = model.photos.slice(0, MAX_LINK_PHOTOS).map(uri => photo(uri));
    const {id, url} = await client.createReportLink(model, photos);
    // Until the report holds it, the link is one that must not stay open.
    queueLinkRevocation(db, id, reportId, deps);
    try {
      db.transaction(tx => {
        const now = storedState(tx, reportId);
        // Edits that were sent with the link may have been saved on leaving the screen.
        const isAsPressed = now.lines === pressed.lines || now.lines === billOf(content.lines);
        if (now.standing !== pressed.standing || !isAsPressed) throw new DomainError(OVERTAKEN);
        sendInTx(tx, reportId, {...content, format: 'link'}, deps);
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
  });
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
    noteAnswers(db, {id, link_id}, answer, deps);
    refreshed += 1;
  }
  return refreshed;
}

/** Writes only news: whoever just looks at an object must not overtake an edit of its bill elsewhere. */
function noteAnswers(
  db: Database,
  {id, link_id}: Pick<Report, 'id' | 'link_id'>,
  {status, accepted_at, accepted_by, comments}: ReportLinkStatus,
  deps: ServiceDeps,
): void {
  const head = getReportHead(db, id);
  if (head?.link_id !== link_id) return;
  const answers = {
    link_status: status,
    ...(accepted_at !== null && {accepted_at, accepted_by}),
    ...(comments.length > 0 && {comments_json: JSON.stringify(newestComments(comments))}),
  };
  if (!sameData({...head, ...answers}, head)) saveReport(db, id, answers, deps);
}
