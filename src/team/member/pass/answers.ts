import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import type {RequestDraft} from '#/ledger/crews/revisions';
import {isAccepted} from '#/ledger/crews/revisions';
import type {MemberRequest} from '#/server/formats/team/requests';
import {errorText} from '#/sync/pass/failures';
import type {DraftBody, DraftServerMirror} from '#/team/member/drafts/draft-format';
import {isRecordBound, readDraft} from '#/team/member/drafts/draft-format';
import {changeDraft, draftRow, noteError} from '#/team/member/drafts/draft-rows';
import {brigadeObjectId} from '#/team/member/mirror/materialize';
import {applyFrozenPrices, applyPresentPrices} from '#/team/member/mirror/prices';
import {
  applyOwnerVersion,
  isRecordLive,
  laterRevisions,
  ownersMaterialPending,
  ownerVersionPending,
} from '#/team/member/versions/owner-versions';
import {retireDecided} from '#/team/member/versions/rewrites';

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
  if (bringsOwnerVersion(db, row, request)) {
    takeVersion(db, row, request, deps);
    return 1;
  }
  try {
    return takeStanding(db, row, request, deps);
  } catch (error) {
    noteError(db, row, errorText(error), deps.now());
    return 0;
  }
}

/** The owner's version replaces what the member has not sent, but no revision that came after. */
export function bringsOwnerVersion(
  db: Database,
  row: RequestDraft,
  request: MemberRequest,
): boolean {
  const draft = isRecordBound(row) && request.owner_rev ? readDraft(row) : null;
  if (!draft) return false;
  const later = laterRevisions(db, row);
  if (!ownerVersionPending(draft.body.srv?.owner_rev ?? null, request)) {
    const isLast = row.status !== 'cancelling' && later.length === 0;
    return isLast && ownersMaterialPending(draft.body, request);
  }
  return row.status === 'cancelling' || later.every(({status}) => status === 'draft');
}

/** Writes the request as the server holds it into the member's record. */
export function takeVersion(
  db: Database,
  row: RequestDraft,
  request: MemberRequest,
  deps: ServiceDeps,
): void {
  try {
    immediately(db, tx => {
      applyOwnerVersion(tx, row, request, deps);
      const moved = draftRow(tx, row.id)!;
      takeStanding(tx, moved, request, deps);
      // The rewrite has priced the output at today's rates.
      followPrices(tx, moved, request, deps.now());
    });
  } catch (error) {
    // The row keeps its status and the revision that it has seen, so the next pass tries again.
    noteError(db, row, errorText(error), deps.now());
  }
}

function takeStanding(
  db: Database,
  row: RequestDraft,
  request: MemberRequest,
  deps: ServiceDeps,
): number {
  const {status, reject_reason} = request;
  if (row.status === 'cancelling' && status === 'pending') return 0;
  const body = isRecordBound(row) ? bodyWithNewMirror(row, request) : null;
  const isNewStatus = row.status !== status || row.reject_reason !== reject_reason;
  if (!body && !isNewStatus) return 0;

  const now = deps.now();
  immediately(db, tx => {
    const change = {...(body && {body}), ...(isNewStatus && {status, reject_reason, error: null})};
    changeDraft(tx, row.id, change, now);
    const {proposals = []} = request;
    if (proposals.length > 0) {
      retireDecided(tx, brigadeObjectId(row.space, row.object_id), proposals, now);
    }
    followPrices(tx, row, request, now);
    if (isAccepted(row) && !isAccepted(request)) resumeLateChange(tx, row, request, now);
  });
  return Number(body !== null) + Number(isNewStatus);
}

/**
 * The acceptance had stopped what the member did to the record meanwhile: undone, it lets that go on.
 * By the time he hears of it the owner may have refused the record, too.
 */
function resumeLateChange(
  tx: Database,
  row: RequestDraft,
  {status}: MemberRequest,
  now: string,
): void {
  const late = laterRevisions(tx, row).filter(revision => revision.status === 'draft');
  if (late.length === 0 && isRecordLive(tx, row)) return;
  if (status === 'pending') changeDraft(tx, row.id, {status: 'cancelling'}, now);
  for (const {id} of late) changeDraft(tx, id, {error: null}, now);
}

/** An acceptance freezes an output's prices, and its undo lets them follow the rates again. */
function followPrices(tx: Database, row: RequestDraft, request: MemberRequest, now: string): void {
  if (row.record_entity !== 'outputs' || !row.local_id) return;
  if (isAccepted(request)) {
    applyFrozenPrices(tx, row.local_id, pricedLines(request), now);
  } else if (isAccepted(row)) {
    applyPresentPrices(tx, row.local_id, now);
  }
}

/** A work without a rate in its request counts 0, whatever rate it has got since. */
const pricedLines = ({lines}: MemberRequest) =>
  lines.map(line => (line.price === null ? {...line, price: 0} : line));

/** Null when the stored mirror says the same. */
function bodyWithNewMirror(row: RequestDraft, request: MemberRequest): DraftBody | null {
  const body = readDraft(row)?.body;
  if (!body) return null;
  const stored = body.srv;
  // The first two say what the member's record follows, not what the server holds.
  const own = {
    owner_rev: stored?.owner_rev ?? 0,
    replaced_at: stored?.replaced_at ?? null,
    ...(stored?.accepted_lines && {accepted_lines: stored.accepted_lines}),
  };
  const srv = {...srvOf(request), ...own};
  return stored && isSameMirror({...stored, ...own}, srv) ? null : {...body, srv};
}

function isSameMirror(a: DraftServerMirror, b: DraftServerMirror): boolean {
  const said = (mirror: DraftServerMirror, key: keyof DraftServerMirror) =>
    JSON.stringify(mirror[key]);
  const keys = Object.keys({...a, ...b}) as (keyof DraftServerMirror)[];
  return keys.every(key => said(a, key) === said(b, key));
}

export function srvOf(request: MemberRequest): DraftServerMirror {
  const {fix_pending, fix_failed, fixed_at, decided_at, material_terms, consent = false} = request;
  const refused = (request.proposals ?? [])
    .filter(({status}) => status === 'rejected')
    .map(({name, unit, qty, price = null, reason = null}) => ({name, unit, qty, price, reason}));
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
    ...(decided_at && {decided_at}),
    ...(material_terms && {material_terms, consent}),
    ...(refused.length > 0 && {refused}),
  };
}
