import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {listOf} from '#/db/json-members';
import type {reports} from '#/db/schema/records';
import {getSetting, setJsonSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import {inQuotes, jsonBytes} from '#/domain';

/** What a customer wrote under a report that he opened by its link; all as the server sent it. */
export interface LinkComment {
  author: string;
  text: string;
  created_at: string;
}

const HIDDEN_COMMENTS = 'link_comments_hidden';
const MAX_HIDDEN = 500;
const MAX_QUOTE = 500;
const SHOWN_LETTERS = 200;

/** Of the 64 KiB that a synced record may have. */
const STORED_BYTES = 52 * 1024;
const EARLIER_BYTES = 8 * 1024;

/** As many as a report can carry; the link's page has them all. */
export function newestComments(
  comments: readonly LinkComment[],
  bytes = STORED_BYTES,
): LinkComment[] {
  let first = comments.length;
  for (let left = bytes; first > 0; first--) {
    left -= jsonBytes(JSON.stringify(comments[first - 1])) + 1;
    if (left < 0) break;
  }
  return comments.slice(first);
}

function isComment(stored: unknown): stored is LinkComment {
  const {author, text, created_at} = (stored ?? {}) as Partial<LinkComment>;
  return [author, text, created_at].every(value => typeof value === 'string');
}

export function parseComments(json: string | null): LinkComment[] {
  return jsonList(json).filter(isComment);
}

type Commented = Pick<typeof reports.$inferSelect, 'id' | 'comments_json' | 'sent_words'>;

/** Under all versions of the report: each new one empties the list of its link, and answers nothing by itself. */
export function commentsUnder({id, comments_json, sent_words}: Commented): LinkComment[] {
  const words = storedJson(sent_words) as {comments?: unknown} | null;
  const comments = [...listOf(words?.comments).filter(isComment), ...parseComments(comments_json)];
  return [...new Map(comments.map(comment => [commentKey(id, comment), comment])).values()];
}

/** For the words of its next version. */
export const earlierComments = (report: Commented): LinkComment[] =>
  newestComments(commentsUnder(report), EARLIER_BYTES);

function commentKey(reportId: string, {created_at, author}: LinkComment): string {
  return [reportId, created_at, author].join('|');
}

export function hiddenCommentKeys(db: Database): Set<string> {
  const keys = jsonList(getSetting(db, HIDDEN_COMMENTS));
  return new Set(keys.filter(key => typeof key === 'string'));
}

export function hideComment(
  db: Database,
  reportId: string,
  comment: LinkComment,
  deps: ServiceDeps,
): void {
  const hidden = hiddenCommentKeys(db);
  const key = commentKey(reportId, comment);
  hidden.delete(key);
  hidden.add(key);
  setJsonSetting(db, HIDDEN_COMMENTS, [...hidden].slice(-MAX_HIDDEN), deps);
}

export function visibleComments(
  hidden: ReadonlySet<string>,
  reportId: string,
  comments: readonly LinkComment[],
): LinkComment[] {
  return comments.filter(comment => !hidden.has(commentKey(reportId, comment)));
}

/** Who wrote what, as far as there is room for it. */
export function commentLine({author, text}: LinkComment): string {
  return `${author}: ${[...text].slice(0, SHOWN_LETTERS).join('')}`;
}

/** What the user sends to complain about a comment; the reason is his to write. */
export function complaintText({author, text, created_at}: LinkComment): string {
  return [
    'Жалоба на комментарий к отчёту по ссылке.',
    `Автор: ${author}`,
    `Время: ${created_at}`,
    `Текст: ${inQuotes(text, MAX_QUOTE)}`,
    'Причина: ',
  ].join('\n');
}
