/*
 * Gives a crew member the calls for working in spaces that owners share: joining by code, viewing
 * objects, uploading files, and sending requests, reports and returns. Actions are addressed under
 * one space, while the member's own lists have addresses without a space and, apart from reports,
 * take it as an optional filter. Commands and the ids in a report are checked before sending.
 * Returns use the same body builder as the owner's calls.
 */
import {z} from 'zod';
import type {FileRef} from '#/server/client/requests';
import {MemberReport} from '#/server/formats/team/crew-reports';
import {Joined, SharedObject, SharedObjectView, SharedSpaces} from '#/server/formats/team/crews';
import {MemberHandover, MemberHandoverList} from '#/server/formats/team/handovers';
import {MemberPayoutList} from '#/server/formats/team/payouts';
import {MemberCommand, MemberRequest} from '#/server/formats/team/requests';
import {AnyUuid} from '#/server/formats/team/values';
import type {NewReturn} from './handover-calls';
import {NOT_RECEIVED, returnBody} from './handover-calls';
import type {Paging, TeamCalls} from './team-call';
import {checkedIds, cut, Identified, idPath, largePage, withQuery} from './team-call';

export interface NewReport {
  id: string;
  object_id: string;
  period_from: string;
  period_to: string;
  requests: readonly string[];
  note?: string | null;
}

type SpaceFilter = Paging & {space?: string | null};

/**
 * A report has to cover from 1 to 500 requests. An empty list or one of 501 raises an error before
 * anything is sent.
 */
const Covered = z.object({requests: z.array(AnyUuid).min(1).max(500)});

/**
 * The start of the addresses within a space. Ids that follow need their own `idPath` piece, since
 * plain joining wouldn't pass them through it.
 */
const shared = (space: string) => idPath`/razu/shared/spaces/${space}`;

/** A crew member's side: the owners' objects, what he sends them and what he gets. */
export function memberCalls({call, rows, putFile}: TeamCalls) {
  return {
    join: (code: string) => call(Joined, '/razu/shared/join', 'POST', {code}),
    sharedSpaces: () => call(SharedSpaces, '/razu/shared/spaces'),
    sharedObjects: async (space: string) =>
      rows('objects', SharedObject, `${shared(space)}/objects`),
    sharedView: async (space: string, object: string) =>
      call(SharedObjectView, shared(space) + idPath`/objects/${object}`),

    // The caller supplies the file's id as part of the address, apart from the source that holds
    // its bytes.
    uploadFile: async (space: string, object: string, file: string, source: FileRef) =>
      putFile(Identified, shared(space) + idPath`/objects/${object}/files/${file}`, source),
    // What goes out is the result of the parse, not the caller's object, and a command that
    // doesn't fit its schema raises an error first.
    createRequest: async (space: string, command: MemberCommand) =>
      call(MemberRequest, `${shared(space)}/requests`, 'POST', MemberCommand.parse(command)),
    // Left out, the revision is sent as 0, so a caller that has seen a later one must pass it.
    cancelRequest: async (space: string, request: string, seenOwnerRev = 0) =>
      call(MemberRequest, shared(space) + idPath`/requests/${request}/cancel`, 'POST', {
        seen_owner_rev: seenOwnerRev,
      }),
    askUnaccept: async (space: string, request: string, reason: string) =>
      call(MemberRequest, shared(space) + idPath`/requests/${request}/unaccept`, 'POST', {
        reason: cut(reason),
      }),
    myRequests: (filter: SpaceFilter = {}) =>
      rows('requests', MemberRequest, withQuery('/razu/shared/requests', filter)),

    // Ids and the request list are checked while the body is built, so a bad one stops the report
    // on the phone. The period's dates go as given. An empty or null note becomes undefined, which
    // JSON leaves out.
    submitReport: async (space: string, report: NewReport) => {
      const {id, object_id, period_from, period_to, requests, note} = report;
      return call(MemberReport, `${shared(space)}/reports`, 'POST', {
        ...checkedIds({id, object_id}),
        period_from,
        period_to,
        ...Covered.parse({requests}),
        note: note || undefined,
      });
    },

    withdrawReport: async (space: string, report: string) =>
      call(MemberReport, shared(space) + idPath`/reports/${report}/withdraw`, 'POST'),
    myReports: (filter: Paging = {}) =>
      rows('reports', MemberReport, withQuery('/razu/shared/reports', filter)),
    // Payouts and handovers pass their filter through `largePage`, while requests and reports send
    // theirs as it is.
    myPayouts: (filter: SpaceFilter = {}) =>
      call(MemberPayoutList, withQuery('/razu/shared/payouts', largePage(filter))),

    myHandovers: (filter: SpaceFilter = {}) =>
      call(MemberHandoverList, withQuery('/razu/shared/handovers', largePage(filter))),
    receiveHandover: async (space: string, handover: string) =>
      call(MemberHandover, shared(space) + idPath`/handovers/${handover}/receive`, 'POST'),
    // The note is trimmed before `cut`, so blanks at its ends aren't part of what `cut` gets. If
    // nothing remains, the stock text is sent, so a dispute doesn't arrive without words.
    disputeHandover: async (space: string, handover: string, note: string) =>
      call(MemberHandover, shared(space) + idPath`/handovers/${handover}/dispute`, 'POST', {
        note: cut(note.trim()) || NOT_RECEIVED,
      }),
    // Posts to the space's handovers, as a return is a handover in the other direction; its id
    // comes from the caller.
    createReturn: async (space: string, returned: NewReturn) =>
      call(MemberHandover, `${shared(space)}/handovers`, 'POST', returnBody(returned)),
  };
}
