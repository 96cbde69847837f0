import {and, between, eq, gt, inArray, isNull, lte, not, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny, hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {cashOps, purchases} from '#/db/schema/ledger';
import {llmJobs, trash} from '#/db/schema/records';
import {teamPayouts} from '#/db/schema/team';
import type {Money} from '#/domain';
import {aboutSum} from '#/domain';
import {crewNamed} from '#/ledger/crews/crew-named';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import type {ToldSum} from '#/ledger/jobs/voice-output-result';
import {isReturn} from '#/ledger/money/refunds';
import type {ToldMoney} from './draft';

interface Entry extends ToldSum {
  /** With which its form has opened. */
  note: string;
}

interface Went {
  told: ToldMoney;
  /** The other sums that were told with it. */
  others: readonly Money[];
  /** Whom it pays. */
  crew: string | undefined;
  /** It is none of its own, but changes what stands there. */
  changesPurchase: boolean;
}

/** Whether something has come of it since he went to enter it. */
export const isDoneSince = (db: Database, since: string, one: Entry, went: Went): boolean =>
  isDropped(db, since, one) ||
  (went.changesPurchase ? isPurchaseCorrected(db, since) : hasCome(db, since, one, went));

/** A payout of which all came back is cancelled, and says nothing of it. */
function hasGivenBack(db: Database, since: string, words: string): boolean {
  const crew = crewNamed(db, words);
  const {member_id, cash_op_id} = teamPayouts;
  const isHis = crew ? isOneOf(member_id, crewsOfPerson(db, crew.id)) : sql`0`;
  const payouts = db.select({cash_op_id}).from(teamPayouts).where(isHis);
  return hasAny(db, cashOps, and(gt(cashOps.deleted_at, since), inArray(cashOps.id, payouts)));
}

/** What a customer got back lowers his payment, whose comment tells of it then, or takes it away. */
function hasReturned(db: Database, since: string, one: Entry): boolean {
  const {id, category, amount, note, updated_at, deleted_at} = cashOps;
  const isNoted = sql`instr(${note}, ${one.note}) > 0`;
  const isLowered = and(isNull(deleted_at), gt(updated_at, since), isNoted);
  const deleted = db.select({id: trash.record_id}).from(trash).where(gt(trash.created_at, since));
  // «Аванс вернул» names no sum.
  const isAnySum = !one.sum && isReturn(one.words);
  const isOfSum = isAnySum ? undefined : between(amount, ...aboutSum(one.sum ?? 0));
  const isGone = and(inArray(id, deleted), isOfSum);
  return hasAny(db, cashOps, and(eq(category, 'customer_payment'), or(isLowered, isGone)));
}

/** He went to enter it, and something came of it: the form of a payment opens with his words, whatever sum he types. */
function hasCome(db: Database, since: string, one: Entry, {told, others, crew}: Went): boolean {
  // The form of a payout has none of them. One that was cancelled stays there without its money.
  const {member_id, cash_op_id, created_at} = teamPayouts;
  const isPaidOut = and(eq(member_id, crew ?? ''), gt(created_at, since));
  const paidOut = db.select({cash_op_id}).from(teamPayouts).where(isPaidOut);
  if (crew && hasLive(db, cashOps, inArray(cashOps.id, paidOut))) return true;
  const {words, sum, is_expense} = one;
  const isNoted = (note: string) => sql`instr(${cashOps.note}, ${note}) > 0`;
  // Without its sum in words, another delivery is called the same.
  const isOfSum = between(cashOps.amount, ...aboutSum(sum ?? 0));
  const isHis = or(isNoted(words), and(isNoted(one.note), isOfSum));
  const isByHand = isNull(cashOps.purchase_id);
  // What a crew has given back changes its payout.
  const isChanged = gt(cashOps.updated_at, since);
  if (told === 'paid') {
    return (
      hasLive(db, cashOps, and(isByHand, isChanged, isHis)) ||
      (is_expense ? hasReturned(db, since, one) : hasGivenBack(db, since, words))
    );
  }
  const isPaid = and(isByHand, gt(cashOps.created_at, since));
  const isBought = and(gt(purchases.created_at, since), not(isOneOf(purchases.total, others)));
  // The receipt of gloves alone leaves an expense.
  const isSpent = and(isPaid, or(isHis, eq(cashOps.category, 'other')));
  return hasLive(db, purchases, isBought) || hasLive(db, cashOps, isSpent);
}

/** What went back to the shop makes an old purchase smaller; where all of it did, that is deleted. */
const isPurchaseCorrected = (db: Database, since: string) =>
  hasAny(db, purchases, and(gt(purchases.updated_at, since), lte(purchases.created_at, since)));

/** What was read of it turned out to be in the books, or not to belong there. */
const isDropped = (db: Database, since: string, {words}: ToldSum) =>
  hasAny(
    db,
    llmJobs,
    and(
      eq(llmJobs.kind, 'voice_receipt'),
      gt(llmJobs.deleted_at, since),
      sql`${llmJobs.result_json} ->> 'transcript' = ${words}`,
    ),
  );
