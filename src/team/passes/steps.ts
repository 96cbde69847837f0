/*
 * Builds the list of steps that follow an owner's push and pull, and the one for a crew member's
 * sync. OwnerTail picks the steps of a part and runs them in list order, one after another, so the
 * place in the list decides what a later step finds in the database. A step that throws is logged
 * under its name and the next one still runs. Each step takes what it needs from the context made
 * for that run, with a client bound to the owner's account.
 */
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
import {refreshAccounts} from '#/team/owner/payouts/accounts';
import {hasOutgoingPayouts} from '#/team/owner/payouts/sends';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import type {TeamSteps} from './team-passes';
import {nowMs} from './team-phone';

/** In this order. Made once for a process, since a step may remember what it has sent. */
export function teamSteps(): TeamSteps {
  // Lives as long as the returned steps do; another call of teamSteps would begin with a fresh
  // state.
  let drafts = freshSendState();
  return {
    tail: [
      {
        name: 'team inbox',
        part: 'inbox',
        run: ({db, deps, client, space}) => refreshInbox(db, client.team, space, deps.now()),
      },
      {
        name: 'team inbox',
        part: 'inbox',
        // Shares its name with the step before, so a warning from either begins alike.
        run: ({db, deps, client, space}) => reconcileOwner(db, client.team, space, deps),
      },
      {
        name: 'team crews',
        part: 'apply',
        run: ({db, deps, client, space}) => loadCrews(db, client.team, space, deps),
      },
      {
        name: 'team handovers',
        part: 'apply',
        hasOutgoing: hasOutgoingHandovers,
        // With something outgoing, this step runs even while its part rests, for example 40 s
        // after the last start, when the 120 s aren't over. Such a run doesn't prolong the rest.
        run: ({db, deps, client, space}) => syncHandovers(db, client.team, space, deps),
      },
      {
        name: 'team requests',
        part: 'apply',
        run: async ({db, client, space, applyDeps}) => {
          const context = applyDeps(client.razu, space);
          // An error here ends the step before any approved request is applied, and OwnerTail logs
          // it.
          await bookLostRequests(db, context);
          // A rejection becomes null, which leaves the list of reasons empty, so the step ends
          // without a warning.
          const batch = await applyApprovedRequests(db, client.team, space, context).catch(
            () => null,
          );
          const reasons = batch?.errors.map(({reason}) => reason) ?? [];
          if (reasons.length > 0) console.warn('team requests', reasons.join('; '));
        },
      },
      {
        name: 'team commands',
        part: 'apply',
        run: async ({db, client, space, commandDeps}) => {
          // Hides the service deps of the context: from here on, deps means those for commands.
          const deps = commandDeps(client.razu, space);
          const {failed, retry} = await applyCabinetCommands(db, client.team, space, deps);
          // Failures are reported as counts, not thrown. With 2 failed and 1 to retry, a single
          // warning names both numbers.
          if (failed + retry > 0)
            console.warn('team commands', `ошибок ${failed}, повтор ${retry}`);
        },
      },
      {
        name: 'team labor',
        part: 'apply',
        run: async ({db, deps, client, space}) => {
          // Must finish before labour is placed; if it rejects, placeAllLabor isn't reached in
          // this run.
          await backfillLabor(db, client.team, space, () => deps.now());
          placeAllLabor(db);
        },
      },
      {
        name: 'team drafts',
        part: 'apply',
        run: async ({db, deps, client, space}) => {
          // The state is replaced only when the sync succeeds; after an error the next run starts
          // from the previous one.
          drafts = await syncOutputDrafts(db, client.team, space, drafts, nowMs({deps}));
        },
      },
      {
        name: 'team payouts',
        part: 'apply',
        hasOutgoing: hasOutgoingPayouts,
        run: ({db, deps, client, space}) => syncPayouts(db, client.team, space, deps),
      },
      {
        name: 'team accounts',
        part: 'apply',
        run: ({db, deps, client, space}) => refreshAccounts(db, client.team, space, deps),
      },
    ],
    member: [(db, client, context) => syncMember(db, client.team, context)],
  };
}
