/*
 * Answers the model's questions about a period: work done, material used and cash moved, for one
 * object or for all. Each exported function first passes its arguments through `checkedPeriod`,
 * then sums in kopecks and converts to rubles only for the answer. Totals are taken before lists
 * are cut short, so they can exceed the sum of the rows shown.
 */
import type {SQL} from 'drizzle-orm';
import {and, between, eq, isNull, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {cashOps, objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import type {Money, Period} from '#/domain';
import {DAY_MS, inRussian, isIsoDate, roundQty, sumKopecks} from '#/domain';
import {listCashOps} from '#/ledger/money/cash';
import {marginMaterial} from '#/ledger/money/margin';
import {usedMaterial} from '#/ledger/money/used-material';
import {objectNames} from '#/ledger/stock/place-names';
import {MOST_ROWS, namedObject, rubles} from './figures';

type PeriodArgs = Period & {object_id?: string | null};

const MOST_PERIOD_DAYS = 400;
const MOST_LISTED_DAYS = 62;

/**
 * Each use stands under a `groupBy`, so an empty period gives no rows rather than a null sum.
 */
const total = (column: SQLiteColumn) => sql<number>`sum(${column})`;

/**
 * Dates are checked for validity first, because the comparisons after it work on ISO strings,
 * whose alphabetical order is the order in time.
 */
function checkedPeriod(db: Database, {from, to, object_id}: PeriodArgs, today: string): Period {
  for (const date of [from, to]) {
    if (!isIsoDate(date)) throw new DomainError(`Такой даты нет: ${date}`);
  }
  if (from > to) throw new DomainError('Начало периода позже конца');
  if (to > today) throw new DomainError(`Будущих дат нет: сегодня ${today}`);
  // Dates without a time parse as UTC, so daylight saving cannot skew the difference. It leaves
  // out the first day: 2025-01-01 to 2026-02-05 is 400 and passes, a day more is refused.
  if (Date.parse(to) - Date.parse(from) > MOST_PERIOD_DAYS * DAY_MS) {
    throw new DomainError(`Период длиннее ${MOST_PERIOD_DAYS} дней — разбейте`);
  }
  if (object_id) namedObject(db, object_id);
  return {from, to};
}

/**
 * Drizzle's `and` skips an undefined condition, so without an object the query covers all of them.
 */
function isOfObject(column: SQLiteColumn, {object_id}: PeriodArgs): SQL | undefined {
  return object_id ? eq(column, object_id) : undefined;
}

function isWorkedWithin({from, to}: Period): SQL | undefined {
  return and(isNull(outputs.deleted_at), between(outputs.work_date, from, to));
}

/**
 * Sorts a copy; equal amounts go by name, which keeps the order stable between calls.
 */
function dearest<Row extends {name: string; amount: Money}>(rows: readonly Row[]): Row[] {
  return [...rows]
    .sort((a, b) => b.amount - a.amount || inRussian(a.name, b.name))
    .slice(0, MOST_ROWS);
}

function rublesOf(rows: readonly {amount: Money}[]): number {
  return rubles(sumKopecks(rows.map(row => row.amount)));
}

export function getOutputs(db: Database, args: PeriodArgs, today: string) {
  const period = checkedPeriod(db, args, today);
  const isCounted = and(isWorkedWithin(period), isOfObject(outputs.object_id, args));
  const days = db
    .select({date: outputs.work_date, amount: total(outputs.total)})
    .from(outputs)
    .where(isCounted)
    .groupBy(outputs.work_date)
    .orderBy(outputs.work_date)
    .all();
  // Grouped by the type of work, so the same work done on several objects becomes one row. Deleted
  // items are left out here, deleted outputs already by `isCounted`.
  const works = db
    .select({
      name: workTypes.name,
      unit: workTypes.unit,
      qty: total(outputItems.qty).mapWith(roundQty),
      amount: total(outputItems.amount),
    })
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(and(isCounted, isNull(outputItems.deleted_at)))
    .groupBy(workTypes.id)
    .all();
  return {
    period,
    total: rublesOf(days),
    by_work: dearest(works).map(work => ({...work, amount: rubles(work.amount)})),
    by_day: days.slice(-MOST_LISTED_DAYS).map(({date, amount}) => ({date, total: rubles(amount)})),
  };
}

/** The material of the margin: its write-offs count on the same days there, and add up to it with the rest. */
export function getMaterialUsage(db: Database, args: PeriodArgs, today: string) {
  const period = checkedPeriod(db, args, today);
  const used = usedMaterial(db, {...args, period});
  // Costs per object for the whole period; the object is picked out afterwards, and one without an
  // entry cost nothing.
  const costs = marginMaterial(db, period);
  const cost = args.object_id ? (costs.get(args.object_id) ?? 0) : sumKopecks([...costs.values()]);
  // On an owner's object a crew member bears more or less than he has written off.
  const byTerms = cost - sumKopecks(used.map(line => line.cost));
  // If the write-offs come to 1000 ₽ and the margin counts 1200 ₽, `by_owners_terms` is 200, so
  // that the parts add up to `total_cost`. It is left out when there is no difference. Tools are
  // listed apart, with their cost but no quantity.
  return {
    period,
    total_cost: rubles(cost),
    materials: used
      .filter(({reusable}) => !reusable)
      .slice(0, MOST_ROWS)
      .map(({name, unit, qty, customer_qty, cost}) => {
        return {name, unit, qty, from_customer: customer_qty, cost: rubles(cost)};
      }),
    tool_shares: used
      .filter(({reusable}) => reusable)
      .slice(0, MOST_ROWS)
      .map(({name, cost}) => ({name, cost: rubles(cost)})),
    ...(byTerms !== 0 && {by_owners_terms: rubles(byTerms)}),
  };
}

export function getCash(db: Database, args: PeriodArgs, today: string) {
  const period = checkedPeriod(db, args, today);
  // Summed in the database over the whole period, unlike `operations`, which stops at `MOST_ROWS`.
  const sums = db
    .select({kind: cashOps.kind, category: cashOps.category, amount: total(cashOps.amount)})
    .from(cashOps)
    .where(
      and(
        isNull(cashOps.deleted_at),
        between(cashOps.op_date, period.from, period.to),
        isOfObject(cashOps.object_id, args),
      ),
    )
    .groupBy(cashOps.kind, cashOps.category)
    .all();
  const names = objectNames(db);
  return {
    period,
    cash_in: rublesOf(sums.filter(sum => sum.kind === 'in')),
    cash_out: rublesOf(sums.filter(sum => sum.kind === 'out')),
    by_category: sums.map(sum => ({...sum, amount: rubles(sum.amount)})),
    operations: listCashOps(db, {objectId: args.object_id, period}, MOST_ROWS).map(op => ({
      date: op.op_date,
      kind: op.kind,
      category: op.category,
      amount: rubles(op.amount),
      object: (op.object_id && names.get(op.object_id)) ?? null,
    })),
  };
}
