import type {MaterialTerms} from '#/ledger/crews/terms';
import type {
  AppliedRecord,
  MemberCommand,
  ProposalLine,
  RequestStatus,
} from '#/server/formats/team/requests';
import type {Call, Family} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';
import {memberships} from './crew';
import type {Page} from './json-rows';
import {jsonRows} from './json-rows';

/** What a request is worth to the crew, and on which terms. */
export interface Pricing {
  /** One for each item; null for a work without a rate. */
  prices: (number | null)[];
  terms: MaterialTerms;
}

/** By which rates a work is accepted: today's, or those of its day. */
export type RatesOf = 'today' | 'before';

/** The crew's wish to undo the last acceptance, and what has come of it. */
export interface Undo {
  unaccept_reason: string | null;
  unaccept_requested_at: string | null;
  unaccept_answer: 'kept' | 'undone' | null;
  unaccept_note: string | null;
  unaccept_answered_at: string | null;
  /** "requested" while the owner's phone has yet to reverse its records. */
  unaccept_phase: 'requested' | 'failed' | null;
  /** For the owner alone: it speaks of his books. */
  unaccept_error: string | null;
  unaccepted_at: string | null;
}

export const NO_UNDO: Undo = {
  unaccept_reason: null,
  unaccept_requested_at: null,
  unaccept_answer: null,
  unaccept_note: null,
  unaccept_answered_at: null,
  unaccept_phase: null,
  unaccept_error: null,
  unaccepted_at: null,
};

/** A member's record as the server holds it. */
export interface CrewRequest extends Omit<MemberCommand, 'proposals'>, Undo {
  space_id: string;
  member_id: string;
  /** Its sender: he keeps his requests when he is revoked and invited again. */
  account_id: number;
  status: RequestStatus;
  proposals: ProposalLine[];
  created_at: string;
  decided_at: string | null;
  reject_reason: string | null;
  /** While it is null, prices and terms follow the present ones. */
  frozen: Pricing | null;
  /** The rates of the work's day, or of its first acceptance where it had none, by price line. Requests of an older server have none. */
  rates_before?: Record<string, number>;
  /** The owner repays this purchase whatever the terms say. */
  consent: boolean;
  owner_rev: number;
  owner_edited_at: string | null;
  after_owner_edit: boolean;
  /** How many approvals went before the last one. */
  apply_gen: number;
  applied_at: string | null;
  applied_record_ids: AppliedRecord[] | null;
  /** The submitted or accepted report that lists it. */
  report_id: string | null;
  in_accepted_report: boolean;
}

/** What a step changes in a request; null when its result is there already. */
export type Changes = Partial<CrewRequest> | null;

export const requests: Family = {
  tables: `
    CREATE TABLE crew_requests (
      arrival INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      member_id TEXT NOT NULL REFERENCES crews ON DELETE CASCADE,
      changed INTEGER NOT NULL UNIQUE,
      request TEXT NOT NULL,
      space_id TEXT AS (request ->> 'space_id'),
      account_id INTEGER AS (request ->> 'account_id'),
      record_id TEXT AS (request ->> 'record_id'),
      status TEXT AS (request ->> 'status')
    );
    CREATE INDEX crew_requests_by_crew ON crew_requests (member_id, status);
    CREATE INDEX crew_requests_by_space ON crew_requests (space_id, status);
    CREATE INDEX crew_requests_by_sender ON crew_requests (account_id, changed);
    CREATE INDEX crew_requests_by_record ON crew_requests (account_id, record_id);`,
  routes: [],
};

const rows = jsonRows<CrewRequest>('crew_requests', 'request');

export const {save: saveRequest, select: selectRequests, find: findRequest} = rows;

/**
 * Of the spaces where he is a member now, or of one of them: they speak of the present rates. A former member still
 * learns what was accepted, which he is owed.
 */
export function requestsOfMember(
  call: Call<'account'>,
  {space = '', ...page}: Page & {space?: string},
) {
  const spaces = memberships(call).map(crew => crew.space_id);
  const isTold = `(space_id IN (SELECT value FROM json_each(?))
    OR coalesce(request ->> 'frozen', request ->> 'unaccepted_at') IS NOT NULL)`;
  return rows.pageOfMember(call, page, `${isTold} AND ? IN ('', space_id)`, [
    JSON.stringify(spaces),
    space,
  ]);
}

export function changeRequest(store: Store, request: CrewRequest, changes: Changes): CrewRequest {
  return changes ? saveRequest(store, {...request, ...changes}) : request;
}

export function waitingCount(store: Store, member: string): number {
  const sql = `SELECT count(*) AS count FROM crew_requests WHERE member_id = ? AND status = 'pending'`;
  return store.get<{count: number}>(sql, member)!.count;
}

/** The owner's phone holds five thousand: no crew may fill it so that the others' don't fit. */
const MOST_WAITING = 1000;

/** Also counts what he sent before he was revoked and invited again. */
export function assertRoomInInbox(
  store: Store,
  {space_id, account_id}: Pick<CrewRequest, 'space_id' | 'account_id'>,
): void {
  const {count} = store.get<{count: number}>(
    `SELECT count(*) AS count FROM crew_requests
      WHERE space_id = ? AND status = 'pending' AND account_id = ?`,
    space_id,
    account_id,
  )!;
  if (count >= MOST_WAITING) {
    throw new Refusal(409, {
      code: 'too_many_waiting',
      message: `Заказчик ещё не рассмотрел ${MOST_WAITING} ваших записей - новые он пока не получит`,
    });
  }
}

export function isAccepted({status}: CrewRequest): boolean {
  return status === 'approved' || status === 'applied';
}

export function hasOpenProposal(proposals: ProposalLine[]): boolean {
  return proposals.some(({status}) => status === 'open');
}

/** The member's phone no longer watches an accepted report, so nothing in it may change. */
export function assertNotBilled({in_accepted_report}: CrewRequest): void {
  if (in_accepted_report) throw new Refusal(409, 'Запись в принятом отчёте - приёмку не отменить');
}

export function unknownRequest(): Refusal {
  return new Refusal(404, 'Запись не найдена');
}

const STANDING: Record<RequestStatus, string> = {
  pending: 'Запись ещё не принята',
  approved: 'Запись уже принята',
  applied: 'Запись уже принята',
  rejected: 'Запись уже отклонена',
  cancelled: 'Бригада отозвала или изменила эту запись',
};

/** Refuses a step by telling where the request stands. */
export function wrongStatus({status}: CrewRequest): Refusal {
  return new Refusal(409, STANDING[status]);
}
