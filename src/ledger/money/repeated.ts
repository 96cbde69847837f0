import type {SQL} from 'drizzle-orm';
import {and, asc, between, eq, gt, gte, isNotNull, isNull, ne, or, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {isNearDay} from '#/db/near-day';
import {findRow} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {packed} from '#/db/packed';
import {cashOps, objects, outputs, purchases} from '#/db/schema/ledger';
import {teamPayouts} from '#/db/schema/team';
import {unindexed} from '#/db/unindexed';
import type {Money, RepeatedEntry} from '#/domain';
import {
  aboutSum,
  isAboutSum,
  bookDay,
  DAY_MS,
  dayFrom,
  daysSince,
  formatRub,
  groupBy,
  isWorthReminding,
  kopecks,
  localNoon,
  MONEY_TOLERANCE,
  sumKopecks,
} from '#/domain';
import {DAYS_APART, readBought} from '#/ledger/buying/booked-before';
import {superfluous} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseInput} from '#/ledger/buying/purchases';
import type {Bought} from '#/ledger/buying/same-purchase';
import {boughtKey, mayBeSame} from '#/ledger/buying/same-purchase';
import {crewNamed} from '#/ledger/crews/crew-named';
import {isOwnObject} from '#/ledger/crews/links';
import {linesOfBoth} from '#/ledger/entered-by-both';
import {askedHere} from '#/ledger/entered-elsewhere';
import {cashCategoryLabel} from '#/ledger/labels';
import {totalToStore} from '#/ledger/limits';
import {repeatedWork} from '#/ledger/output/recorded-work';
import {hadOtherDevice} from '#/ledger/stock/elsewhere';
import {samePlace} from '#/ledger/stock/places';
import {repeatedTaking} from '#/ledger/stock/taken-twice';
import type {CashInput, CashOp} from './cash';
import {isCustomerPayment} from './cash';
import {isToldAsAdvance, owedOn, readPaid} from './refunds';

/** Not what a purchase or a crew's payout has entered: two crews may get the same on one day. */
const isByHand = and(
  isNull(cashOps.deleted_at),
  // Thousands have none: a day finds fewer.
  isNull(unindexed(cashOps.purchase_id)),
  ne(cashOps.category, 'brigade_payout'),
);

const ROUND_SUM = 100_00;

/** «Заправился на две пятьсот» is said of 2 487,20 ₽, and kopecks are left out anywhere. */
const isToldFor = (told: Money, paid: Money): boolean =>
  Math.abs(told - paid) < 1_00 || (told % ROUND_SUM === 0 && isAboutSum(told, paid));

/** Who owes as much pays round sums week by week. */
const mayComeAgain = (db: Database, objectId: string, amount: Money, least: Money): boolean =>
  amount % ROUND_SUM === 0 && owedOn(db, objectId) + MONEY_TOLERANCE >= least;

/**
 * An operation that stands in the books already with the same day, object, sum and kind. What a customer has paid is
 * also entered from his bill on one day, and with all payments of the week on another.
 */
export function opLike(db: Database, input: CashInput): CashOp | null {
  const {kind, category, amount, op_date, object_id = null} = input;
  const isOnce = () => !object_id || !mayComeAgain(db, object_id, amount, amount);
  const isOfBill = category === 'customer_payment' && !isToldAsAdvance(input);
  const days = isOfBill && isOnce() ? DAYS_APART - 1 : 0;
  const ofKind = db
    .select()
    .from(cashOps)
    .where(
      and(
        isNearDay(cashOps.op_date, op_date, days),
        eq(cashOps.kind, kind),
        eq(cashOps.category, category),
        sql`${cashOps.object_id} is ${object_id}`,
        isByHand,
      ),
    )
    .orderBy(asc(cashOps.created_at))
    .all();
  // What is still owed to the kopeck is the rest, and no other payment told anew.
  const isRest = () => object_id && Math.abs(owedOn(db, object_id) - amount) <= MONEY_TOLERANCE;
  const isRounded = days > 0 && !isRest();
  const ofSum = ofKind.filter(op =>
    kind === 'out'
      ? isToldFor(amount, op.amount) || isToldFor(op.amount, amount)
      : op.amount === amount || (isRounded && isAboutSum(op.amount, amount)),
  );
  const ofDay = ofKind.filter(op => op.op_date === op_date);
  // Small calls bring the same fee on many days, or at another address.
  const isHabit = new Set(ofSum.map(op => op.op_date)).size > 1;
  const isOther = (op: CashOp) => isHabit || isOtherAddress(op, input);
  const like = ofSum.find(op => ofDay.includes(op) || !isOther(op));
  if (like) return like;
  // One transfer for two bills may have been entered bill by bill.
  const isInParts = days > 0 && sumKopecks(ofDay.map(op => op.amount)) === amount;
  return isInParts ? {...ofDay[0]!, amount} : paidElsewhere(db, input, days > 0);
}

type Paid = Pick<CashInput, 'category' | 'amount' | 'op_date' | 'object_id' | 'note'>;

/** Words differ each time that one payment is told, the number of a house doesn't. */
function isOtherAddress(one: Paid, other: Paid): boolean {
  const [number, otherNumber] = [one, other].map(({note}) => note?.replace(/\D/g, ''));
  return Boolean(number && otherNumber && number !== otherNumber);
}

/** The same transfer on another object: on another one of the customer, or as another customer's. */
function paidElsewhere(db: Database, input: CashInput, isOnce: boolean): CashOp | null {
  if (input.category !== 'customer_payment') return null;
  const isOfSum = and(isCustomerPayment, eq(cashOps.amount, input.amount), isByHand);
  const paid = db.select().from(cashOps).where(isOfSum).all();
  const isHis = (op: CashOp) => op.op_date === input.op_date && isOfOneCustomer(db, op, input);
  const his = isOnce && paid.find(isHis);
  // One from the trash has an id already.
  return his || (paidAhead(db, [...paid, {...input, id: undefined}]) ? paid[0]! : null);
}

function isOfOneCustomer(db: Database, ...both: [one: Paid, other: Paid]): boolean {
  const [one, other] = both.map(({object_id}) => findRow(db, objects, object_id ?? ''));
  return Boolean(one?.customer_name) && one!.customer_name === other?.customer_name;
}

/** Advances are as round. */
const ROUND_ADVANCE = 5_000_00;

/** Who mends or completes an entry days later leaves that day's date; only a round sum comes again by then. */
function mayBeOfDay({op_date, amount}: Pick<Paid, 'op_date' | 'amount'>, day: string): boolean {
  const days = Math.abs(daysSince(op_date, localNoon(day)));
  return days === 0 || (days < DAYS_APART && amount % ROUND_SUM !== 0);
}

/**
 * Of one transfer that was entered on the objects of two customers, the entry where nobody owed as much. More often it
 * is a fee, or both owe it, or one is told as an advance. What isn't in the books yet has no id.
 */
function paidAhead<Op extends Paid & {id?: string}>(db: Database, ofSum: readonly Op[]): Op | null {
  const [one, other, ...more] = ofSum;
  if (!one?.object_id || !other?.object_id || more.length > 0) return null;
  if (!mayBeOfDay(one, other.op_date) || one.amount % ROUND_ADVANCE === 0) return null;
  const paidBy = readPaid(db, [one.object_id, other.object_id]);
  const [ahead, ...both] = [one, other].filter(({id, amount, op_date, object_id}) => {
    const {owed} = paidBy(object_id!, op_date);
    return isWorthReminding(id ? -owed : amount - owed);
  });
  return ahead && both.length === 0 && !isToldAsAdvance(ahead) ? ahead : null;
}

/** A purchase or a crew's payout of that day and sum: its payment is told again as an expense. */
export function paidBefore(db: Database, {kind, amount, op_date}: CashInput): CashOp | null {
  if (kind !== 'out') return null;
  const payout = crewPayouts(db).find(paid => paid.date === op_date && paid.amount === amount);
  // It may stand there in parts.
  if (payout) return {...findRow(db, cashOps, payout.op)!, amount};
  const {op_date: date, purchase_id, deleted_at} = cashOps;
  const isBought = and(eq(date, op_date), isNotNull(purchase_id), isNull(deleted_at));
  const bought = db.select().from(cashOps).where(isBought).all();
  return bought.find(op => isToldFor(amount, op.amount)) ?? null;
}

/** What was spent already, where a receipt makes it anew: as one of its expenses, or all of it. */
export function spentBefore(
  db: Database,
  {doc_date, items, expenses = [], is_customer_supplied}: PurchaseInput,
): CashOp | null {
  if (is_customer_supplied) return null;
  const amounts = expenses.map(({amount}) => amount);
  const total = kopecks(totalToStore(items) + sumKopecks(amounts));
  const isNear = isNearDay(cashOps.op_date, doc_date, DAYS_APART - 1);
  const isSpent = and(isNear, eq(cashOps.kind, 'out'), isByHand);
  const near = db.select().from(cashOps).where(isSpent).all();
  const spent = near.filter(op => mayBeOfDay(op, doc_date));
  // «Прочее» is a helper's pay, and no material.
  const sumsFor = ({category}: CashOp) => (category === 'other' ? amounts : [total, ...amounts]);
  return spent.find(op => sumsFor(op).some(sum => isToldFor(op.amount, sum))) ?? null;
}

type ReadRepeated = (db: Database, since?: string) => RepeatedEntry[];

/**
 * Operations, purchases, payouts and works that stand in the books several times alike, as they do once two
 * devices have entered the same. What comes from the owner of a crew's object isn't the user's entry. What falsifies a
 * bill concerns whoever makes it, whichever devices have entered it.
 */
export const REPEATED_ENTRIES: readonly ReadRepeated[] = [
  db => repeatedPayments(db),
  (db, since) => {
    const isOther = ne(cashOps.category, 'customer_payment');
    const ops = opsByHand(db, and(isOther, isSince(cashOps.op_date, since)));
    return askedHere(db, repeatedOps(ops));
  },
  (db, since) => askedHere(db, repeatedPurchases(db, isSince(purchases.doc_date, since))),
  db => askedHere(db, repeatedPayouts(db)),
  (db, since) => repeatedWork(db, isSince(outputs.work_date, since)),
  (db, since) => linesOfBoth(db, {since}),
  (db, since) => repeatedTaking(db, since ? sql`created_at >= ${since}` : undefined),
];

const isSince = (column: SQLiteColumn, day?: string) => (day ? gte(column, day) : undefined);

/**
 * What this device has entered some of: of all years, or of the days since then. A payment counts in what the customer
 * owes, however old it is.
 */
export function repeatedEntries(db: Database, since?: string): RepeatedEntry[] {
  const entries = REPEATED_ENTRIES.flatMap(read => read(db, since));
  return askedHere(db, entries);
}

/** What one crew was paid at one time, over however many of its objects and reports it was spread. */
function crewPayouts(db: Database) {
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
): PaidBefore | undefined {
  const isOfDay = ({date, enteredAt}: PaidBefore) => {
    const enteredOn = bookDay(enteredAt);
    // Who enters the days of a week at once has paid on each of them.
    const isAgain = enteredOn > date ? day >= enteredOn : date > day;
    return date === day || (isAgain && Math.abs(daysSince(date, localNoon(day))) < DAYS_APART);
  };
  const paid = crewPayouts(db).find(
    paid => crews.includes(paid.crew) && paid.amount === total && isOfDay(paid),
  );
  if (paid) return paid;
  const {kind, op_date, amount} = cashOps;
  const isExpense = and(isByHand, eq(kind, 'out'));
  const isLike = and(isNearDay(op_date, day, DAYS_APART - 1), between(amount, ...aboutSum(total)));
  const spent = db
    .select()
    .from(cashOps)
    .where(and(isExpense, isLike))
    .orderBy(sql`abs(julianday(${op_date}) - julianday(${day}))`, sql`abs(${amount} - ${total})`)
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

export function repeatedPayouts(db: Database): RepeatedEntry[] {
  const alike = groupBy(crewPayouts(db), ({crew, date, amount}) => [crew, date, amount].join());
  return [...alike.values()]
    .filter(same => same.length > 1)
    .map(same => {
      const [{crew, date, amount, brigade}] = same;
      const name = brigade ? `Выплата бригаде «${brigade}»` : 'Выплата бригаде';
      const target = {screen: 'payouts'} as const;
      const records = same.map(({op}) => op);
      return {name, date, object_id: null, amount, times: same.length, crew, target, records};
    });
}

/** What falsifies a bill of the object: its work and material, and what the customer has paid. */
export const repeatedOn = (db: Database, objectId: string): RepeatedEntry[] => [
  ...repeatedWork(db, eq(outputs.object_id, objectId)),
  ...linesOfBoth(db, {objectId}),
  ...repeatedPayments(db, objectId),
  ...repeatedTaking(db, sql`place = ${objectId} AND screen = 'writeoff'`),
];

type OpByHand = Pick<CashOp, 'id' | 'kind' | keyof Paid>;

/**
 * By object, what was entered first before the others. To group them by each of the keys below takes the database
 * several times as long.
 */
function opsByHand(db: Database, which: SQL | undefined): OpByHand[] {
  const {id, op_date, object_id, kind, category, amount, note, created_at} = cashOps;
  const op = sql`json_object('id', ${id}, 'op_date', ${op_date}, 'object_id', ${object_id}, 'kind', ${kind},
    'category', ${category}, 'amount', ${amount}, 'note', ${note}) order by ${created_at}, ${id}`;
  return db
    .select({ops: packed<OpByHand>(op)})
    .from(cashOps)
    .where(and(isByHand, which))
    .groupBy(unindexed(object_id))
    .all()
    .flatMap(({ops}) => ops);
}

/** Of one customer, or of all. */
export function repeatedPayments(db: Database, objectId?: string): RepeatedEntry[] {
  const all = opsByHand(db, and(isCustomerPayment, isOwnObject(cashOps.object_id)));
  const isMeant = ({object_id}: Pick<RepeatedEntry, 'object_id'>) =>
    !objectId || object_id === objectId;
  const paid = all.filter(isMeant);
  const ofDay = [...repeatedOps(paid), ...paidOnTwoObjects(db, all).filter(isMeant)];
  return hadOtherDevice(db) ? [...ofDay, ...paidOtherwise(db, paid), ...paidInParts(paid)] : ofDay;
}

/** One payment that first went to the wrong object, or that two devices have entered on different ones. */
function paidOnTwoObjects(db: Database, paid: readonly OpByHand[]): RepeatedEntry[] {
  const onObjects = paid.filter(op => op.object_id);
  return [...groupBy(onObjects, op => op.amount).values()].flatMap(ofSum => {
    const ofDays = [...groupBy(ofSum, op => op.op_date).values()];
    const [ofDay = [], ...more] = ofDays.filter(same => same.length > 1);
    const both = ofSum.length === 2 ? ofSum : ofDay;
    const [one, other] = both;
    if (!one || !other || both.length > 2 || more.length > 0) return [];
    if (one.object_id === other.object_id) return [];
    // Two devices may have created the object, too, each by a name of its own.
    const isOfOne =
      one.op_date === other.op_date && hadOtherDevice(db) && isOfOneCustomer(db, one, other);
    const again = paidAhead(db, ofSum) ?? (isOfOne ? other : null);
    if (!again) return [];
    const {id, name} = findRow(db, objects, (again === one ? other : one).object_id!)!;
    const [firstDate, date] = [one.op_date, other.op_date].sort() as [string, string];
    return {
      ...{...repeatedAs(again, both), date, also: `на объекте «${name}»`, alsoOn: id},
      ...(firstDate !== date && {firstDate}),
    };
  });
}

/** The fewer, the rounder is the sum: whole roubles come before whole hundreds. */
const oddKopecks = ({amount}: Paid) => (amount % 1_00) * ROUND_SUM + (amount % ROUND_SUM);

/** One payment that two devices have entered under two days, or one of them in round figures. */
function paidOtherwise(db: Database, paid: readonly OpByHand[]): RepeatedEntry[] {
  const ofOneSum = groupBy(paid, ({object_id, amount}) => [object_id, amount].join());
  const ofOneDay = groupBy(paid, ({object_id, op_date}) => [object_id, op_date].join());
  return [...ofOneSum.values(), ...ofOneDay.values()].flatMap(both => {
    const [first, last, ...more] = both;
    if (!last || more.length > 0) return [];
    const [told, exact] = oddKopecks(first) < oddKopecks(last) ? [first, last] : [last, first];
    const {object_id, amount} = told;
    const [firstDate, date] = [told.op_date, exact.op_date].sort() as [string, string];
    const isRounded = amount !== exact.amount;
    const isOne = isRounded
      ? exact.amount % ROUND_SUM !== 0 && isToldFor(amount, exact.amount)
      : firstDate < date && date < dayFrom(firstDate, DAYS_APART);
    if (!isOne || isOtherAddress(told, exact) || mayComeAgain(db, object_id!, amount, 0)) return [];
    const how = isRounded ? {also: `без округления: ${formatRub(exact.amount)}`} : {firstDate};
    return {...repeatedAs(told, both), date, ...how};
  });
}

/** One transfer for several bills, which one device has entered as a whole and another one bill by bill. */
function paidInParts(paid: readonly OpByHand[]): RepeatedEntry[] {
  const ofDays = groupBy(paid, ({object_id, op_date}) => [object_id, op_date].join());
  return [...ofDays.values()].flatMap(ofDay => {
    const [whole, ...parts] = [...ofDay].sort((a, b) => b.amount - a.amount);
    const sums = parts.map(({amount}) => amount);
    if (!whole || parts.length < 2 || sumKopecks(sums) !== whole.amount) return [];
    const also = `частями: ${sums.map(formatRub).join(' и ')}`;
    return {...repeatedAs(whole, ofDay), times: 2, also};
  });
}

function repeatedOps(ops: readonly OpByHand[]): RepeatedEntry[] {
  const alike = groupBy(ops, ({op_date, object_id, kind, category, amount}) =>
    [op_date, object_id, kind, category, amount].join(),
  );
  return [...alike.values()]
    .filter(same => same.length > 1)
    .sort(([a], [b]) => (a.op_date < b.op_date ? -1 : 1))
    .map(same => repeatedAs(same.at(-1)!, same));
}

const repeatedAs = (
  {id, op_date: date, object_id, category, amount}: OpByHand,
  same: readonly OpByHand[],
): RepeatedEntry => ({
  ...{name: cashCategoryLabel(category), date, object_id, amount, times: same.length},
  target: {screen: 'payment', id},
  records: same.map(op => op.id),
});

/**
 * Purchases of the very same material for one sum: several of a day, or two that may be one, such as a receipt that was
 * typed again days later. What is bought alike more often, such as fuel, is a habit.
 */
function repeatedPurchases(db: Database, which: SQL | undefined): RepeatedEntry[] {
  const bought = readBought(db, isOneOf(purchases.id, soonAgainForOneSum(db, which)));
  const alike = groupBy(bought, one =>
    [one.object_id, one.is_customer_supplied, boughtKey(one)].join(),
  );
  return [...alike.values(), ...boughtByBoth(bought)].flatMap(same => {
    const [first, second, ...more] = same;
    const isPair = second && more.length === 0 && mayBeSame(first, second);
    const ofDay = same.filter(one =>
      same.some(other => other !== one && other.doc_date === one.doc_date && mayBeSame(one, other)),
    );
    const repeated = isPair ? [same] : [...groupBy(ofDay, ({doc_date}) => doc_date).values()];
    return repeated.map(ones => {
      const {doc_date: date, object_id, total: amount} = ones.at(-1)!;
      const [{doc_date: firstDate, object_id: firstPlace}] = ones;
      const {undoFirst, ...target} = superfluous(
        db,
        ones.map(one => one.id),
      );
      return {
        ...{name: 'Закупка', date, object_id, amount, times: ones.length, undoFirst},
        ...(firstDate !== date && {firstDate}),
        ...(!samePlace(firstPlace, object_id) && {
          also: firstPlace ? `на объекте «${findRow(db, objects, firstPlace)!.name}»` : 'на складе',
        }),
        target: {screen: 'purchase', ...target},
        records: ones.map(one => one.id),
      };
    });
  });
}

/** One purchase that two devices have entered under other names of new material, or for the warehouse and an object. */
function boughtByBoth<Known extends Purchase & Bought>(bought: readonly Known[]) {
  const pairsBy = (keyOf: (one: Known) => unknown[]) => {
    const alike = groupBy(bought, one =>
      [one.doc_date, one.is_customer_supplied, ...keyOf(one)].join(),
    );
    return [...alike.values()].filter(
      ([one, other, ...more]) => other && more.length === 0 && one.elsewhere !== other.elsewhere,
    );
  };
  const figuresOf = ({materials}: Known) => materials.map(({qty, amount}) => `${qty}:${amount}`);
  return [
    ...pairsBy(one => [one.object_id, ...figuresOf(one).sort()]).filter(
      ([one, other]) => boughtKey(one) !== boughtKey(other!),
    ),
    ...pairsBy(one => [one.supplier, boughtKey(one)]).filter(
      ([one, other]) => one.supplier && !samePlace(one.object_id, other!.object_id),
    ),
  ];
}

/** Sums that come once are most, and are passed over before any days are compared. */
function soonAgainForOneSum(db: Database, which: SQL | undefined): string[] {
  const {id, doc_date, object_id, total, is_customer_supplied} = purchases;
  const isOwn = or(eq(is_customer_supplied, false), isOwnObject(object_id));
  const day = sql`json_array(${id}, ${doc_date})`;
  return db
    .select({days: packed<[id: string, day: string]>(day)})
    .from(purchases)
    .where(and(which, isNull(purchases.deleted_at), isOwn))
    .groupBy(total, is_customer_supplied)
    .having(gt(sql`count(*)`, 1))
    .all()
    .flatMap(({days}) => {
      const ofOneSum = days.sort((a, b) => (a[1] < b[1] ? -1 : 1));
      const timeOf = (at: number) => Date.parse(ofOneSum[at]![1]);
      const isSoon = (at: number) => timeOf(at) - timeOf(at - 1) <= DAYS_APART * DAY_MS;
      return ofOneSum
        .filter((_, at) => (at > 0 && isSoon(at)) || (at + 1 < ofOneSum.length && isSoon(at + 1)))
        .map(([id]) => id);
    });
}
