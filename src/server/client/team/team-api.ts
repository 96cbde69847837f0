import {cabinetCalls, portalCalls} from './cabinet-calls';
import {crewCalls, rateCalls} from './crew-calls';
import {handoverCalls} from './handover-calls';
import {memberCalls} from './member-calls';
import {requestCalls} from './request-calls';
import {settlementCalls} from './settlement-calls';
import type {TeamPipeline} from './team-call';
import {teamCalls} from './team-call';

/** All that owners, crew members and the web cabinet say to each other. It keeps nothing between calls. */
export function createTeamApi(pipeline: TeamPipeline) {
  const calls = teamCalls(pipeline);
  return {
    ...crewCalls(calls),
    ...rateCalls(calls),
    ...requestCalls(calls),
    ...settlementCalls(calls),
    ...handoverCalls(calls),
    ...cabinetCalls(calls),
    ...portalCalls(calls),
    ...memberCalls(calls),
  };
}

export type TeamApi = ReturnType<typeof createTeamApi>;
