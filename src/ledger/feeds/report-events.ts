/*
 * Turns sent reports into feed events that carry their payment state, acceptance and visible
 * comments. Candidates are first narrowed in SQL by a range one day wider at each end, then by
 * their local day. Payments and hidden comments are fetched once for the remaining reports before
 * the events are built.
 */
import {and, eq, isNotNull, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import {isWithin, localDay} from '#/domain';
import {holdsEarlierVersion, paymentsOn} from '#/ledger/bills/billing';
import {commentsUnder, hiddenCommentKeys, visibleComments} from '#/ledger/bills/link-comments';
import {waitsForOwner} from '#/ledger/crews/inbox';
import type {FeedScope, Placed} from './record-events';
import {isDayWithin} from './record-events';

/** What was sent to customers. */
export function reportEvents(db: Database, scope: FeedScope): Placed[] {
  // With from = 2026-03-10, a report stored at 2026-03-09T22:30Z passes, since a day later is
  // 2026-03-10; localDay then decides whether it really belongs. An unset place adds no condition.
  const sent = db
    .select()
    .from(reports)
    .where(
      and(
        isNull(reports.deleted_at),
        isNotNull(reports.sent_at),
        scope.place ? eq(reports.object_id, scope.place) : undefined,
        // Only the script knows the local day; it is at most one away from the stored one.
        isDayWithin(sql`date(${reports.sent_at}, '+1 day')`, {from: scope.from}),
        isDayWithin(sql`date(${reports.sent_at}, '-1 day')`, {to: scope.to}),
      ),
    )
    .orderBy(storageOrder(reports))
    .all()
    .map(report => ({...report, date: localDay(report.sent_at!)}))
    .filter(({date}) => isWithin(date, scope));
  // Nothing sent means no lookups of payments or comments.
  if (sent.length === 0) return [];

  const hidden = hiddenCommentKeys(db);
  const payments = paymentsOn(
    db,
    sent.map(report => report.object_id),
  );
  return sent.map(report => {
    const {id, date, format, link_url, link_status, accepted_by, accepted_at} = report;
    // Payments are requested by object but found by the id of the report.
    const payment = payments.get(id);
    const period = {from: report.period_from, to: report.period_to};
    const edited = holdsEarlierVersion(report, payment);
    // A draft payment counts as none, so the report still shows as sent.
    const status = payment && payment.status !== 'draft' ? payment.status : 'sent';
    // The flags unheard and crewsWait are present only when true. Whether crews wait is asked for
    // edited reports alone.
    return {
      place: report.object_id,
      event: {
        kind: 'report',
        id,
        date,
        status,
        period,
        total: report.total_billed,
        paid: payment?.paid ?? 0,
        ...(payment?.unheard && {unheard: true}),
        format,
        link_url,
        link_status,
        accepted_by,
        accepted_at,
        edited,
        ...(edited && waitsForOwner(db, report.object_id, period) && {crewsWait: true}),
        comments: visibleComments(hidden, id, commentsUnder(report)),
      },
    };
  });
}
