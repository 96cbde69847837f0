import type {SQL} from 'drizzle-orm';
import {and, between, gte, inArray, isNull, lt, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import type {Money, Period} from '#/domain';
import {dayFrom, kopecks, startOfDay} from '#/domain';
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

/** The day for which a write-off counts lies within the period. With a join all write-offs would be read. */
export function isWrittenOffWithin({from, to}: Period): SQL | undefined {
  const {output_id, for_date, created_at} = writeoffs;
  const worked = sql`(select ${outputs.id} from ${outputs}
    where ${isNull(outputs.deleted_at)} and ${between(outputs.work_date, from, to)})`;
  // One index answers each of the three.
  return or(
    inArray(output_id, worked),
    and(isNull(output_id), between(for_date, from, to)),
    and(
      isNull(output_id),
      sql`coalesce(${for_date}, '') = ''`,
      gte(created_at, startOfDay(from)),
      lt(created_at, startOfDay(dayFrom(to, 1))),
    ),
  );
}

/** Material written off with an output counts on the day of the work. */
function writeoffCostByObject(db: Database, period: Period): SumByObject {
  const costs = db
    .select({object: writeoffs.object_id, cost: sql<Money>`sum(${writeoffs.cost})`})
    .from(writeoffs)
    .where(and(isNull(writeoffs.deleted_at), isWrittenOffWithin(period)))
    .groupBy(writeoffs.object_id)
    .all();
  return sumByObject(costs.map(row => [row.object, row.cost]));
}

/**
 * What the period's material cost: that written off, and the share of reusable material. On an
 * owner's object only what the crew member bears himself.
 */
export function materialCostByObject(db: Database, period: Period): SumByObject {
  const writtenOff = writeoffCostByObject(db, period);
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
