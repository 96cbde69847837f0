/*
 * Covers the owner's side of moving material to crews and back. The owner lists handovers, creates
 * or cancels them, and accepts or rejects what a crew returns; the changes share one helper that
 * posts and expects the handover in reply. The body for a return is built here too and is shared
 * with the crew member's calls, so both sides send the same form.
 */
import {GivenList, OwnerHandover, OwnerHandoverList} from '#/server/formats/team/handovers';
import type {CrewFilter} from './request-calls';
import type {TeamCalls} from './team-call';
import {cut, idPath, largePage, withQuery} from './team-call';

export interface NewHandover {
  id: string;
  member_id: string;
  object_id: string;
  /** Null for the warehouse. */
  source_object_id: string | null;
  note: string;
  lines: {material_id: string; name: string; unit: string; qty: number; part: 'own' | 'customer'}[];
}

/** Material on its way back to the owner, whoever of the two sends it. */
export interface NewReturn {
  id: string;
  object_id: string;
  note: string;
  lines: {material_id: string; qty: number}[];
}

/**
 * Goes out as the text when a rejection or a member's dispute is left without one.
 */
export const NOT_RECEIVED = 'Не получил';

/**
 * Naming the fields keeps extra properties of the caller's object out of the request. The lines
 * are passed on whole, so extras inside them would go along.
 */
export function returnBody({id, object_id, note, lines}: NewReturn): NewReturn {
  return {id, object_id, note: cut(note), lines};
}

const ofSpace = (space: string) => idPath`/razu/spaces/${space}/handovers`;

/** Material that the owner hands to crews and gets back. */
export function handoverCalls({call}: TeamCalls) {
  const send = (path: string, body?: unknown) => call(OwnerHandover, path, 'POST', body);

  return {
    handovers: async (space: string, filter: CrewFilter<string> = {}) =>
      call(OwnerHandoverList, withQuery(ofSpace(space), largePage(filter))),

    createHandover: async (space: string, handover: NewHandover) => {
      const {id, member_id, object_id, source_object_id, note, lines} = handover;
      const body = {id, member_id, object_id, source_object_id, note: cut(note), lines};
      return send(ofSpace(space), body);
    },

    cancelHandover: async (space: string, handover: string, reason = '') =>
      send(ofSpace(space) + idPath`/${handover}/cancel`, {reason: cut(reason)}),
    acceptReturn: async (space: string, handover: string) =>
      send(ofSpace(space) + idPath`/${handover}/accept`),
    // The fallback is applied after `cut`, so it also covers a reason of which `cut` leaves
    // nothing. Cancelling has no such fallback and may send an empty reason.
    rejectReturn: async (space: string, handover: string, reason: string) =>
      send(ofSpace(space) + idPath`/${handover}/reject`, {reason: cut(reason) || NOT_RECEIVED}),
    takeBack: async (space: string, member: string, taken: NewReturn) =>
      send(idPath`/razu/spaces/${space}/members/${member}/take-back`, returnBody(taken)),

    given: async (space: string, member: string, object?: string | null) =>
      call(GivenList, withQuery(idPath`/razu/spaces/${space}/members/${member}/given`, {object})),
  };
}
