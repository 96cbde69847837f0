import type {SQL} from 'drizzle-orm';
import {and, between, eq, gte, inArray, isNull, lt, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import type {Money, Period} from '#/domain';
import {kopecks} from '#/domain';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {writeoffOwnCosts} from '#/ledger/crews/terms';

/** Null holds what belongs to no object. */
export type SumByObject = Map<string | null, Money>;

export function sumByObject(
  amounts: Iterable<readonly [objectId: string | null, amount: Money]>,
): SumByObject {
  const sums: SumByObject = new Map();
  for (const [objectId, amount] of amounts) {
    sums.set(objectId, kopecks((sums.get(objectId) ?? 0) + amount));
  }
  return sums;
}

/** The moment at which the local day begins, as timestamps are stored. */
function startOfDay(date: string, daysLater = 0): string {
  const [year = 0, month = 1, day = 1] = date.split('-').map(Number);
  return new Date(year, month - 1, day + daysLater).toISOString();
}

/** `writeoffDay` within the period, for write-offs without an output. */
function isFreeWithin({from, to}: Period): SQL | undefined {
  return and(
    isNull(writeoffs.output_id),
    or(
      between(writeoffs.for_date, from, to),
      and(
        sql`coalesce(${writeoffs.for_date}, '') = ''`,
        gte(writeoffs.created_at, startOfDay(from)),
        lt(writeoffs.created_at, startOfDay(to, 1)),
      ),
    ),
  );
}

/** The day for which a write-off counts lies within the period. With a join all write-offs would be read. */
export function isWrittenOffWithin(period: Period): SQL | undefined {
  const worked = sql`(select ${outputs.id} from ${outputs}
    where ${between(outputs.work_date, period.from, period.to)})`;
  return or(inArray(writeoffs.output_id, worked), isFreeWithin(period));
}

/** Write-offs without an output, for each period. No index knows their days: all are read, but once. */
export function freeWriteoffCosts(db: Database, periods: readonly Period[]): SumByObject[] {
  const within = periods.map(isFreeWithin);
  const costs = within.map(is => sql<Money | null>`sum(${writeoffs.cost}) filter (where ${is})`);
  const rows = db
    .select({object: writeoffs.object_id, costs: Object.fromEntries(costs.entries())})
    .from(writeoffs)
    .where(and(isNull(writeoffs.output_id), isNull(writeoffs.deleted_at), or(...within)))
    .groupBy(writeoffs.object_id)
    .all();
  return periods.map((_, index) =>
    sumByObject(
      rows.flatMap(({object, costs: {[index]: cost = null}}) =>
        cost === null ? [] : [[object, cost] as const],
      ),
    ),
  );
}

/** Material written off with an output counts on the day of the work. */
function writeoffCostByObject(db: Database, period: Period, free: SumByObject): SumByObject {
  const cost = sql<Money>`sum(${writeoffs.cost})`;
  const withOutputs = db
    .select({object: writeoffs.object_id, cost})
    .from(outputs)
    .innerJoin(writeoffs, eq(writeoffs.output_id, outputs.id))
    .where(
      and(
        isNull(outputs.deleted_at),
        between(outputs.work_date, period.from, period.to),
        isNull(writeoffs.deleted_at),
      ),
    )
    .groupBy(writeoffs.object_id)
    .all();
  return sumByObject([...withOutputs.map(row => [row.object, row.cost] as const), ...free]);
}

/**
 * What the period's material cost: that written off, and the share of reusable material. On an
 * owner's object only what the crew member bears himself.
 */
export function materialCostByObject(
  db: Database,
  period: Period,
  free = freeWriteoffCosts(db, [period])[0]!,
): SumByObject {
  const writtenOff = writeoffCostByObject(db, period, free);
  const ofCrew = [...brigadeObjectIds(db)].filter(id => writtenOff.has(id));
  if (ofCrew.length > 0) {
    const own = writeoffOwnCosts(db, ofCrew, isWrittenOffWithin(period));
    for (const id of ofCrew) writtenOff.set(id, own.get(id) ?? 0);
  }
  return sumByObject([...writtenOff, ...useCostByObject(db, period)]);
}

/** A use of a reusable material, which bears a share of its price. */
export function isUsedWithin({from, to}: Period): SQL | undefined {
  return and(isNull(materialUses.deleted_at), between(materialUses.use_date, from, to));
}

function useCostByObject(db: Database, period: Period): SumByObject {
  const used = db
    .select({object: materialUses.object_id, cost: sql<Money>`sum(${materialUses.cost})`})
    .from(materialUses)
    .where(isUsedWithin(period))
    .groupBy(materialUses.object_id)
    .all();
  return sumByObject(used.map(row => [row.object, row.cost]));
}
