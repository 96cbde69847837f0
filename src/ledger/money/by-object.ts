/*
 * Adds up money per object, either from pairs already in memory or by a grouped query over one of
 * four ledger tables. Both ways give a map in which an object without amounts has no entry, so a
 * reader has to supply the zero.
 */
import type {SQL} from 'drizzle-orm';
import {and, isNull, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {cashOps, materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {kopecks} from '#/domain';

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

/** What these of the live records come to. */
export function readSums(
  db: Database,
  table: typeof outputs | typeof writeoffs | typeof materialUses | typeof cashOps,
  amount: SQLiteColumn,
  which: SQL | undefined,
): SumByObject {
  // SQL puts null ids into one group, so what belongs to no object comes back under the key null.
  const sums = db
    .select({object: table.object_id, sum: sql<Money>`sum(${amount})`})
    .from(table)
    .where(and(which, isNull(table.deleted_at)))
    .groupBy(table.object_id)
    .all();
  return new Map(sums.map(({object, sum}) => [object, sum]));
}
