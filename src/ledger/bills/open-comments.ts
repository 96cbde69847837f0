import {and, desc, eq, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {localDay} from '#/domain';
import {lastPayments} from '#/ledger/money/cash';
import type {CountedReport} from './billing';
import {isAllButPaid, paymentsOn} from './billing';
import type {LinkComment} from './link-comments';
import {hiddenCommentKeys, parseComments, visibleComments} from './link-comments';

interface OpenComment {
  report: Pick<CountedReport, 'id' | 'objectId' | 'from' | 'to'>;
  objectName: string;
  comment: LinkComment;
}

/** Tells whether a customer has paid a bill since that day: an advance may cover it before he has read it. */
export function paidSince(db: Database, objectIds: readonly string[]) {
  const payments = paymentsOn(db, objectIds);
  const last = lastPayments(db, objectIds);
  return ({id, objectId}: Pick<CountedReport, 'id' | 'objectId'>, day: string): boolean =>
    isAllButPaid(payments.get(id)!) && (last.get(objectId) ?? '') >= day;
}

/**
 * The last comment under each bill whose customer hasn't paid it since, the latest first: he also accepts with a
 * remark.
 */
export function openComments(db: Database): OpenComment[] {
  const {id, object_id: objectId, period_from: from, period_to: to, comments_json} = reports;
  const commented = db
    .select({report: {id, objectId, from, to}, objectName: objects.name, comments: comments_json})
    .from(reports)
    .innerJoin(objects, and(eq(objects.id, objectId), isNull(objects.deleted_at)))
    .where(and(isNotNull(comments_json), isNotNull(reports.sent_at), isNull(reports.deleted_at)))
    .orderBy(desc(reports.sent_at))
    .all();
  if (commented.length === 0) return [];
  const hidden = hiddenCommentKeys(db);
  const isPaid = paidSince(
    db,
    commented.map(({report}) => report.objectId),
  );
  return commented.flatMap(({report, objectName, comments}) => {
    const comment = visibleComments(hidden, report.id, parseComments(comments)).at(-1);
    if (!comment || isPaid(report, localDay(comment.created_at))) return [];
    return [{report, objectName, comment}];
  });
}
