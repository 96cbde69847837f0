import {syncMember} from '#/team/member/pass/sync-member';
import {freshSendState, syncOutputDrafts} from '#/team/owner/output-draft-summaries';
import type {TailStep} from './owner-tail';
import type {TeamSteps} from './team-passes';
import {nowMs} from './team-phone';

/** In this order. Made once for a process, since a step may remember what it has sent. */
export function teamSteps(): TeamSteps {
  return {
    tail: [outputDraftsStep()],
    member: [(db, client, context) => syncMember(db, client.team, context)],
  };
}

function outputDraftsStep(): TailStep {
  let state = freshSendState();
  return {
    name: 'team drafts',
    part: 'apply',
    run: async ({db, deps, client, space}) => {
      state = await syncOutputDrafts(db, client.team, space, state, nowMs({deps}));
    },
  };
}
