/*
 * Sets up an owner who pays a crew member, and gives tests short calls to queue, edit, cancel and
 * sync the payouts. The calls work on the owner's database; `books` sets his cash beside the
 * member's. A payout queued by `pay` goes to the server through `sync`, and `books` then makes the
 * member's pass before it reads both sides.
 */
import {isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {PayoutValues} from '#/team/owner/payouts/payout-rows';
import {findPayout} from '#/team/owner/payouts/payout-rows';
import type {PayoutEntry} from '#/team/owner/payouts/payouts';
import {cancelPayout, editPayout, listPayouts, queuePayout} from '#/team/owner/payouts/payouts';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import {workingMember} from './member-books';

/**
 * Cash that belongs to a purchase is left out, as are deleted rows.
 */
export function payoutCash(db: Database) {
  return db
    .select()
    .from(cashOps)
    .where(isNull(cashOps.deleted_at))
    .orderBy(storageOrder(cashOps))
    .all()
    .filter(cash => cash.purchase_id === null);
}

export type PayingOwner = Awaited<ReturnType<typeof payingOwner>>;

/** The owner of `workingMember`, who pays him advances on the house. */
export async function payingOwner() {
  const {standIn, owner, member, space, site, pass: memberPass} = await workingMember();
  const {db, deps, team} = owner;
  const line = (amount: number) => ({object_id: owner.house.id, report_id: null, amount});

  /** Gives the ids of the lines. */
  function pay(amounts: number[], changes: Partial<PayoutEntry> = {}): string[] {
    // `changes` are spread last, so a test can replace any of these defaults, even the lines made
    // from `amounts`.
    const entry = {space, member_id: member.id, brigade: 'Электрики', pay_date: '2026-03-10'};
    const batch = queuePayout(db, {...entry, lines: amounts.map(line), ...changes}, deps);
    // Queueing returns the batch, so the ids are read back by it and come in the order of
    // `listPayouts`.
    return listPayouts(db).flatMap(row => (row.batch_id === batch ? row.id : []));
  }

  const row = (id: string) => findPayout(db, id)!;
  const sync = () => syncPayouts(db, team, space, deps);
  return {
    ...{standIn, owner, member, space, site, db, deps, line, pay, row, sync, memberPass},
    // The stored row fills in whatever `changes` leave out, so the id has to exist.
    edit: (id: string, changes: Partial<PayoutValues>) =>
      editPayout(db, id, {...row(id), ...changes}, deps),
    cancel: (id: string): string => {
      cancelPayout(db, id, deps);
      return row(id).status;
    },
    /** The payouts in the owner's cash, and in the member's after a pass of his. */
    books: async () => {
      await memberPass();
      // Sorted by number, so that the two sides compare whatever their row order; a plain sort
      // would compare text and put 1000 before 200.
      const amounts = (of: Database) =>
        payoutCash(of)
          .map(cash => cash.amount)
          .sort((a, b) => a - b);
      return {owner: amounts(db), member: amounts(member.db)};
    },
  };
}
