import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import type {RequestDraft} from '#/ledger/crews/revisions';
import {isAccepted} from '#/ledger/crews/revisions';
import type {MemberRequest} from '#/server/formats/team/requests';
import type {DraftBody, DraftServerMirror} from '#/team/member/drafts/draft-format';
import {isRecordBound, readDraft} from '#/team/member/drafts/draft-format';
import {changeDraft} from '#/team/member/drafts/draft-rows';
import {applyFrozenPrices} from '#/team/member/mirror/prices';

/**
 * The one way a request gets from the server into its row, whether it answers a post or a cancel or
 * stands in a list. `row` was read after the answer came. Gives the number of changes.
 */
export function takeRequest(
  db: Database,
  row: RequestDraft,
  request: MemberRequest,
  deps: ServiceDeps,
): number {
  const {status, reject_reason, lines} = request;
  if (row.status === 'cancelling' && status === 'pending') return 0;
  const body = isRecordBound(row) ? bodyWithNewMirror(row, request) : null;
  const isNewStatus = row.status !== status || row.reject_reason !== reject_reason;
  if (!body && !isNewStatus) return 0;

  const now = deps.now();
  immediately(db, tx => {
    const change = {...(body && {body}), ...(isNewStatus && {status, reject_reason, error: null})};
    changeDraft(tx, row.id, change, now);
    if (isAccepted(request) && row.record_entity === 'outputs' && row.local_id) {
      applyFrozenPrices(tx, row.local_id, lines, now);
    }
  });
  return Number(body !== null) + Number(isNewStatus);
}

/** Null when the stored mirror says the same. */
function bodyWithNewMirror(row: RequestDraft, request: MemberRequest): DraftBody | null {
  const body = readDraft(row)?.body;
  if (!body) return null;
  const stored = body.srv;
  // These two say what the member's record follows, not what the server holds.
  const own = {owner_rev: stored?.owner_rev ?? 0, replaced_at: stored?.replaced_at ?? null};
  const srv = {...srvOf(request), ...own};
  return stored && isSameMirror({...stored, ...own}, srv) ? null : {...body, srv};
}

function isSameMirror(a: DraftServerMirror, b: DraftServerMirror): boolean {
  return (Object.keys({...a, ...b}) as (keyof DraftServerMirror)[]).every(key => a[key] === b[key]);
}

export function srvOf(request: MemberRequest): DraftServerMirror {
  const {fix_pending, fix_failed, fixed_at, material_terms, consent = false} = request;
  return {
    owner_rev: request.owner_rev ?? 0,
    owner_edited_at: request.owner_edited_at ?? null,
    after_owner_edit: request.after_owner_edit ?? false,
    unaccepted_at: request.unaccepted_at ?? null,
    unaccept_reason: request.unaccept_reason ?? null,
    unaccept_requested_at: request.unaccept_requested_at ?? null,
    unaccept_answer: request.unaccept_answer ?? null,
    unaccept_note: request.unaccept_note ?? null,
    unaccept_phase: request.unaccept_phase ?? null,
    ...(fix_pending && {fix_pending}),
    ...(fix_failed && {fix_failed}),
    ...(fixed_at && {fixed_at}),
    ...(material_terms && {material_terms, consent}),
  };
}
