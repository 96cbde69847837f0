/*
 * Times how payouts are synced on the owner's side and on the member's, each against a list of
 * 2000 held in memory. `listing` stands in for the server, and `printPasses` runs the step once
 * with everything new and then repeats it on the same list. The repeats show what a pass costs
 * when nothing has changed.
 */
import type {OwnerPayout} from '#/server/formats/team/payouts';
import {writeTeamState} from '#/sync/capture/state';
import {refreshBrigadePayouts} from '#/team/member/payouts/received-payouts';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import {fixedDeps} from '../support';
import {HOUSE, openMemberBooks, ownerId, SPACE} from '../team/member-books';
import {contractorsBooks, NOW, TODAY} from './ledger/ten-years';
import {nothingToSend, printPasses} from './team/passes';

const PAYOUTS = 2000;

/** A server that lists so many payouts on the object, without a network between. */
function listing(object_id: string) {
  const all = Array.from({length: PAYOUTS}, (_, n): OwnerPayout => ({
    ...{id: ownerId(10_000 + n), space_id: SPACE, member_id: ownerId(3), brigade: 'Электрики'},
    ...{object_id, report_id: null, batch_id: null, amount: 5000_00, pay_date: TODAY, note: ''},
    ...{status: 'active', rev: 1, created_via: 'lk', cancelled_at: null, cancel_reason: null},
    ...{created_at: NOW, updated_at: NOW},
  }));
  // A missing or null `limit` or `offset` means the whole list from its start. Offset 1500 with
  // limit 1000 gives the last 500, and an offset past the end gives an empty page.
  const page = ({limit, offset}: {limit?: number | null; offset?: number | null} = {}) =>
    Promise.resolve({payouts: all.slice(offset ?? 0).slice(0, limit ?? PAYOUTS), enabled: true});
  // The list by space and the member's own share one `page`; the calls that would change a payout
  // reject.
  return {
    payouts: (_: string, filter?: Parameters<typeof page>[0]) => page(filter),
    myPayouts: page,
    ...{createPayouts: nothingToSend, editPayout: nothingToSend, cancelPayout: nothingToSend},
  };
}

/** Times the payouts' step of both passes, the owner's after ten busy years. */
export async function payouts(): Promise<void> {
  const deps = fixedDeps(NOW);
  const {db, house} = contractorsBooks({yearsBefore: true});
  writeTeamState(db, {cursor: 1});
  // Made once, outside the pass, so that every repeat gets the very same rows.
  const owners = listing(house);
  await printPasses(`owner, ${PAYOUTS} payouts`, db, () => syncPayouts(db, owners, SPACE, deps));
  const member = openMemberBooks().db;
  const members = listing(HOUSE);
  await printPasses(`member, ${PAYOUTS} payouts`, member, () =>
    refreshBrigadePayouts(member, members, deps),
  );
}
