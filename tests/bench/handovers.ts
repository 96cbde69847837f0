/*
 * Times the step that brings handovers from the server into the books, once for the owner and once
 * for a member. A fake server answers from a list made in advance, so the figures hold only the
 * phone's own work. The same list builder serves both sides, with the object's id changed to fit
 * their books.
 */
import type {OwnerHandover} from '#/server/formats/team/handovers';
import {writeTeamState} from '#/sync/capture/state';
import {syncMemberHandovers} from '#/team/member/handovers/sync-handovers';
import {syncHandovers} from '#/team/owner/handovers/sync-handovers';
import {fixedDeps} from '../support';
import {HOUSE, openMemberBooks, ownerId, SPACE} from '../team/member-books';
import {contractorsBooks, NOW} from './ledger/ten-years';
import {nothingToSend, printPasses} from './team/passes';

const HANDOVERS = 2000;

/** A server that lists so many received gives from the object's own stock, without a network between. */
function listing(object_id: string, materials: string[]) {
  // The materials are dealt out in turn and start again at the end of their list. The object is
  // also its own source, and every handover has already been received.
  const all = Array.from({length: HANDOVERS}, (_, n): OwnerHandover => ({
    ...{id: ownerId(10_000 + n), space_id: SPACE, member_id: ownerId(3), brigade: 'Электрики'},
    ...{object_id, source_object_id: object_id, kind: 'give', status: 'received', rev: 2},
    lines: [{material_id: materials[n % materials.length]!, name: 'Кабель', unit: 'м', qty: 1}],
    created_at: NOW,
  }));
  const page = ({limit, offset}: {limit?: number | null; offset?: number | null} = {}) =>
    Promise.resolve({
      handovers: all.slice(offset ?? 0).slice(0, limit ?? HANDOVERS),
      enabled: true,
    });
  return {
    // The owner's call names a space first, which is ignored here; the member's call has only the
    // filter.
    handovers: (_: string, filter?: Parameters<typeof page>[0]) => page(filter),
    myHandovers: page,
    ...{createHandover: nothingToSend, cancelHandover: nothingToSend, createReturn: nothingToSend},
  };
}

/** Times the handovers' step of both passes, the owner's after ten busy years. */
export async function handovers(): Promise<void> {
  const deps = fixedDeps(NOW);
  const {db, house, materials} = contractorsBooks({yearsBefore: true});
  writeTeamState(db, {cursor: 1});
  const owners = listing(house, materials);
  const rows = `${HANDOVERS} handovers`;
  await printPasses(`owner, ${rows}`, db, () => syncHandovers(db, owners, SPACE, deps));
  const member = openMemberBooks().db;
  const members = listing(HOUSE, materials);
  await printPasses(`member, ${rows}`, member, () => syncMemberHandovers(member, members, deps));
}
