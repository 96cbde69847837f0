import {and, between, eq, isNull, or, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {packed} from '#/db/packed';
import {materials, materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Money, Period, Quantity} from '#/domain';
import {isWithin, localDay} from '#/domain';

export interface PeriodWriteoff {
  id: string;
  /** The record of work that used it. */
  output_id: string | null;
  /** The material. */
  source_id: string;
  name: string;
  unit: string;
  qty: Quantity;
  /** The customer's part of it, which he is never billed. */
  customer_qty: Quantity;
  cost: Money;
  /** What the material costs on average today. */
  avg_price: Money;
  from_report: boolean;
  is_reusable: boolean;
  /** The day on which it counts. */
  date: string;
  /** When it was entered, whatever was corrected since. */
  recorded_at: string;
}

/**
 * Material used on the object in the period, as written. What was written off for work counts on
 * the day of the work, and not at all once the work is deleted.
 */
export function periodWriteoffs(db: Database, objectId: string, period: Period): PeriodWriteoff[] {
  const day = sql`coalesce(${outputs.work_date}, nullif(${writeoffs.for_date}, ''))`;
  const isSet = (flag: SQLiteColumn) => sql`iif(${flag}, json('true'), json('false'))`;
  const writeoff = sql`json_object(
    'id', ${writeoffs.id}, 'output_id', ${writeoffs.output_id}, 'source_id', ${materials.id}, 'name', ${materials.name}, 'unit', ${materials.unit},
    'qty', ${writeoffs.qty}, 'customer_qty', ${writeoffs.customer_qty}, 'cost', ${writeoffs.cost},
    'avg_price', ${materials.avg_price}, 'from_report', ${isSet(writeoffs.from_report)},
    'is_reusable', ${isSet(materials.is_reusable)}, 'date', coalesce(${day}, ${writeoffs.created_at}),
    'recorded_at', coalesce(${writeoffs.entered_at}, ${writeoffs.created_at})
  ) order by ${storageOrder(writeoffs)}`;
  const [found] = db
    .select({all: packed<PeriodWriteoff>(writeoff)})
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        eq(writeoffs.object_id, objectId),
        isNull(writeoffs.deleted_at),
        isNull(outputs.deleted_at),
        // Only the phone knows on which of its days a moment fell.
        or(isNull(day), between(day, period.from, period.to)),
      ),
    )
    .all();
  return found!.all
    .map(one => (one.date.includes('T') ? {...one, date: localDay(one.date)} : one))
    .filter(({date}) => isWithin(date, period));
}

/** For queries over the uses of tools. */
export const isUseOf = (objectId: string, {from, to}: Period) =>
  and(
    eq(materialUses.object_id, objectId),
    isNull(materialUses.deleted_at),
    between(materialUses.use_date, from, to),
  );
