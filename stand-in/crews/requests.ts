import type {MaterialTerms} from '#/ledger/crews/terms';
import type {MemberCommand, ProposalLine, RequestStatus} from '#/server/formats/team/requests';
import type {Family} from '../frame/family';
import type {Store} from '../frame/store';

/** What a request is worth to the crew, and on which terms. */
export interface Pricing {
  /** One for each item; null for a work without a rate. */
  prices: (number | null)[];
  terms: MaterialTerms;
}

/** A member's record as the server holds it. */
export interface CrewRequest extends Omit<MemberCommand, 'proposals'> {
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
}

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
