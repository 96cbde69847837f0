import {and, eq, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {reports} from '#/db/schema/records';
import {newestComments} from '#/ledger/bills/link-comments';
import {noteHeard} from '#/ledger/crews/heard';
import {isObjectShared} from '#/ledger/crews/sharing';
import type {Report} from '#/reports/records/records';
import {getReportHead} from '#/reports/records/records';
import type {KeloClient} from '#/server/client/kelo-client';
import {KeloError} from '#/server/errors';
import type {ReportLinkStatus} from '#/server/formats/reports';
import {sameData} from '#/ui/hooks/query-runs';

type LinkStatusClient = Pick<KeloClient, 'reportLinkStatus'>;

/**
 * Fetches what the customer has done with the object's open links, or with all that no customer has accepted
 * yet, and tells for how many reports. One that the server doesn't answer for stays as it is.
 */
export async function refreshLinkStatuses(
  db: Database,
  client: LinkStatusClient,
  objectId?: string,
): Promise<number> {
  const linked = db
    .select({id: reports.id})
    .from(reports)
    .where(
      and(
        objectId ? eq(reports.object_id, objectId) : isNull(reports.accepted_at),
        eq(reports.link_status, 'active'),
        isNotNull(reports.link_id),
        isNull(reports.deleted_at),
      ),
    )
    .all();
  let refreshed = 0;
  for (const {id} of linked) {
    if (await hearCustomer(db, client, id).catch(() => false)) refreshed += 1;
  }
  return refreshed;
}

/**
 * Fetches what the customer has done with the report's open link. Fails when the server can't say;
 * false when there is nothing to hear: no open link, or one that the server doesn't know.
 */
export async function hearCustomer(
  db: Database,
  client: LinkStatusClient,
  reportId: string,
): Promise<boolean> {
  const head = getReportHead(db, reportId);
  if (!head?.link_id || head.link_status !== 'active') return false;
  try {
    noteAnswers(db, reportId, head.link_id, await client.reportLinkStatus(head.link_id));
    return true;
  } catch (error) {
    if (error instanceof KeloError && error.status === 404) return false;
    throw error;
  }
}

/**
 * A look is no edit of the bill. It dates from right after the state that it adds to: it outlasts that
 * state in a restored copy, and an edit on another device outlasts it, for it can be heard again.
 */
function noteAnswers(db: Database, id: string, linkId: number, answer: ReportLinkStatus): void {
  const head = getReportHead(db, id);
  if (head?.link_id !== linkId) return;
  const {status, accepted_at, accepted_by, comments} = answer;
  const answers = {
    ...(!isClosedElsewhere(db, head, status) && {link_status: status}),
    ...(accepted_at !== null && {accepted_at, accepted_by}),
    ...(comments.length > 0 && {comments_json: JSON.stringify(newestComments(comments))}),
  };
  if (sameData({...head, ...answers}, head)) return;
  const heard = {...answers, updated_at: rightAfter(head)};
  db.transaction(tx =>
    noteHeard(tx, id, () => tx.update(reports).set(heard).where(eq(reports.id, id)).run()),
  );
}

/** The earliest moment at which a change outlasts the state that it follows. */
export function rightAfter({updated_at}: Pick<Report, 'updated_at'>): string {
  return new Date(Date.parse(updated_at) + 1).toISOString();
}

/** The device that has closed the link tells in the report itself what has become of it. */
function isClosedElsewhere(
  db: Database,
  {object_id}: Report,
  status: ReportLinkStatus['status'],
): boolean {
  return status === 'revoked' && isObjectShared(db, object_id);
}
