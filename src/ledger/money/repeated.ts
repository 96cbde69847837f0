import type {SQL} from 'drizzle-orm';
import {and, eq, gt, gte, isNull, ne, or, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {packed} from '#/db/packed';
import {cashOps, objects, outputs, purchases} from '#/db/schema/ledger';
import {teamVersions} from '#/db/schema/team';
import {unindexed} from '#/db/unindexed';
import type {RepeatedEntry} from '#/domain';
import {
  DAY_MS,
  dayFrom,
  formatRub,
  groupBy,
  isAboutSum,
  isWorthReminding,
  sumKopecks,
} from '#/domain';
import {DAYS_APART, readBought} from '#/ledger/buying/booked-before';
import {superfluous} from '#/ledger/buying/purchase-edits';
import type {Purchase} from '#/ledger/buying/purchases';
import {paidWithPurchases} from '#/ledger/buying/purchases';
import type {Bought} from '#/ledger/buying/same-purchase';
import {boughtKey, mayBeSame} from '#/ledger/buying/same-purchase';
import {isOwnObject} from '#/ledger/crews/links';
import {linesOfBoth} from '#/ledger/entered-by-both';
import {askedHere, enteredElsewhere} from '#/ledger/entered-elsewhere';
import {cashCategoryLabel} from '#/ledger/labels';
import {repeatedWork} from '#/ledger/output/recorded-work';
import {takenByBothNorms} from '#/ledger/output/taken-by-both-norms';
import {hadOtherDevice} from '#/ledger/stock/elsewhere';
import {samePlace} from '#/ledger/stock/places';
import {repeatedTaking} from '#/ledger/stock/taken-twice';
import type {CashOp} from './cash';
import {isCustomerPayment} from './cash';
import type {Paid} from './paid-before';
import {
  ROUND_SUM,
  crewPayouts,
  isByHand,
  isOfOneCustomer,
  isOtherAddress,
  mayComeAgain,
  paidAhead,
} from './paid-before';
import {isToldAsAdvance, readPaid} from './refunds';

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
    // Each purchase has its own delivery.
    const isOfPurchases = ({date, records}: RepeatedEntry) => {
      const bought = paidWithPurchases(db, date);
      return records?.every(id => bought.includes(id));
    };
    return askedHere(db, repeatedOps(ops)).filter(entry => !isOfPurchases(entry));
  },
  (db, since) => askedHere(db, repeatedPurchases(db, isSince(purchases.doc_date, since))),
  db => askedHere(db, repeatedPayouts(db)),
  (db, since) => repeatedWork(db, isSince(outputs.work_date, since)),
  (db, since) => linesOfBoth(db, {since}),
  (db, since) => askedHere(db, takenByBothNorms(db, {since})),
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
  ...takenByBothNorms(db, {objectId}),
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
  return hadOtherDevice(db)
    ? [...ofDay, ...paidOtherwise(db, paid), ...paidInParts(db, paid)]
    : ofDay;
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
      ? exact.amount % ROUND_SUM !== 0 && isAboutSum(amount, exact.amount)
      : firstDate < date && date < dayFrom(firstDate, DAYS_APART);
    if (!isOne || isOtherAddress(told, exact) || mayComeAgain(db, object_id!, amount, 0)) return [];
    const how = isRounded ? {also: `без округления: ${formatRub(exact.amount)}`} : {firstDate};
    return {...repeatedAs(told, both), date, ...how};
  });
}

/**
 * What one device has entered as a whole, and another one in parts: one transfer for several bills, or all that the
 * customer owed, of which one of two partners has entered only what he got himself.
 */
function paidInParts(db: Database, paid: readonly OpByHand[]): RepeatedEntry[] {
  const ofDays = groupBy(paid, ({object_id, op_date}) => [object_id, op_date].join());
  return [...ofDays.values()].flatMap(ofDay => {
    const [whole, part, ...more] = [...ofDay].sort((a, b) => b.amount - a.amount);
    if (!whole || !part) return [];
    if (more.length === 0) {
      const also = `внутри оплаты ${formatRub(whole.amount)}`;
      return isPaidWithin(db, whole, part) ? {...repeatedAs(part, ofDay), also} : [];
    }
    const sums = [part, ...more].map(({amount}) => amount);
    if (sumKopecks(sums) !== whole.amount) return [];
    const also = `частями: ${sums.map(formatRub).join(' и ')}`;
    return {...repeatedAs(whole, ofDay), times: 2, also};
  });
}

/** Without the part, the whole has paid just what was owed. One device would enter both only for an advance beside it. */
function isPaidWithin(db: Database, whole: OpByHand, part: OpByHand): boolean {
  const {object_id, op_date, amount} = part;
  if (!object_id || isAboutSum(amount, whole.amount) || isToldAsAdvance(part)) return false;
  const isOfBoth = isOneOf(teamVersions.record_id, [whole.id, part.id]);
  if (enteredElsewhere(db, ['cash_ops'], isOfBoth).all().length !== 1) return false;
  const {owed, billed} = readPaid(db, [object_id])(object_id, op_date);
  return [owed, billed].some(left => !isWorthReminding(Math.abs(left + amount)));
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
