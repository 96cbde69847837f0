/*
 * Builds the requests by which an owner reads what crews have sent and answers it. Lists go
 * through `requestsAt`, which leaves out rows that can't be read, and decisions go through
 * `decide`, which posts and parses a single request back. Paths are put together from ids checked
 * one by one, then given the flags that say which parts the phone understands. Nothing is
 * remembered between calls, so revisions and generations come from the caller.
 */
import type {AppliedRecord, RequestStatus} from '#/server/formats/team/requests';
import {OwnerRequest} from '#/server/formats/team/requests';
import type {Paging, TeamCalls} from './team-call';
import {checkedIds, cut, idPath, withQuery} from './team-call';

/** Without a status the list has its usual one; with null it has all. */
export type CrewFilter<Status> = Paging & {
  /**
   * Undefined and null differ: the first lets a list apply its default, the second removes the
   * condition from the query.
   */
  status?: Status | null;
  object?: string | null;
  member?: string | null;
};

export interface OwnerEdit {
  /** The owner's revision that the edit starts from. */
  owner_rev: number;
  date: string;
  note: string;
  items: {ref?: string; given?: true; name?: string; unit?: string; qty: number; price?: number}[];
  materials?: {name: string; unit: string; qty: number; ref?: string}[];
}

export interface ProposalAcceptance {
  owner_rev: number;
  object_work_id: string;
  /** Null leaves the crew's rate as it is. */
  brigade_price: number | null;
}

/** By which rates the crew is paid, where they have changed since it did its work. */
export type AcceptedRates = 'today' | 'before';

/** Today's are what a server takes without being asked. */
export const ratesAsked = (rates: AcceptedRates) => (rates === 'today' ? {} : {rates});

/** The server sends only those parts of a request that the phone says it understands. */
const TERMS_AND_HANDOVERS = {terms: true, handovers: true};
/**
 * The order of these flags is the order in the address, because `withQuery` follows the order of
 * the object's keys.
 */
const WHOLE = {...TERMS_AND_HANDOVERS, proposals: true};
const ALL_KINDS = {all_kinds: true, ...WHOLE};

/**
 * `lookup` sends the first 200 ids and drops the others, so a caller with 250 has to ask twice.
 */
const MOST_LOOKED_UP = 200;

const ofSpace = (space: string) => idPath`/razu/spaces/${space}/requests`;
/**
 * The request id is checked apart from the space, so an empty one throws instead of leaving a path
 * that ends in a slash.
 */
const ofRequest = (space: string, request: string) => ofSpace(space) + idPath`/${request}`;

/**
 * `verdict` is added as it stands, outside `idPath`, since it is a fixed word such as `accept` and
 * would fail the UUID check.
 */
function ofProposal(space: string, request: string, proposal: string, verdict: string): string {
  const path = ofRequest(space, request) + idPath`/proposals/${proposal}/` + verdict;
  return withQuery(path, TERMS_AND_HANDOVERS);
}

/** What crews send to the owner, and his decisions. */
export function requestCalls({call, rows}: TeamCalls) {
  const requestsAt = (path: string, body?: unknown) => rows('requests', OwnerRequest, path, body);
  // Without a body the POST carries no content at all, as in `unaccept`.
  const decide = (path: string, body?: unknown) => call(OwnerRequest, path, 'POST', body);

  return {
    requests: async (space: string, filter: CrewFilter<RequestStatus> = {}) => {
      // The default replaces undefined but not null: `{}` asks for `status=pending`, while
      // `{status: null}` reaches `withQuery` as null and is left out.
      const {status = 'pending', object, member, limit, offset} = filter;
      const pairs = {status, object, member, limit, offset, ...ALL_KINDS};
      return requestsAt(withQuery(ofSpace(space), pairs));
    },

    /** Accepted, and not yet in the owner's books. */
    toApply: async (space: string, object?: string | null) =>
      requestsAt(withQuery(`${ofSpace(space)}/to-apply`, {object, ...ALL_KINDS})),
    // Reads one page of up to 500 and doesn't go on by itself: the caller asks again with `offset`
    // 500, then 1000. Unlike `requests`, it doesn't send `all_kinds`.
    ownerFeed: async (space: string, offset = 0) =>
      requestsAt(withQuery(`${ofSpace(space)}/feed`, {limit: 500, offset, ...WHOLE})),
    lookup: async (space: string, ids: readonly string[]) =>
      requestsAt(withQuery(`${ofSpace(space)}/lookup`, WHOLE), {ids: ids.slice(0, MOST_LOOKED_UP)}),

    approve: async (space: string, request: string, rates: AcceptedRates = 'today') =>
      decide(withQuery(`${ofRequest(space, request)}/approve`, {...WHOLE, ...ratesAsked(rates)})),
    reject: async (space: string, request: string, reason: string) =>
      decide(`${ofRequest(space, request)}/reject`, {reason}),
    // A `gen` of 0 is left out of the body: `applied(…, 0)` sends `{records}` and `applied(…, 2)`
    // sends `{records, gen: 2}`.
    applied: async (space: string, request: string, records: readonly AppliedRecord[], gen = 0) =>
      decide(`${ofRequest(space, request)}/applied`, gen > 0 ? {records, gen} : {records}),
    ownerEdit: async (space: string, request: string, edit: OwnerEdit) =>
      decide(withQuery(`${ofRequest(space, request)}/edit`, WHOLE), edit),
    consent: async (space: string, request: string, consent: boolean) =>
      decide(`${ofRequest(space, request)}/consent`, {consent}),

    unaccept: async (space: string, request: string) =>
      decide(`${ofRequest(space, request)}/unaccept`),
    keepAccepted: async (space: string, request: string, note = '') =>
      decide(`${ofRequest(space, request)}/keep`, {note: cut(note)}),
    // Here `gen` travels in the query and is sent even when it is 0, because `withQuery` drops
    // null and undefined but keeps zero.
    unacceptConfirm: async (space: string, request: string, gen: number) =>
      decide(withQuery(`${ofRequest(space, request)}/unaccept/confirm`, {gen})),
    // An empty error is replaced by a general word, so the server is given some text in any case.
    unacceptFailed: async (space: string, request: string, error: string) =>
      decide(`${ofRequest(space, request)}/unaccept/failed`, {error: cut(error) || 'ошибка'}),

    // A null `brigade_price` stays in the JSON body as null, unlike a null in a query, which would
    // vanish. `checkedIds` refuses a malformed `object_work_id` before the request goes out.
    proposalAccept: async (
      space: string,
      request: string,
      proposal: string,
      {owner_rev, object_work_id, brigade_price}: ProposalAcceptance,
    ) =>
      decide(ofProposal(space, request, proposal, 'accept'), {
        owner_rev,
        ...checkedIds({object_work_id}),
        brigade_price,
      }),

    proposalReject: async (
      space: string,
      request: string,
      proposal: string,
      ownerRev: number,
      reason = '',
    ) =>
      decide(ofProposal(space, request, proposal, 'reject'), {
        owner_rev: ownerRev,
        reason: cut(reason),
      }),
  };
}
