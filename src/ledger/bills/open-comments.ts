import {and, desc, eq, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {localDay} from '#/domain';
import type {CountedReport} from './billing';
import type {LinkComment} from './link-comments';
import {hiddenCommentKeys, parseComments, visibleComments} from './link-comments';

interface OpenComment {
  report: Pick<CountedReport, 'id' | 'objectId' | 'from' | 'to'>;
  objectName: string;
  comment: LinkComment;
}

/** What customers have written last under their bills since that day, the latest bill first: a payment does no work. */
export function openComments(db: Database, since: string): OpenComment[] {
  const {id, object_id: objectId, period_from: from, period_to: to, comments_json} = reports;
  const commented = db
    .select({report: {id, objectId, from, to}, objectName: objects.name, comments: comments_json})
    .from(reports)
    .innerJoin(objects, and(eq(objects.id, objectId), isNull(objects.deleted_at)))
    .where(and(isNotNull(comments_json), isNotNull(reports.sent_at), isNull(reports.deleted_at)))
    .orderBy(desc(reports.sent_at))
    .all();
  const hidden = hiddenCommentKeys(db);
  return commented.flatMap(({report, objectName, comments}) => {
    const comment = visibleComments(hidden, report.id, parseComments(comments)).at(-1);
    const isOfLate = comment && localDay(comment.created_at) >= since;
    return isOfLate ? {report, objectName, comment} : [];
  });
}
