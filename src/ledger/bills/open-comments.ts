/*
 * Finds sent, undeleted reports of existing objects that have comments, and keeps for each the
 * last comment that isn't hidden, if it is recent enough. The query only narrows the reports down;
 * hiding, choosing the last and comparing days happen in memory, in the order in which the reports
 * were sent.
 */
import {and, desc, eq, isNotNull, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {localDay} from '#/domain';
import type {CountedReport} from './billing';
import type {LinkComment} from './link-comments';
import {commentsUnder, hiddenCommentKeys, parseComments, visibleComments} from './link-comments';

interface OpenComment {
  report: Pick<CountedReport, 'id' | 'objectId' | 'from' | 'to'>;
  objectName: string;
  comment: LinkComment;
  /** A new version of the bill has gone out since. */
  isBeforeLast: boolean;
}

/** What customers have written last under their bills since that day, the latest bill first: a payment does no work. */
export function openComments(db: Database, since: string): OpenComment[] {
  const {id, object_id: objectId, period_from: from, period_to: to} = reports;
  const {comments_json, sent_words} = reports;
  // A report may have comments only under its earlier versions; a missing path gives null here, so
  // such reports are found by this condition.
  const hasEarlier = sql`json_extract(${sent_words}, '$.comments[0]') is not null`;
  const commented = db
    .select({
      report: {id, objectId, from, to},
      objectName: objects.name,
      stored: {id, comments_json, sent_words},
    })
    .from(reports)
    .innerJoin(objects, and(eq(objects.id, objectId), isNull(objects.deleted_at)))
    .where(
      and(
        or(isNotNull(comments_json), hasEarlier),
        isNotNull(reports.sent_at),
        isNull(reports.deleted_at),
      ),
    )
    .orderBy(desc(reports.sent_at))
    .all();
  const hidden = hiddenCommentKeys(db);
  return commented.flatMap(({report, objectName, stored}) => {
    // With all comments hidden there is no last one, and the report drops out.
    const comment = visibleComments(hidden, report.id, commentsUnder(stored)).at(-1);
    // The moment becomes a local day first, since `since` is a day and the two are compared as
    // text.
    const isOfLate = comment && localDay(comment.created_at) >= since;
    if (!isOfLate) return [];
    const underLast = parseComments(stored.comments_json);
    // A comment is recognised by its moment: if none under the latest version has the same one, it
    // was written under an earlier version.
    const isBeforeLast = !underLast.some(({created_at}) => created_at === comment.created_at);
    return {report, objectName, comment, isBeforeLast};
  });
}
