/*
 * Brings the server's list of payouts into the local table and keeps the matching cash entries in
 * step. A cheap look at three columns first sorts out the payouts that tell nothing new; the rest
 * are merged row by row, where the full row is read and judged again. An owner's edit or
 * cancellation that the server has not yet taken in must survive the merge, and most branches
 * exist for that.
 */
import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {prepared} from '#/db/prepared';
import {teamPayouts} from '#/db/schema/team';
import {deletePayoutCash} from '#/ledger/money/payout-cash';
import type {OwnerPayout, OwnerPayoutList} from '#/server/formats/team/payouts';
import {setPayoutsEnabled} from '#/sync/capture/state';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import type {PayoutRow} from './payout-rows';
import {
  editBaseOf,
  editBaseText,
  findPayout,
  hasPendingEdit,
  insertCash,
  isStanding,
  NO_EDIT,
  payoutCashId,
  sameValues,
  updatePayout,
  valuesOf,
} from './payout-rows';

export const EDIT_REFUSED = 'Правка не принята';
/**
 * Has to begin with EDIT_REFUSED: editError knows a refusal by that prefix and keeps it through
 * later merges.
 */
export const EDITED_ELSEWHERE = `${EDIT_REFUSED}: выплату изменили в другом месте - показана версия сервера`;

export function mergePayouts(db: Database, list: OwnerPayoutList, clock: ServiceDeps): void {
  setPayoutsEnabled(db, list.enabled);
  const news = list.payouts.filter(payout => tellsNews(db, payout));
  mergeEach(db, news, (tx, row) => applyServerRow(tx, row, clock.now()), warnAs('team payouts'));
}

type Standing = Pick<PayoutRow, 'status' | 'rev' | 'brigade'>;

const standingOf = prepared(db =>
  db
    .select({
      status: teamPayouts.status,
      rev: teamPayouts.rev,
      brigade: teamPayouts.brigade,
    })
    .from(teamPayouts)
    .where(eq(teamPayouts.id, sql.placeholder('id'))),
);

function tellsNews(db: Database, payout: OwnerPayout): boolean {
  const [row] = standingOf(db).all({id: payout.id});
  return isNewer(payout, row) || isRenamed(payout, row);
}

function isNewer({status, rev}: OwnerPayout, row: Standing | undefined): boolean {
  // A queued cancellation agrees with an active payout, as the server has yet to hear of it. A row
  // at revision 3 that is cancelled here but active there is news even at revision 3.
  const agreeing = status === 'cancelled' ? ['cancelled'] : ['sent', 'cancel_queued'];
  return !row || row.rev < rev || !agreeing.includes(row.status);
}

/** A crew's new name gives its payouts no new revision. */
function isRenamed({brigade}: OwnerPayout, row: Standing | undefined): boolean {
  return row !== undefined && row.brigade !== brigade;
}

/** Takes a payout over from the server, in the caller's transaction; false when nothing was new. */
export function applyServerRow(db: Database, payout: OwnerPayout, now: string): boolean {
  const {id, rev, brigade, cancel_reason} = payout;
  const row = findPayout(db, id);
  const renames = isRenamed(payout, row);
  // Done before the revision is compared, or a new name at an unchanged revision would be lost.
  if (renames) updatePayout(db, id, {brigade});
  if (!isNewer(payout, row)) return renames;
  const merged = {rev, attempted: 1, error: null, updated_at: now};
  if (!row) {
    adopt(db, payout, now);
  } else if (payout.status === 'cancelled') {
    deletePayoutCash(db, row.cash_op_id, now);
    updatePayout(db, id, {...merged, ...NO_EDIT, status: 'cancelled', cancel_reason});
  } else if (!isStanding(row)) {
    // The payout no longer stands here but is active on the server, so the cancellation is queued
    // again, with the new revision, instead of the payout being revived.
    updatePayout(db, id, {...merged, status: 'cancel_queued'});
  } else if (isEditedSince(row, payout)) {
    // The owner's later values stay in the row and only the base moves. If he posted 100, then
    // changed it to 120, and the server now returns 100, the row keeps 120 with 100 as its base.
    updatePayout(db, id, {...merged, edit_base: editBaseText(payout)});
  } else {
    const values = valuesOf(payout);
    // Judged from the row as it was read, because the update below clears the pending edit.
    const error = editError(row, payout);
    insertCash(db, {...row, ...values, brigade: payout.brigade}, now);
    // The error comes last in order to override the null in merged.
    updatePayout(db, id, {...merged, ...values, ...NO_EDIT, status: 'sent', error});
  }
  return true;
}

function adopt(db: Database, payout: OwnerPayout, now: string): void {
  const {id, space_id: space, member_id, brigade, batch_id, rev, cancel_reason} = payout;
  const isActive = payout.status === 'active';
  const row = {
    ...{id, space, member_id, brigade, batch_id, rev, cancel_reason, ...valuesOf(payout)},
    cash_op_id: payoutCashId(space, id),
    status: isActive ? 'sent' : 'cancelled',
    via: payout.created_via,
    attempted: 1,
  };
  // The cash id is derived from the space and the payout, so an entry can be found and removed
  // even though the payout had no row.
  if (isActive) insertCash(db, row, now);
  else deletePayoutCash(db, row.cash_op_id, now);
  db.insert(teamPayouts)
    .values({...row, created_at: now, updated_at: now})
    .run();
}

/** The server's version is the owner's own earlier edit, and he has made another since. */
function isEditedSince(row: PayoutRow, payout: OwnerPayout): boolean {
  // If no edit was posted there is nothing to recognise, and the server's values win.
  const posted = editBaseOf(row)?.posted;
  return posted !== undefined && sameValues(posted, payout) && !sameValues(row, payout);
}

function editError(row: PayoutRow, payout: OwnerPayout): string | null {
  // A pending edit that matches the server's values has got through and leaves no error; a
  // different one was overtaken. With no edit pending, an earlier refusal stays and other errors
  // are dropped.
  if (hasPendingEdit(row)) return sameValues(row, payout) ? null : EDITED_ELSEWHERE;
  return row.error?.startsWith(EDIT_REFUSED) ? row.error : null;
}
