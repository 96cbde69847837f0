import {placeAllLabor} from '#/ledger/crews/labor';
import {loadCrews} from '#/team/crews/crew-list';
import {syncMember} from '#/team/member/pass/sync-member';
import {applyApprovedRequests} from '#/team/owner/apply/acceptance';
import {backfillLabor} from '#/team/owner/apply/labor';
import {applyCabinetCommands} from '#/team/owner/commands/runner';
import {hasOutgoingHandovers} from '#/team/owner/handovers/handover-rows';
import {syncHandovers} from '#/team/owner/handovers/sync-handovers';
import {bookLostRequests} from '#/team/owner/inbox/recovery';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {reconcileOwner} from '#/team/owner/inbox/unaccept';
import {freshSendState, syncOutputDrafts} from '#/team/owner/output-draft-summaries';
import {hasOutgoingPayouts} from '#/team/owner/payouts/sends';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import type {TailStep} from './owner-tail';
import type {TeamSteps} from './team-passes';
import {nowMs} from './team-phone';

/** In this order. Made once for a process, since a step may remember what it has sent. */
export function teamSteps(): TeamSteps {
  return {
    tail: [
      inboxStep,
      reconcileStep,
      crewsStep,
      handoversStep,
      requestsStep,
      commandsStep,
      laborStep,
      outputDraftsStep(),
      payoutsStep,
    ],
    member: [(db, client, context) => syncMember(db, client.team, context)],
  };
}

const crewsStep: TailStep = {
  name: 'team crews',
  part: 'apply',
  run: ({db, deps, client, space}) => loadCrews(db, client.team, space, deps),
};

const inboxStep: TailStep = {
  name: 'team inbox',
  part: 'inbox',
  run: ({db, deps, client, space}) => refreshInbox(db, client.team, space, deps.now()),
};

const reconcileStep: TailStep = {
  name: 'team inbox',
  part: 'inbox',
  run: ({db, deps, client, space}) => reconcileOwner(db, client.team, space, deps),
};

const handoversStep: TailStep = {
  name: 'team handovers',
  part: 'apply',
  hasOutgoing: hasOutgoingHandovers,
  run: ({db, deps, client, space}) => syncHandovers(db, client.team, space, deps),
};

const requestsStep: TailStep = {
  name: 'team requests',
  part: 'apply',
  run: async ({db, client, space, applyDeps}) => {
    const context = applyDeps(client.razu, space);
    await bookLostRequests(db, context);
    const batch = await applyApprovedRequests(db, client.team, space, context).catch(() => null);
    const reasons = batch?.errors.map(({reason}) => reason) ?? [];
    if (reasons.length > 0) console.warn('team requests', reasons.join('; '));
  },
};

const commandsStep: TailStep = {
  name: 'team commands',
  part: 'apply',
  run: async ({db, client, space, commandDeps}) => {
    const deps = commandDeps(client.razu, space);
    const {failed, retry} = await applyCabinetCommands(db, client.team, space, deps);
    if (failed + retry > 0) console.warn('team commands', `ошибок ${failed}, повтор ${retry}`);
  },
};

const laborStep: TailStep = {
  name: 'team labor',
  part: 'apply',
  run: async ({db, deps, client, space}) => {
    await backfillLabor(db, client.team, space, () => deps.now());
    placeAllLabor(db);
  },
};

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

const payoutsStep: TailStep = {
  name: 'team payouts',
  part: 'apply',
  hasOutgoing: hasOutgoingPayouts,
  run: ({db, deps, client, space}) => syncPayouts(db, client.team, space, deps),
};
