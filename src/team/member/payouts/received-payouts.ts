/*
 * Reads all pages of the payouts that owners have recorded for the member, then mirrors each new
 * revision into `brigadePayouts` along with an income in his ledger. Nothing is written to these
 * until the whole list is there, because the notices need to see every part of a batch. The stored
 * `rev` decides what is news, both when the list is filtered and again just before a write. Each
 * mirrored row also holds the notice for the member, worked out from the state before that write.
 */
import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {prepared} from '#/db/prepared';
import {cashOps} from '#/db/schema/ledger';
import {brigadePayouts, brigadeReports} from '#/db/schema/team';
import type {Money} from '#/domain';
import {formatRub, sumKopecks} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {deletePayoutCash, writePayoutCash} from '#/ledger/money/payout-cash';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberPayout} from '#/server/formats/team/payouts';
import {sentLength} from '#/server/formats/team/rows';
import {setPayoutsEnabled, withoutCapture} from '#/sync/capture/state';
import {uuid5} from '#/sync/name-ids';
import {ifOffered} from '#/sync/pass/failures';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import {readPages} from '#/sync/pass/pages';
import {brigadeObjectId} from '#/team/member/mirror/materialize';

export const PAYOUT_NOTE = 'Выплата заказчика';

export type PayoutsApi = Pick<TeamApi, 'myPayouts'>;

type Clock = Pick<ServiceDeps, 'now'>;

type StoredPayout = typeof brigadePayouts.$inferSelect;

/**
 * The same space and payout give the same id each time, so a later revision finds the income that
 * the first one wrote, and a cancel can delete it without looking it up.
 */
export function memberPayoutCashId(space: string, payoutId: string): string {
  return uuid5(space, `payout:${payoutId}`);
}

export function payoutNote(note: string): string {
  // A note of ' март ' gives 'Выплата заказчика: март'; a blank one gives the prefix alone,
  // without a colon.
  return [PAYOUT_NOTE, note.trim()].filter(Boolean).join(': ');
}

/** Also asks whether the server has payouts at all. */
export async function receivedPayouts(db: Database, api: PayoutsApi): Promise<MemberPayout[]> {
  const payouts: MemberPayout[] = [];
  await readPages(async paging => {
    const page = await ifOffered(api.myPayouts(paging));
    // Without a page the flag keeps its last value, and the reader is told that nothing came.
    if (!page) return 0;
    setPayoutsEnabled(db, page.enabled);
    payouts.push(...page.payouts);
    return sentLength(page.payouts);
  });
  return payouts;
}

/** Enters what owners have paid the member as their payments; gives the number of revisions taken over. */
export function takePayouts(db: Database, payouts: readonly MemberPayout[], clock: Clock): number {
  const news = payouts.filter(payout => isNews(db, payout));
  return mergeEach(
    db,
    news,
    (tx, payout) => {
      // Parts that were cancelled before are no news.
      const listed = payout.status === 'cancelled' ? news : payouts;
      // An active part counts all its siblings: 200 added to a known 300 is told as 500. A cancel
      // counts only what is new: if the 200 was cancelled in an earlier pass, cancelling the 300
      // now is told as 300.
      return applyMemberPayout(tx, payout, clock, listed.filter(paidWith(payout)));
    },
    warnAs('member payouts'),
  );
}

export const refreshBrigadePayouts = async (
  db: Database,
  api: PayoutsApi,
  clock: Clock,
): Promise<number> => takePayouts(db, await receivedPayouts(db, api), clock);

const revisionOf = prepared(db =>
  db
    .select({rev: brigadePayouts.rev})
    .from(brigadePayouts)
    .where(eq(brigadePayouts.id, sql.placeholder('id'))),
);

function isNews(db: Database, {id, rev}: MemberPayout): boolean {
  // An unknown payout counts as revision 0, and an equal revision is no news.
  return (revisionOf(db).all({id})[0]?.rev ?? 0) < rev;
}

/** What the owner pays for one object at one time may be spread over several of its reports. */
const paidWith = (payout: MemberPayout) => (other: MemberPayout) =>
  other.id === payout.id ||
  (other.batch_id !== null &&
    other.batch_id === payout.batch_id &&
    other.object_id === payout.object_id &&
    other.status === payout.status);

/**
 * False for a known revision, and for an object that the phone lacks: that one comes again. The last of the
 * `parts` tells of them all.
 */
export function applyMemberPayout(
  tx: Database,
  payout: MemberPayout,
  clock: Clock,
  parts: readonly MemberPayout[] = [payout],
): boolean {
  // Asked again inside the write, since callers can come here without the filter, and the list may
  // hold one payout twice.
  if (!isNews(tx, payout)) return false;
  const {id, space_id: space, report_id, rev, status, amount, pay_date, cancel_reason} = payout;
  const stored = findRow(tx, brigadePayouts, id);
  // Phones make the ids, and one owner's must not reach what another has paid.
  if (stored && stored.space !== space) return false;
  const object_id = localObject(tx, payout, stored);
  if (!object_id) return false;

  const cash_op_id = memberPayoutCashId(space, id);
  const now = clock.now();
  // While another part is still news, this one stays silent. Each upsert raises the stored
  // revision, so only the last part finds no sibling left and gets the total. Any revision taken
  // over is unseen again.
  const row = {
    ...{space, object_id, cash_op_id, report_id, rev, status, amount, pay_date, cancel_reason},
    notice: parts.some(other => other !== payout && isNews(tx, other))
      ? null
      : noticeOf(tx, payout, sumKopecks(parts.map(part => part.amount)), object_id, stored),
    seen_at: null,
    updated_at: now,
  };
  withoutCapture(tx, () => {
    if (status === 'active') writeIncome(tx, payout, row, now);
    else deletePayoutCash(tx, cash_op_id, now);
    // The row stays after a cancel too, and its `rev` keeps the same revision from being applied
    // twice.
    tx.insert(brigadePayouts)
      .values({...row, id})
      .onConflictDoUpdate({target: brigadePayouts.id, set: row})
      .run();
  });
  return true;
}

/** A cancel reaches the income where it lies, wherever the owner had moved the payout before. */
function localObject(
  db: Database,
  payout: MemberPayout,
  stored?: StoredPayout,
): string | undefined {
  const id = brigadeObjectId(payout.space_id, payout.object_id);
  if (isBrigadeObject(db, id)) return id;
  // Undefined makes the caller stop before it stores the revision, so the payout is still news in
  // the next pass.
  return payout.status === 'cancelled' ? stored?.object_id : undefined;
}

function writeIncome(
  db: Database,
  {amount, pay_date: op_date, report_id: sentReport, note}: MemberPayout,
  {cash_op_id: id, object_id}: Pick<StoredPayout, 'cash_op_id' | 'object_id'>,
  now: string,
): void {
  // A payout without a report stays without one, and a sent report that has no row here gives
  // null.
  const report_id = sentReport && ownReportOf(db, sentReport);
  const income = {kind: 'in', category: 'customer_payment', note: payoutNote(note)} as const;
  writePayoutCash(db, {...income, id, amount, op_date, object_id, report_id}, now);
}

/** The report in the member's own books behind one that he has sent. */
function ownReportOf(db: Database, sentId: string): string | null {
  const reports = db.select({id: brigadeReports.report_id}).from(brigadeReports);
  return reports.where(eq(brigadeReports.id, sentId)).get()?.id ?? null;
}

function noticeOf(
  db: Database,
  payout: MemberPayout,
  total: Money,
  objectId: string,
  stored?: StoredPayout,
): string | null {
  const amount = formatRub(total);
  // Only a payout that stood as active can be cancelled or changed in the member's eyes. One that
  // was cancelled before he had it gives no notice.
  const stood = stored?.status === 'active';
  if (payout.status === 'cancelled') {
    const reason = payout.cancel_reason ? ` (${payout.cancel_reason})` : '';
    return stood ? `Заказчик отменил выплату ${amount}${reason}` : null;
  }
  const note = payout.note.trim() && ` - «${payout.note.trim()}»`;
  if (!stood) return `Заказчик отметил выплату ${amount}${note}`;
  // The mirrored row is written without the note, so the ledger entry is what the new note is
  // compared with. This has to be read before `writeIncome` replaces it.
  const cash = findRow(db, cashOps, stored.cash_op_id);
  const isChanged =
    stored.amount !== payout.amount ||
    stored.pay_date !== payout.pay_date ||
    stored.object_id !== objectId ||
    (cash !== undefined && cash.note !== payoutNote(payout.note));
  // A revision that changes nothing the member sees keeps the notice it had.
  return isChanged ? `Заказчик изменил выплату: ${amount}${note}` : stored.notice;
}
