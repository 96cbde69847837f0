/*
 * Serves the owner's side of crew requests: several lists of them, and the steps that decide,
 * edit, apply or undo one. The lists go through listed, which confines them to the caller's own
 * space. The steps go through step, which finds the request, has a function work out the changes,
 * stores them and answers with the owner's copy.
 */
import {z} from 'zod';
import {AppliedRecord, RequestStatus} from '#/server/formats/team/requests';
import {AnyUuid, Count} from '#/server/formats/team/values';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {readQuery} from '../frame/incoming';
import {ownSpace} from '../team/spaces';
import {approve, edit, markApplied, reject, setConsent} from './decisions';
import {acceptProposal, rejectProposal} from './proposals';
import {
  Edit,
  Paging,
  ProposalAcceptance,
  ProposalRejection,
  Rates,
  Rejection,
  Remark,
} from './request-inputs';
import {ownerCopy} from './request-views';
import type {Changes, CrewRequest} from './requests';
import {changeRequest, findRequest, selectRequests, unknownRequest} from './requests';
import {confirmUndo, failUndo, keepAccepted, startUndo} from './undo';

const ObjectQuery = z.object({object: AnyUuid.optional()});

const ListQuery = Paging.extend({
  ...ObjectQuery.shape,
  status: RequestStatus.optional(),
});

/**
 * The query brings text, so it is turned into a number; without gen the first generation, 0, is
 * meant.
 */
const GenQuery = z.object({gen: z.coerce.number().int().min(0).default(0)});

const OBJECT = `request ->> 'object_id'`;
const PHASE = `request ->> 'unaccept_phase'`;

/**
 * Open means waiting for a decision or to be applied, an undo with a phase set, or a question from
 * the member without an answer. It is a chain of ORs, so it needs brackets wherever it is put into
 * a larger expression.
 */
const IS_OPEN = `status IN ('pending', 'approved') OR ${PHASE} IS NOT NULL
  OR (request ->> 'unaccept_requested_at' IS NOT NULL AND request ->> 'unaccept_answer' IS NULL)`;

export const ownerRequests: Family = {
  routes: [
    route('GET /razu/spaces/:space/requests', {
      access: 'account',
      read: incoming => readQuery(incoming, ListQuery),
      answer: (call, {status, object, limit, offset}) =>
        listed(
          call,
          {'status = ?': status, [`${OBJECT} = ?`]: object},
          `arrival DESC LIMIT ${limit} OFFSET ${offset}`,
        ),
    }),
    // What is open comes first: a phone reads the first pages only.
    route('GET /razu/spaces/:space/requests/feed', {
      access: 'account',
      read: incoming => readQuery(incoming, Paging),
      // The bracketed condition is 1 or 0 in SQLite, and DESC puts the open ones, 1, in front.
      answer: (call, {limit, offset}) =>
        listed(call, {}, `(${IS_OPEN}) DESC, changed DESC LIMIT ${limit} OFFSET ${offset}`),
    }),
    // Purchases come first: a crew writes off what it has bought.
    route('GET /razu/spaces/:space/requests/to-apply', {
      access: 'account',
      read: incoming => readQuery(incoming, ObjectQuery),
      // IS NOT also keeps requests whose phase is null; with != the comparison would be null and
      // they would drop out.
      answer: (call, {object}) =>
        listed(
          call,
          {'status = ?': 'approved', [`${PHASE} IS NOT ?`]: 'requested', [`${OBJECT} = ?`]: object},
          `request ->> 'kind' = 'purchase' DESC, arrival`,
        ),
    }),
    route('POST /razu/spaces/:space/requests/lookup', {
      access: 'account',
      json: z.object({ids: z.array(z.string()).max(200)}),
      // The ids travel as one JSON text, so a single placeholder serves a list of any permitted
      // length. Ids from other spaces are simply not found.
      answer: (call, {ids}) =>
        listed(call, {'id IN (SELECT value FROM json_each(?))': JSON.stringify(ids)}, 'arrival'),
    }),

    route('POST /razu/spaces/:space/requests/:request/approve', {
      access: 'account',
      read: incoming => readQuery(incoming, Rates),
      // The query is an object while approve takes the rates themselves, so they are unpacked
      // before the step is called.
      answer: (call, {rates}) => step(approve)(call, rates),
    }),
    route('POST /razu/spaces/:space/requests/:request/applied', {
      access: 'account',
      json: z.object({records: z.array(AppliedRecord), gen: Count.default(0)}),
      answer: step(markApplied),
    }),
    route('POST /razu/spaces/:space/requests/:request/reject', {
      access: 'account',
      json: Rejection,
      answer: step((call, request, {reason}) => reject(call, request, reason)),
    }),
    route('POST /razu/spaces/:space/requests/:request/edit', {
      access: 'account',
      json: Edit,
      answer: step(edit),
    }),
    route('POST /razu/spaces/:space/requests/:request/consent', {
      access: 'account',
      json: z.object({consent: z.boolean()}),
      answer: step((_call, request, {consent}) => setConsent(request, consent)),
    }),
    route('POST /razu/spaces/:space/requests/:request/proposals/:proposal/accept', {
      access: 'account',
      json: ProposalAcceptance,
      answer: step(acceptProposal),
    }),
    route('POST /razu/spaces/:space/requests/:request/proposals/:proposal/reject', {
      access: 'account',
      json: ProposalRejection,
      answer: step(rejectProposal),
    }),

    route('POST /razu/spaces/:space/requests/:request/keep', {
      access: 'account',
      json: z.object({note: Remark}),
      answer: step((call, request, {note}) => keepAccepted(call, request, note)),
    }),
    route('POST /razu/spaces/:space/requests/:request/unaccept', {
      access: 'account',
      answer: step((_call, request) => startUndo(request)),
    }),
    route('POST /razu/spaces/:space/requests/:request/unaccept/confirm', {
      access: 'account',
      read: incoming => readQuery(incoming, GenQuery),
      answer: (call, {gen}) => step(confirmUndo)(call, gen),
    }),
    route('POST /razu/spaces/:space/requests/:request/unaccept/failed', {
      access: 'account',
      json: z.object({error: Remark}),
      answer: step((_call, request, {error}) => failUndo(request, error)),
    }),
  ],
};

/** `conditions` gives each its one value; a condition without a value is left out. */
function listed(
  call: Call<'account'>,
  conditions: Record<string, string | undefined>,
  order: string,
) {
  const {store, params} = call;
  // The space goes first and always has a value, so the condition is never empty. With only an
  // object given, two conditions and two values remain, in the same order.
  const all = Object.entries({'space_id = ?': ownSpace(call, params.space).id, ...conditions});
  const given = all.filter(([, value]) => value !== undefined);
  // The conditions' text comes from the routes above; the values they compare with are bound
  // separately.
  const clauses = `${given.map(([condition]) => condition).join(' AND ')} ORDER BY ${order}`;
  const found = selectRequests(store, clauses, ...given.map(([, value]) => value));
  return {requests: found.map(request => ownerCopy(store, request))};
}

/** Takes a step on the request that the path names, and answers with it as it then stands. */
function step<Input>(
  changes: (call: Call<'account'>, request: CrewRequest, input: Input) => Changes,
) {
  return (call: Call<'account'>, input: Input) => {
    const {store, params} = call;
    const space = ownSpace(call, params.space).id;
    const request = findRequest(store, params.request ?? '');
    // A missing request and one from another space get the same refusal, before the step's
    // function has run.
    if (request?.space_id !== space) throw unknownRequest();
    // The function only returns the changes, and changeRequest stores them; if it throws,
    // changeRequest isn't reached.
    return ownerCopy(store, changeRequest(store, request, changes(call, request, input)));
  };
}
