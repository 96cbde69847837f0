import {and, desc, eq, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import type {CountedReport} from './billing';
import {isAllButPaid, paymentsOn} from './billing';
import type {LinkComment} from './link-comments';
import {hiddenCommentKeys, parseComments, visibleComments} from './link-comments';

interface OpenComment {
  report: Pick<CountedReport, 'id' | 'objectId' | 'from' | 'to'>;
  objectName: string;
  comment: LinkComment;
}

/** The last comment under each bill that its customer hasn't paid, the latest first: he also accepts with a remark. */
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
  const payments = paymentsOn(
    db,
    commented.map(({report}) => report.objectId),
  );
  return commented.flatMap(({report, objectName, comments}) => {
    const comment = visibleComments(hidden, report.id, parseComments(comments)).at(-1);
    if (!comment || isAllButPaid(payments.get(report.id)!)) return [];
    return [{report, objectName, comment}];
  });
}
