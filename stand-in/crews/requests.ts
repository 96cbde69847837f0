import type {MaterialTerms} from '#/ledger/crews/terms';
import type {
  AppliedRecord,
  MemberCommand,
  ProposalLine,
  RequestStatus,
} from '#/server/formats/team/requests';
import type {Family} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';

/** What a request is worth to the crew, and on which terms. */
export interface Pricing {
  /** One for each item; null for a work without a rate. */
  prices: (number | null)[];
  terms: MaterialTerms;
}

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
  // `changed` counts all changes: the clock gives two of them the same time.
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

/** Stores a new request or the next state of one, as the last changed. */
export function saveRequest(store: Store, request: CrewRequest): CrewRequest {
  store.run(
    `INSERT INTO crew_requests (id, member_id, changed, request)
      VALUES (?, ?, (SELECT coalesce(max(changed), 0) + 1 FROM crew_requests), ?)
      ON CONFLICT (id) DO UPDATE SET changed = excluded.changed, request = excluded.request`,
    request.id,
    request.member_id,
    JSON.stringify(request),
  );
  return request;
}

export function changeRequest(store: Store, request: CrewRequest, changes: Changes): CrewRequest {
  return changes ? saveRequest(store, {...request, ...changes}) : request;
}

/** `clauses` is all that follows WHERE. */
export function selectRequests(
  store: Store,
  clauses: string,
  ...values: (string | number)[]
): CrewRequest[] {
  return store
    .all<{request: string}>(`SELECT request FROM crew_requests WHERE ${clauses}`, ...values)
    .map(row => JSON.parse(row.request) as CrewRequest);
}

export function findRequest(store: Store, id: string): CrewRequest | undefined {
  return selectRequests(store, 'id = ?', id)[0];
}

export function waitingCount(store: Store, member: string): number {
  const sql = `SELECT count(*) AS count FROM crew_requests WHERE member_id = ? AND status = 'pending'`;
  return store.get<{count: number}>(sql, member)!.count;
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
