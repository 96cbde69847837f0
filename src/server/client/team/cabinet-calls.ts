/*
 * Carries traffic between the phone and the web cabinet, and manages the computers that may open
 * it. In a space, commands are fetched as a list, and the outcome of one is then reported as
 * applied, with its records, or as failed, with an error text; both reports go to addresses built
 * on the command's own. The portal calls inspect and approve a code, or answer a computer's
 * request by its id.
 */
import {z} from 'zod';
import {
  ApprovedPortal,
  CABINET_LEVEL,
  CabinetCommand,
  CommandStatus,
  InspectedPortal,
  PortalChoice,
  PortalComputer,
  PortalRequest,
} from '#/server/formats/team/cabinet';
import type {AppliedRecord} from '#/server/formats/team/requests';
import type {OutputDraftSummary} from '#/server/formats/team/spaces';
import {SavedDrafts} from '#/server/formats/team/spaces';
import {Ok} from '#/server/formats/team/values';
import type {TeamCalls} from './team-call';
import {cut, idPath, withQuery} from './team-call';

/**
 * Callers add only fixed endings to this, so both ids go through the `idPath` template.
 */
const ofCommand = (space: string, id: string) => idPath`/razu/spaces/${space}/commands/${id}`;

/** What the phone tells the web cabinet, and the commands that it leaves for the phone. */
export function cabinetCalls({call, list}: TeamCalls) {
  return {
    putOutputDrafts: async (space: string, drafts: readonly OutputDraftSummary[]) =>
      call(SavedDrafts, idPath`/razu/spaces/${space}/output-drafts`, 'PUT', {drafts}),

    commandsToApply: async (space: string) => {
      const path = idPath`/razu/spaces/${space}/commands/to-apply`;
      return list('commands', CabinetCommand, withQuery(path, {cash: true, level: CABINET_LEVEL}));
    },

    commandStatus: async (space: string, command: string) =>
      call(CommandStatus, ofCommand(space, command)),
    // Any value passes `z.unknown()`, so the content of the reply can't make a delivered report
    // look failed.
    commandApplied: async (space: string, command: string, records: readonly AppliedRecord[]) =>
      call(z.unknown(), `${ofCommand(space, command)}/applied`, 'POST', {records}),
    commandFailed: async (space: string, command: string, error: string) =>
      call(z.unknown(), `${ofCommand(space, command)}/failed`, 'POST', {error: cut(error)}),
  };
}

/** The computers that may open the web cabinet. */
export function portalCalls({call, rows}: TeamCalls) {
  return {
    inspectPortal: (code: string) => call(InspectedPortal, '/razu/portal/inspect', 'POST', {code}),
    approvePortal: (code: string) => call(ApprovedPortal, '/razu/portal/approve', 'POST', {code}),
    revokePortal: () => call(Ok, '/razu/portal/revoke', 'POST'),

    portalRequests: () => rows('requests', PortalRequest, '/razu/portal/requests'),

    // The number is checked before the request, and one that `PortalChoice` refuses never leaves
    // the phone. As the method is async, the caller gets a rejected promise, not a synchronous
    // throw.
    approvePortalRequest: async (request: string, number: number) => {
      const body = z.object({number: PortalChoice}).parse({number});
      return call(Ok, idPath`/razu/portal/requests/${request}/approve`, 'POST', body);
    },

    denyPortalRequest: async (request: string) =>
      call(Ok, idPath`/razu/portal/requests/${request}/deny`, 'POST'),

    portalComputers: () => rows('computers', PortalComputer, '/razu/portal/computers'),
    // Async, like the other calls with an id in the address, so that an error raised while
    // building the address also arrives as a rejection.
    revokePortalComputer: async (computer: string) =>
      call(Ok, idPath`/razu/portal/computers/${computer}/revoke`, 'POST'),
  };
}
