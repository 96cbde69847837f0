import {eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {teamDrafts} from '#/db/schema/team';
import type {RequestDraft} from '#/ledger/crews/revisions';
import type {DraftBody} from './draft-format';

export function draftRow(db: Database, id: string): RequestDraft | null {
  return findRow(db, teamDrafts, id) ?? null;
}

/** The row as it is after a wait; null once it is gone or stands for another request. */
export function rowOfSameRequest(
  db: Database,
  {id, request_id}: Pick<RequestDraft, 'id' | 'request_id'>,
): RequestDraft | null {
  const row = draftRow(db, id);
  return row?.request_id === request_id ? row : null;
}

type DraftChange = Partial<Omit<RequestDraft, 'id' | 'body'> & {body: DraftBody}>;

export function changeDraft(db: Database, id: string, change: DraftChange, now: string): void {
  const body = change.body && JSON.stringify(change.body);
  changeRow(db, teamDrafts, id, {...change, body, updated_at: now});
}

/** The same error is not written again, since every write starts another pass. */
export function noteError(db: Database, row: RequestDraft, error: string, now: string): void {
  if (row.error !== error) changeDraft(db, row.id, {error}, now);
}

export function removeDraft(db: Database, id: string): void {
  db.delete(teamDrafts).where(eq(teamDrafts.id, id)).run();
}
