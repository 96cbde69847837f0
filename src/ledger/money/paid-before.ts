import {and, asc, between, desc, eq, isNotNull, isNull, ne, not, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNearDay} from '#/db/near-day';
import {isOneOf} from '#/db/one-of';
import {findLive, findRow} from '#/db/find-row';
import {cashOps, objects} from '#/db/schema/ledger';
import {teamPayouts} from '#/db/schema/team';
import {unindexed} from '#/db/unindexed';
import type {Money} from '#/domain';
import {
  aboutSum,
  alikeMaterials,
  isAboutSum,
  bookDay,
  daysBetween,
  isWorthReminding,
  kopecks,
  MONEY_TOLERANCE,
  nameScore,
  sumKopecks,
  wordsIn,
} from '#/domain';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {paidWithPurchases} from '#/ledger/buying/purchases';
import {crewNamed} from '#/ledger/crews/crew-named';
import {totalToStore} from '#/ledger/limits';
import {isDrafted} from '#/ledger/output/draft-pool';
import {materialForRevert} from '#/ledger/stock/materials';
import type {CashInput, CashOp} from './cash';
import {isCustomerPayment} from './cash';
import {isToldAsAdvance, namesCustomer, owedOn, readPaid} from './refunds';

/** Not what a purchase or a crew's payout has entered: two crews may get the same on one day. */
export const isByHand = and(
  isNull(cashOps.deleted_at),
  // Thousands have none: a day finds fewer.
  isNull(unindexed(cashOps.purchase_id)),
  ne(cashOps.category, 'brigade_payout'),
);

export const ROUND_SUM = 100_00;

/** «Заправился на две пятьсот» is said of 2 487,20 ₽, and kopecks are left out anywhere. */
export const isToldFor = (told: Money, paid: Money): boolean =>
  Math.abs(told - paid) < 1_00 || (told % ROUND_SUM === 0 && isAboutSum(told, paid));

/** Who owes as much pays round sums week by week, and rounds the last one up. */
export const mayComeAgain = (
  db: Database,
  objectId: string,
  amount: Money,
  least: Money,
): boolean => amount % ROUND_SUM === 0 && !isWorthReminding(least - owedOn(db, objectId));

/** Noted on the site, a transfer is seen at the bank after the weekend, and entered once more. */
const DAYS_UNTIL_SEEN = 3;

/**
 * An operation that stands in the books already with the same day, object, sum and kind. What a customer has paid is
 * also entered from his bill on one day, and with all payments of the week on another. Those `leftOut` are known to be
 * others.
 */
export function opLike(
  db: Database,
  input: CashInput,
  leftOut: readonly string[] = [],
): CashOp | null {
  const {kind, category, amount, op_date, object_id = null} = input;
  const isOfBill = category === 'customer_payment' && !isToldAsAdvance(input);
  const isOnce = isOfBill && !(object_id && mayComeAgain(db, object_id, amount, amount));
  const days = isOnce ? DAYS_APART - 1 : isOfBill ? DAYS_UNTIL_SEEN : 0;
  const ofKind = db
    .select()
    .from(cashOps)
    .where(
      and(
        isNearDay(cashOps.op_date, op_date, days),
        eq(cashOps.kind, kind),
        eq(cashOps.category, category),
        sql`${cashOps.object_id} is ${object_id}`,
        not(isOneOf(cashOps.id, leftOut)),
        isByHand,
      ),
    )
    .orderBy(asc(cashOps.created_at))
    .all();
  const owed = isOnce && object_id ? owedOn(db, object_id) : 0;
  // What is still owed to the kopeck is the rest, and no other payment told anew.
  const isRounded = isOnce && Math.abs(owed - amount) > MONEY_TOLERANCE;
  const ofSum = ofKind.filter(op =>
    kind === 'out'
      ? isToldFor(amount, op.amount) || isToldFor(op.amount, amount)
      : op.amount === amount || (isRounded && isAboutSum(op.amount, amount)),
  );
  const ofDay = ofKind.filter(op => op.op_date === op_date);
  // Two halves of a price make no habit: with them all is paid.
  const isSettled = isOnce && isWorthReminding(amount - Math.abs(owed));
  // Small calls bring the same fee on many days, or at another address.
  const isHabit = !isSettled && new Set(ofSum.map(op => op.op_date)).size > 1;
  const isOther = (op: CashOp) => isHabit || isOtherAddress(op, input);
  const like = ofSum.find(op => ofDay.includes(op)) ?? ofSum.filter(op => !isOther(op)).at(-1);
  if (like) return like;
  // One transfer for two bills may have been entered bill by bill.
  const isInParts = isOnce && sumKopecks(ofDay.map(op => op.amount)) === amount;
  return isInParts ? {...ofDay[0]!, amount} : paidElsewhere(db, input, isOnce);
}

export type Paid = Pick<CashInput, 'category' | 'amount' | 'op_date' | 'object_id' | 'note'>;

/** Words differ each time that one payment is told, the number of a house doesn't. */
export function isOtherAddress(one: Paid, other: Paid): boolean {
  const [number, otherNumber] = [one, other].map(({note}) => note?.replace(/\D/g, ''));
  return Boolean(number && otherNumber && number !== otherNumber);
}

/** The same transfer on another object: on another one of the customer, or as another customer's. */
function paidElsewhere(db: Database, input: CashInput, isOnce: boolean): CashOp | null {
  if (input.category !== 'customer_payment') return null;
  const isOfSum = and(isCustomerPayment, eq(cashOps.amount, input.amount), isByHand);
  const paid = db.select().from(cashOps).where(isOfSum).all();
  const isHis = (op: CashOp) => op.op_date === input.op_date && isOfOneCustomer(db, op, input);
  const his = (isOnce && paid.find(isHis)) || paid.find(op => isOfOther(db, op, input));
  // One from the trash has an id already.
  return his || (paidAhead(db, [...paid, {...input, id: undefined}]) ? paid[0]! : null);
}

/** Whether it was entered on another object shortly before or after, and its comment names the customer of this one. */
const isOfOther = (db: Database, op: Paid, other: Paid): boolean =>
  isSoon(op, other.op_date) &&
  namesCustomer(db, other.object_id, op.note) &&
  !namesCustomer(db, op.object_id, op.note);

type OnObject = Pick<Paid, 'object_id'>;

export function isOfOneCustomer(db: Database, ...both: [one: OnObject, other: OnObject]): boolean {
  const [one, other] = both.map(({object_id}) => findRow(db, objects, object_id ?? ''));
  return Boolean(one?.customer_name) && one!.customer_name === other?.customer_name;
}

/** Advances are as round. */
const ROUND_ADVANCE = 5_000_00;

/** Who mends or completes an entry days later leaves that day's date; only a round sum comes again by then. */
const mayBeOfDay = (op: Pick<Paid, 'op_date' | 'amount'>, day: string): boolean =>
  op.op_date === day || (isSoon(op, day) && op.amount % ROUND_SUM !== 0);

const isSoon = ({op_date}: Pick<Paid, 'op_date'>, day: string): boolean =>
  daysBetween(op_date, day) < DAYS_APART;

/**
 * Of one transfer that was entered on the objects of two customers, the entry where nobody owed as much. More often it
 * is a fee, or both owe it, or one is told as an advance. What isn't in the books yet has no id.
 */
export function paidAhead<Op extends Paid & {id?: string}>(
  db: Database,
  ofSum: readonly Op[],
): Op | null {
  const [one, other, ...more] = ofSum;
  if (!one?.object_id || !other?.object_id || more.length > 0) return null;
  const told = isOfOther(db, one, other) ? one : isOfOther(db, other, one) && other;
  if (told) return told;
  if (!mayBeOfDay(one, other.op_date) || one.amount % ROUND_ADVANCE === 0) return null;
  const paidBy = readPaid(db, [one.object_id, other.object_id]);
  const [ahead, ...both] = [one, other].filter(({id, amount, op_date, object_id}) => {
    const {owed} = paidBy(object_id!, op_date);
    const sum = id ? 0 : amount;
    // Who has brought a siphon along is paid for it at the door, too.
    const isBeyond = isWorthReminding(sum - owed) && isWorthReminding(sum - owedOn(db, object_id!));
    return isBeyond && !(sum && isDrafted(db, object_id!, sum));
  });
  return ahead && both.length === 0 && !isToldAsAdvance(ahead) ? ahead : null;
}

/** A purchase or a crew's payout of that sum: its payment is told again as an expense. */
export function paidBefore(db: Database, told: CashInput): CashOp | null {
  const {kind, amount, op_date} = told;
  if (kind !== 'out') return null;
  const payout = crewPayouts(db).find(paid => paid.date === op_date && paid.amount === amount);
  // It may stand there in parts.
  if (payout) return {...findRow(db, cashOps, payout.op)!, amount};
  const isNear = isNearDay(cashOps.op_date, op_date, DAYS_OWED);
  const isBought = and(isNear, isNotNull(cashOps.purchase_id), isNull(cashOps.deleted_at));
  const bought = db.select().from(cashOps).where(isBought).orderBy(desc(cashOps.op_date)).all();
  const isOfDay = (op: CashOp) => mayBeOfDay(told, op.op_date) && isToldFor(amount, op.amount);
  const isNamed = (op: CashOp) => {
    if (!isSoon(told, op.op_date) || !isToldFor(amount, op.amount)) return false;
    const saved = getPurchaseForEdit(db, op.purchase_id!);
    return saved !== null && namesBought(db, told, {...saved.purchase, items: saved.items});
  };
  return bought.find(isOfDay) ?? paidLater(told, bought) ?? bought.find(isNamed) ?? null;
}

const IS_MATERIAL = /материал|расход[кн]/i;

/** «Обои и клей», «материал» or «Леруа»: what is paid to a helper, or again that week, has other words. */
function namesBought(
  db: Database,
  {note}: Pick<Paid, 'note'>,
  {supplier, items}: Pick<PurchaseInput, 'supplier' | 'items'>,
): boolean {
  const words = note ?? '';
  if (IS_MATERIAL.test(words) || nameScore(words, supplier ?? '') > 0) return true;
  const things = items.flatMap(({material_id, new_material, written_name: name}) => {
    const card = new_material ?? (material_id && materialForRevert(db, material_id));
    return [card || [], name ? {name} : []].flat();
  });
  return wordsIn(words).some(word => alikeMaterials(word, things).length > 0);
}

/** A shop that knows him waits for its money. */
const DAYS_OWED = 60;

const IS_REPAID = /долг|отдал|рассчит|расплат|погас/i;

/** «ТеплоСнабу отдал долг», for one purchase, a part of it or several: each is an expense from its own day on. */
function paidLater({op_date, amount, note}: Paid, bought: readonly CashOp[]): CashOp | undefined {
  const words = note ?? '';
  const before = bought.filter(op => op.op_date < op_date);
  const ofShop = before.filter(op => nameScore(words, op.note ?? '') > 0);
  const meant = /долг/i.test(words) ? before : ofShop;
  const isOwed = amount <= sumKopecks(ofShop.map(op => op.amount));
  return (
    meant.find(op => op.amount === amount) ??
    (IS_REPAID.test(words) && isOwed ? ofShop[0] : undefined)
  );
}

const daysFrom = (day: string) => sql`abs(julianday(${cashOps.op_date}) - julianday(${day}))`;

/**
 * What was spent already, where a receipt makes it anew: as one of its expenses, or all of it. The expense `spentId` is
 * known to be it, whatever its sum.
 */
export function spentBefore(db: Database, receipt: PurchaseInput, spentId = ''): CashOp | null {
  const {doc_date, object_id = null, items, expenses = [], is_customer_supplied} = receipt;
  if (is_customer_supplied) return null;
  const known = findLive(db, cashOps, spentId);
  if (known) return known;
  const services = sumKopecks(expenses.map(({amount}) => amount));
  // «Доставка и подъём» may be told in one sum.
  const amounts = expenses.length > 0 ? [...expenses.map(({amount}) => amount), services] : [];
  const bought = totalToStore(items);
  const total = kopecks(bought + services);
  const isNear = isNearDay(cashOps.op_date, doc_date, DAYS_APART - 1);
  const isSpent = and(isNear, eq(cashOps.kind, 'out'), isByHand);
  const near = db
    .select()
    .from(cashOps)
    .where(isSpent)
    // As much may have been spent for another customer.
    .orderBy(sql`${cashOps.object_id} is not ${object_id}`, daysFrom(doc_date))
    .all();
  // A paper of delivery alone may be that of a purchase; two purchases were compared as such.
  const ofOthers = items.length > 0 ? paidWithPurchases(db, doc_date, DAYS_APART - 1) : [];
  const spent = near.filter(op => !ofOthers.includes(op.id));
  // «Прочее» is also a helper's pay, which is round.
  const isTotal = ({category, amount}: CashOp) =>
    category === 'other' ? amount === total : isToldFor(amount, total);
  const isOfSum = (op: CashOp) => isTotal(op) || amounts.some(sum => isToldFor(op.amount, sum));
  // Rubbish costs a round sum each time, but nobody tells of it before it is paid.
  const isToldLater = (op: CashOp) =>
    Boolean(object_id) &&
    op.object_id === object_id &&
    op.op_date > doc_date &&
    expenses.some(({note}) => nameScore(note ?? '', op.note ?? '') > 0);
  // Its delivery may have been paid apart.
  const isMaterial = (op: CashOp) =>
    bought > 0 &&
    [total, bought].some(sum => isToldFor(op.amount, sum)) &&
    namesBought(db, op, receipt);
  const isTold = (op: CashOp) =>
    (isOfSum(op) && (mayBeOfDay(op, doc_date) || isToldLater(op))) || isMaterial(op);
  return spent.find(isTold) ?? null;
}

/**
 * The receipt in the place of an expense that was told for it. A bill may charge that: so the one of its sum takes the
 * place, or all of them in one sum, where they come to it or the paper has no goods. What was told of goods just goes.
 */
export function bookedInstead(receipt: PurchaseInput, told: CashOp): PurchaseInput {
  const {items, expenses = []} = receipt;
  const ofSum = expenses.filter(({amount}) => isToldFor(told.amount, amount));
  const [one = ofSum[0]] = ofSum.filter(({note}) => nameScore(note ?? '', told.note ?? '') > 0);
  const services = sumKopecks(expenses.map(({amount}) => amount));
  const isForAll = items.length === 0 || isToldFor(told.amount, services);
  const own = one ? [one] : isForAll ? expenses : [];
  const others = expenses.filter(expense => !own.includes(expense));
  const [first] = own;
  if (!first) return {...receipt, instead: {id: told.id}};
  const expense = {
    ...first,
    amount: sumKopecks(own.map(({amount}) => amount)),
    note: own.map(({note}) => note).join(', '),
    // What goes to the warehouse may have been delivered for a customer. A drill serves them all.
    object_id: first.object_id ?? (first.category === 'tools' ? null : told.object_id),
  };
  return {...receipt, expenses: others, instead: {id: told.id, expense}};
}

/** What one crew was paid at one time, over however many of its objects and reports it was spread. */
export function crewPayouts(db: Database) {
  const {id, batch_id, member_id: crew, brigade, pay_date: date, amount, created_at} = teamPayouts;
  return db
    .select({
      ...{crew, brigade, date},
      amount: sql<Money>`sum(${amount})`,
      enteredAt: sql<string>`min(${created_at})`,
      op: sql<string>`min(${cashOps.id})`,
    })
    .from(teamPayouts)
    .innerJoin(cashOps, eq(cashOps.id, teamPayouts.cash_op_id))
    .where(isNull(cashOps.deleted_at))
    .groupBy(crew, date, sql`coalesce(${batch_id}, ${id})`)
    .all();
}

/** A payout that stands in the books already, or an expense that may be it. */
export interface PaidBefore {
  date: string;
  enteredAt: string;
  expense?: CashOp;
}

/**
 * What one of these crews was paid for the day already, when it was this sum, or around it, where one of the two is
 * entered later than on its day. Without a network that is entered as an expense, which only its comment tells from any
 * other.
 */
export function payoutLike(
  db: Database,
  crews: readonly string[],
  day: string,
  total: Money,
  isOver = false,
): PaidBefore | undefined {
  const isOfDay = ({date, enteredAt}: PaidBefore) => {
    const enteredOn = bookDay(enteredAt);
    // Who enters the days of a week at once has paid on each of them, while as much is owed.
    const isAgain = isOver || (enteredOn > date ? day >= enteredOn : date > day);
    return date === day || (isAgain && daysBetween(date, day) < DAYS_APART);
  };
  const paid = crewPayouts(db).find(
    paid => crews.includes(paid.crew) && paid.amount === total && isOfDay(paid),
  );
  if (paid) return paid;
  const {kind, op_date, amount} = cashOps;
  const isOfPurchase = isOneOf(cashOps.id, paidWithPurchases(db, day, DAYS_APART - 1));
  const isExpense = and(isByHand, eq(kind, 'out'), not(isOfPurchase));
  const isLike = and(isNearDay(op_date, day, DAYS_APART - 1), between(amount, ...aboutSum(total)));
  const spent = db
    .select()
    .from(cashOps)
    .where(and(isExpense, isLike))
    .orderBy(daysFrom(day), sql`abs(${amount} - ${total})`)
    .all()
    .map(expense => ({expense, crew: crewNamed(db, expense.note ?? '')?.id}));
  const found =
    spent.find(({crew}) => crew && crews.includes(crew)) ??
    spent.find(
      ({crew, expense}) => !crew && expense.category === 'other' && expense.op_date === day,
    );
  if (!found) return undefined;
  const {op_date: date, created_at: enteredAt} = found.expense;
  return {date, enteredAt, expense: found.expense};
}
