import {and, eq, isNotNull, isNull} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {reports} from '#/db/schema/records';
import {dayFrom, toIsoDate} from '#/domain';
import {isAllButPaid, paymentsOn} from '#/ledger/bills/billing';
import {newestComments} from '#/ledger/bills/link-comments';
import {noteHeard} from '#/ledger/crews/heard';
import {isObjectShared} from '#/ledger/crews/sharing';
import type {Report} from '#/reports/records/records';
import {getReportHead} from '#/reports/records/records';
import type {KeloClient} from '#/server/client/kelo-client';
import {hasStatus} from '#/server/errors';
import type {ReportLinkStatus} from '#/server/formats/reports';
import {sameData} from '#/ui/hooks/query-runs';

type LinkStatusClient = Pick<KeloClient, 'reportLinkStatus'>;

/** So long after a bill has gone out its customer may write, though he has paid. */
const DAYS_TO_WRITE = 30;

/**
 * Fetches what the customer has done with the object's open links, or with all that went out lately or aren't paid,
 * and tells for how many reports. One that the server doesn't answer for stays as it is.
 */
export async function refreshLinkStatuses(
  db: Database,
  client: LinkStatusClient,
  objectId?: string,
  now = new Date(),
): Promise<number> {
  const linked = db
    .select({id: reports.id, object_id: reports.object_id, sent_at: reports.sent_at})
    .from(reports)
    .where(
      and(
        objectId ? eq(reports.object_id, objectId) : undefined,
        isNotNull(reports.link_id),
        isNull(reports.deleted_at),
      ),
    )
    .all();
  const payments = paymentsOn(
    db,
    linked.map(report => report.object_id),
  );
  const lately = dayFrom(toIsoDate(now), -DAYS_TO_WRITE);
  let refreshed = 0;
  for (const {id, sent_at} of linked) {
    const isSettled = isAllButPaid(payments.get(id)!) && (sent_at ?? '') < lately;
    if (!objectId && isSettled) continue;
    if (await hearCustomer(db, client, id).catch(() => false)) refreshed += 1;
  }
  return refreshed;
}

/**
 * Fetches what the customer has done with the report's open link. Fails when the server can't say;
 * false when there is nothing to hear: no open link, or one that was sent from elsewhere.
 */
export async function hearCustomer(
  db: Database,
  client: LinkStatusClient,
  reportId: string,
): Promise<boolean> {
  const head = getReportHead(db, reportId);
  if (!head?.link_id || !['active', null].includes(head.link_status)) return false;
  const answer = await client.reportLinkStatus(head.link_id).catch((error: unknown) => {
    if (hasStatus(error, 404)) return NOT_OURS;
    throw error;
  });
  noteAnswers(db, reportId, head.link_id, answer);
  return answer !== NOT_OURS;
}

/** The server tells of a link only the phone or the account that sent it, and a copy takes neither along. */
const NOT_OURS = {status: null, accepted_at: null, accepted_by: null, comments: []};

type Answer = ReportLinkStatus | typeof NOT_OURS;

/** Whether the customer's answers by the link don't come here, and it can't be closed from here. */
export function isLinkLost({
  link_url,
  link_status,
}: Pick<Report, 'link_url' | 'link_status'>): boolean {
  return link_url !== null && link_status === null;
}

/**
 * A look is no edit of the bill. It dates from right after the state that it adds to: it outlasts that
 * state in a restored copy, and an edit on another device outlasts it, for it can be heard again.
 */
function noteAnswers(db: Database, id: string, linkId: number, answer: Answer): void {
  const head = getReportHead(db, id);
  if (head?.link_id !== linkId) return;
  const {status, accepted_at, accepted_by, comments} = answer;
  const answers = {
    ...(!isToldElsewhere(db, head, status) && {link_status: status}),
    ...(accepted_at !== null && {accepted_at, accepted_by}),
    ...(comments.length > 0 && {comments_json: JSON.stringify(newestComments(comments))}),
  };
  if (sameData({...head, ...answers}, head)) return;
  // What an account still holds of the report is to outlast the ignorance of a copy.
  const updated_at = status === null ? moved(head, -1) : rightAfter(head);
  const heard = {...answers, updated_at};
  db.transaction(tx => noteHeard(tx, id, () => changeRow(tx, reports, id, heard)));
}

/** The earliest moment at which a change outlasts the state that it follows. */
export const rightAfter = (report: Pick<Report, 'updated_at'>) => moved(report, 1);

function moved({updated_at}: Pick<Report, 'updated_at'>, ms: number): string {
  return new Date(Date.parse(updated_at) + ms).toISOString();
}

/** The device that has sent or closed the link tells in the report itself what has become of it. */
function isToldElsewhere(db: Database, {object_id}: Report, status: Answer['status']): boolean {
  return (status === 'revoked' || status === null) && isObjectShared(db, object_id);
}
