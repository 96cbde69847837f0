/*
 * Creates the `TeamPasses` that the app shares and exports its methods by name; destructured, they
 * must work without `this`.
 */
import {teamSteps} from '#/team/passes/steps';
import {TeamPasses} from '#/team/passes/team-passes';
import {thisPhone} from './this-phone';

export const teamPasses = new TeamPasses(thisPhone, teamSteps());

export const {
  applyNowOnForeground,
  liveTeamTick,
  refreshOwnerInbox,
  refreshTeamNow,
  requestMemberSync,
  requestTeamRetry,
  teamBooksReplaced,
  teamExclusive,
  whileTeamRests,
} = teamPasses;
