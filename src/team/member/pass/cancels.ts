import {and, desc, eq, isNull, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {teamDrafts} from '#/db/schema/team';
import {unindexed} from '#/db/unindexed';
import {memberAccount} from '#/ledger/crews/joined-crews';
import type {RequestDraft} from '#/ledger/crews/revisions';
import {isAccepted, isAttempted} from '#/ledger/crews/revisions';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberRequest} from '#/server/formats/team/requests';
import {errorStatus, errorText, isPermanentTeamError, isUnreadable} from '#/sync/pass/failures';
import {isEditable, readDraft} from '#/team/member/drafts/draft-format';
import {changeDraft, draftRow, noteError, rowOfSameRequest} from '#/team/member/drafts/draft-rows';
import {assertFreeStanding} from '#/team/member/drafts/free-drafts';
import {readLatest} from '#/team/member/lists';
import {isRecordLive} from '#/team/member/versions/owner-versions';
import {bringsOwnerVersion, takeRequest} from './answers';

export type CancelApi = Pick<TeamApi, 'cancelRequest' | 'myRequests'>;

/**
 * Withdraws the revisions that an edit or a deletion has left behind, also those that failed before. By a declined
 * one the member's other phone learns that he has deleted the record.
 */
export async function cancelVersions(
  db: Database,
  api: CancelApi,
  deps: ServiceDeps,
): Promise<void> {
  const {id, account, status, created_at, error} = teamDrafts;
  const isLeft = or(eq(status, 'cancelling'), and(eq(status, 'rejected'), isNull(error)));
  const waiting = db
    .select({id})
    .from(teamDrafts)
    .where(and(eq(unindexed(account), memberAccount(db)), isLeft))
    .orderBy(desc(created_at))
    .all();
  for (const {id} of waiting) {
    const row = draftRow(db, id);
    const isDeleted = row?.status === 'rejected' && !isRecordLive(db, row);
    if (isDeleted || row?.status === 'cancelling') await cancelVersion(db, api, row, deps);
  }
}

async function cancelVersion(
  db: Database,
  api: CancelApi,
  sent: RequestDraft,
  deps: ServiceDeps,
): Promise<void> {
  let request: MemberRequest | null;
  let refusal: unknown = null;
  try {
    request = await cancel(api, sent, readDraft(sent)?.body.srv?.owner_rev ?? 0);
  } catch (error) {
    if (isUnreadable(error)) return;
    if (!isPermanentTeamError(error)) throw error;
    refusal = error;
    request = errorStatus(error) === 409 ? await findRequest(api, sent) : null;
  }

  const answered = rowOfSameRequest(db, sent);
  if (request && answered) takeRequest(db, answered, request, deps);
  const row = rowOfSameRequest(db, sent);
  if (row?.status !== sent.status) return;
  // A version that could not be written has left its own error, which says more.
  if (request && bringsOwnerVersion(db, row, request)) return;
  if (refusal) noteError(db, row, errorText(refusal), deps.now());
  else if (!request) changeDraft(db, row.id, {status: 'cancelled', error: null}, deps.now());
}

/** Null when the server never had the request, which is as good as cancelled. */
async function cancel(
  api: Pick<TeamApi, 'cancelRequest'>,
  {space, request_id}: RequestDraft,
  seenOwnerRev: number,
): Promise<MemberRequest | null> {
  try {
    return await api.cancelRequest(space, request_id, seenOwnerRev);
  } catch (error) {
    if (errorStatus(error) === 404) return null;
    throw error;
  }
}

async function findRequest(
  api: CancelApi,
  {space, request_id}: RequestDraft,
): Promise<MemberRequest | null> {
  let found: MemberRequest | undefined;
  await readLatest(
    paging => api.myRequests({space, ...paging}),
    page => {
      found = page.find(({id}) => id === request_id);
      return found ? 'enough' : 'more';
    },
  ).catch(() => {
    // The refusal stays on the row, and the next pass looks again.
  });
  return found ?? null;
}

/** Takes a free-standing draft back from the owner, so that it can be changed or deleted. */
export async function returnToDraft(
  db: Database,
  api: Pick<TeamApi, 'cancelRequest'>,
  id: string,
  deps: ServiceDeps,
): Promise<void> {
  const sent = draftRow(db, id);
  if (!sent) throw new DomainError('Запись не найдена');
  assertFreeStanding(sent);
  if (isEditable(sent) && !isAttempted(sent)) return;
  if (isAccepted(sent)) throw new DomainError('Владелец уже принял запись');
  const request = await cancel(api, sent, 0);
  if (request && request.status !== 'cancelled') {
    throw new DomainError('Владелец уже рассмотрел запись');
  }

  const row = rowOfSameRequest(db, sent);
  const draft = row && readDraft(row);
  if (!draft) return;
  const body = {...draft.body, attempted: false, held: true as const};
  changeDraft(db, id, {status: 'draft', request_id: deps.newId(), body, error: null}, deps.now());
}
