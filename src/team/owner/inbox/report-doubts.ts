import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamInbox} from '#/db/schema/team';
import {hasOpenUndo} from '#/ledger/crews/chips';
import {isAccepted} from '#/ledger/crews/revisions';
import type {MemberReportLine} from '#/server/formats/team/crew-reports';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {unratedWorks} from '#/team/owner/apply/request-terms';
import type {AcceptanceDoubt} from './acceptance-doubts';
import {acceptanceDoubts} from './acceptance-doubts';
import {correctedSince} from './corrected-since';
import {givenBefore} from './given-before';
import {isUnpaid} from './inbox-row';
import type {Decisions} from './noted-decisions';
import {viewsWhere} from './stored-requests';

/**
 * Why a record of a waiting report may be billed wrongly: the crew wants it back, its acceptance was undone and nothing
 * else, it has no rate, the owner has not said that he repays it, it may be what he has handed over, or his books differ;
 * or what is asked before any record is accepted.
 */
export type Doubt = AcceptanceDoubt | OfReport;

interface OfReport {
  kind: 'asked' | 'undone' | 'unrated' | 'unpaid' | 'given' | 'corrected';
  text: string;
  /** The crew's own words. */
  reason?: string | null;
}

/** By request. */
export type Doubts = ReadonlyMap<string, readonly Doubt[]>;

/** What lies there for the records is to be written off with them. */
export function withLying(decisions: Decisions, doubts: Doubts): Decisions {
  const all = new Map(decisions);
  for (const [id, found] of doubts) {
    const lying = found.find(doubt => doubt.kind === 'lying')?.material;
    if (lying) all.set(id, {...decisions.get(id), lying});
  }
  return all;
}

export function reportDoubts(db: Database, lines: readonly MemberReportLine[]): Doubts {
  const doubts = new Map<string, readonly Doubt[]>();
  for (const [id, text] of correctedSince(db, lines)) doubts.set(id, [{kind: 'corrected', text}]);
  // An acceptance books also what the crew doesn't bill.
  const listed = lines.filter(line => line.counted || line.status === 'pending');
  const ids = listed.map(line => line.request_id);
  const requests = viewsWhere(db, isOneOf(teamInbox.request_id, ids));
  const waiting = requests.filter(({status}) => status === 'pending');
  const doubtsOf = acceptanceDoubts(db, waiting);
  for (const request of requests) {
    const asked = waiting.includes(request) ? doubtsOf(request) : [];
    const known = doubts.get(request.id) ?? [];
    const text = acceptedUnrated(request);
    const unrated = text ? [{kind: 'unrated', text} as const] : [];
    const unpaid = isUnpaid(request) ? [{kind: 'unpaid', text: 'Не компенсируется'} as const] : [];
    const before = givenBefore(db, request);
    const given = before ? [{kind: 'given', text: before} as const] : [];
    const all = [undoDoubt(request) ?? [], unrated, unpaid, given, known, asked].flat();
    if (all.length > 0) doubts.set(request.id, all);
  }
  return doubts;
}

/** A crew's edit makes a new request, so that an undone one is as wrong as before until the owner edits it. */
function undoDoubt(request: OwnerRequest): Doubt | null {
  const {status, unaccepted_at, owner_edited_at, unaccept_reason: reason} = request;
  const said = reason ? `: «${reason}»` : '';
  if (status === 'pending') {
    const isMended = Date.parse(owner_edited_at ?? '') >= Date.parse(unaccepted_at ?? '');
    return unaccepted_at && !isMended
      ? {kind: 'undone', text: `Приёмка отменена${said}`, reason}
      : null;
  }
  const isAsked = request.unaccept_requested_at && hasOpenUndo(request);
  return isAsked ? {kind: 'asked', text: `Бригада просит отменить приёмку${said}`, reason} : null;
}

/** The report can't be accepted while work that waits has no rate, but what was accepted without one stays at nothing. */
export function acceptedUnrated(request: OwnerRequest): string | null {
  const works = isAccepted(request) && unratedWorks(request);
  return works ? `Принято без ставки, бригаде 0 ₽: ${works}` : null;
}
