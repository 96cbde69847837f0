import type {SQL} from 'drizzle-orm';
import {and, asc, eq, gt, isNull, ne, or, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {cashOps, purchaseItems, purchases} from '#/db/schema/ledger';
import {teamPayouts} from '#/db/schema/team';
import type {Money, RepeatedEntry} from '#/domain';
import {groupBy} from '#/domain';
import {isOwnObject} from '#/ledger/crews/links';
import {cashCategoryLabel} from '#/ledger/labels';
import {repeatedWork} from '#/ledger/output/recorded-work';
import type {CashInput, CashOp} from './cash';

/** Not what a purchase or a crew's payout has entered: two crews may get the same on one day. */
const isByHand = and(
  isNull(cashOps.deleted_at),
  isNull(cashOps.purchase_id),
  ne(cashOps.category, 'brigade_payout'),
);

/** An operation that stands in the books already with the same day, object, sum and kind. */
export function opLike(db: Database, input: CashInput): CashOp | null {
  const {kind, category, amount, op_date, object_id = null} = input;
  const isLike = and(
    eq(cashOps.op_date, op_date),
    eq(cashOps.kind, kind),
    eq(cashOps.category, category),
    eq(cashOps.amount, amount),
    sql`${cashOps.object_id} is ${object_id}`,
  );
  const [op] = db
    .select()
    .from(cashOps)
    .where(and(isLike, isByHand))
    .orderBy(asc(cashOps.created_at))
    .limit(1)
    .all();
  return op ?? null;
}

/**
 * Operations, purchases, payouts and works that stand in the books several times alike, as they do once two
 * devices have entered the same. What comes from the owner of a crew's object isn't the user's entry.
 */
export const REPEATED_ENTRIES: readonly ((db: Database) => RepeatedEntry[])[] = [
  repeatedOps,
  repeatedPurchases,
  retypedPurchases,
  repeatedPayouts,
  repeatedWork,
];

export function repeatedEntries(db: Database): RepeatedEntry[] {
  return REPEATED_ENTRIES.flatMap(read => read(db));
}

/** What one crew was paid at one time, over however many of its objects and reports it was spread. */
function crewPayouts(db: Database) {
  const {id, batch_id, member_id: crew, brigade, pay_date: date, amount, created_at} = teamPayouts;
  return db
    .select({
      ...{crew, brigade, date},
      amount: sql<Money>`sum(${amount})`,
      enteredAt: sql<string>`min(${created_at})`,
    })
    .from(teamPayouts)
    .innerJoin(cashOps, eq(cashOps.id, teamPayouts.cash_op_id))
    .where(isNull(cashOps.deleted_at))
    .groupBy(crew, date, sql`coalesce(${batch_id}, ${id})`)
    .all();
}

/** When one of these crews was paid this sum for the day already. */
export function payoutLike(
  db: Database,
  crews: readonly string[],
  day: string,
  total: Money,
): string | undefined {
  return crewPayouts(db).find(
    ({crew, date, amount}) => crews.includes(crew) && date === day && amount === total,
  )?.enteredAt;
}

function repeatedPayouts(db: Database): RepeatedEntry[] {
  const alike = groupBy(crewPayouts(db), ({crew, date, amount}) => [crew, date, amount].join());
  return [...alike.values()]
    .filter(same => same.length > 1)
    .map(same => {
      const [{crew, date, amount, brigade}] = same;
      const name = brigade ? `Выплата бригаде «${brigade}»` : 'Выплата бригаде';
      const target = {screen: 'payouts'} as const;
      return {name, date, object_id: null, amount, times: same.length, crew, target};
    });
}

function repeatedOps(db: Database) {
  const {op_date: date, object_id, kind, category, amount} = cashOps;
  return db
    .select({date, object_id, category, amount, ids: idsOf(cashOps)})
    .from(cashOps)
    .where(and(isByHand, or(ne(category, 'customer_payment'), isOwnObject(object_id))))
    .groupBy(date, object_id, kind, category, amount)
    .having(isRepeated)
    .all()
    .map(({ids, ...op}) => ({
      ...op,
      name: cashCategoryLabel(op.category),
      times: ids.length,
      target: {screen: 'payment', id: ids.at(-1)!} as const,
    }));
}

function repeatedPurchases(db: Database) {
  const {doc_date: date, object_id, total: amount, is_customer_supplied} = purchases;
  const ofOneSum = db
    .select({date, object_id, amount, is_customer_supplied, ids: idsOf(purchases)})
    .from(purchases)
    .where(
      and(
        isNull(purchases.deleted_at),
        or(eq(is_customer_supplied, false), isOwnObject(object_id)),
      ),
    )
    .groupBy(date, object_id, amount, is_customer_supplied)
    .having(isRepeated)
    .all();
  const ids = ofOneSum.flatMap(group => group.ids);
  const linesOf = purchaseLines(db, ids);
  return ofOneSum.flatMap(({ids, ...purchase}) =>
    [...groupBy(ids, id => linesOf.get(id)).values()]
      .filter(same => same.length > 1)
      .map(same => ({
        ...purchase,
        name: 'Закупка',
        times: same.length,
        target: {
          screen: 'purchase',
          id: same.at(-1)!,
          object_id: purchase.object_id,
        } as const,
      })),
  );
}

function purchaseLines(db: Database, ids: readonly string[]): Map<string, string> {
  if (ids.length === 0) return new Map();
  const {purchase_id, material_id, qty, price} = purchaseItems;
  const line = sql`${material_id} || ' ' || ${qty} || ' ' || ${price}`;
  const rows = db
    .select({id: purchase_id, lines: sql<string>`json_group_array(${line} order by ${line})`})
    .from(purchaseItems)
    .where(and(isOneOf(purchase_id, ids), isNull(purchaseItems.deleted_at)))
    .groupBy(purchase_id)
    .all();
  return new Map(rows.map(({id, lines}) => [id, lines]));
}

const DAYS_TO_RETYPE = 7;

/**
 * A receipt that was typed again days later, under another date. What is bought alike more often, such as fuel,
 * is a habit.
 */
function retypedPurchases(db: Database): RepeatedEntry[] {
  const {doc_date, object_id, total: amount, is_customer_supplied, photo_uri} = purchases;
  const daysBetween = sql`julianday(max(${doc_date})) - julianday(min(${doc_date}))`;
  const pairs = db
    .select({
      ...{object_id, amount, ids: idsOf(purchases)},
      date: sql<string>`max(${doc_date})`,
      firstDate: sql<string>`min(${doc_date})`,
    })
    .from(purchases)
    .where(and(isNull(purchases.deleted_at), eq(is_customer_supplied, false), gt(amount, 0)))
    .groupBy(object_id, amount)
    // Two papers are two purchases.
    .having(
      sql`count(*) = 2 and count(${photo_uri}) < 2 and ${daysBetween} between 1 and ${DAYS_TO_RETYPE}`,
    )
    .all();
  const linesOf = purchaseLines(
    db,
    pairs.flatMap(({ids}) => ids),
  );
  return pairs
    .filter(({ids: [first, last]}) => linesOf.get(first!) === linesOf.get(last!))
    .map(({ids, ...purchase}) => ({
      ...purchase,
      name: 'Закупка',
      times: 2,
      target: {screen: 'purchase', id: ids.at(-1)!, object_id: purchase.object_id},
    }));
}

const isRepeated: SQL = gt(sql`count(*)`, 1);

/** Of a group, as they were entered. */
function idsOf({id, created_at}: {id: SQLiteColumn; created_at: SQLiteColumn}) {
  const list = sql`json_group_array(${id} order by ${created_at}, ${id})`;
  return list.mapWith((text: string) => JSON.parse(text) as string[]);
}
