import type {SQL} from 'drizzle-orm';
import {and, between, gte, inArray, isNull, lt, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import type {Period} from '#/domain';
import {dayFrom, startOfDay} from '#/domain';
import {brigadeObjectIds} from '#/ledger/crews/links';
import type {SumByObject} from './by-object';
import {readSums, sumByObject} from './by-object';
import {writeoffOwnCosts} from '#/ledger/crews/own-material';

/**
 * The day for which a write-off counts lies within the period: that of the work, if it was for any. With a join all
 * write-offs would be read.
 */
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

/**
 * What the period's material cost: that written off, and the share of reusable material. On an
 * owner's object only what the crew member bears himself.
 */
export function materialCostByObject(db: Database, period: Period): SumByObject {
  const writtenOff = readSums(db, writeoffs, writeoffs.cost, isWrittenOffWithin(period));
  const ofCrew = [...brigadeObjectIds(db)].filter(id => writtenOff.has(id));
  if (ofCrew.length > 0) {
    const own = writeoffOwnCosts(db, ofCrew, isWrittenOffWithin(period));
    for (const id of ofCrew) writtenOff.set(id, own.get(id) ?? 0);
  }
  const used = readSums(db, materialUses, materialUses.cost, isUsedWithin(period));
  return sumByObject([...writtenOff, ...used]);
}

/** A use of a reusable material, which bears a share of its price. */
export const isUsedWithin = ({from, to}: Period): SQL => between(materialUses.use_date, from, to);
