import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {and, count, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import type {Money, Period, Quantity} from '#/domain';
import {inRussian, roundQty} from '#/domain';
import {MATERIAL_GONE} from '#/ledger/labels';
import {boughtAmong} from '#/ledger/stock/bought';
import {isUsedWithin, isWrittenOffWithin} from './material-cost';

/** What was used of one material, and what that cost. */
export interface UsedMaterial {
  material_id: string;
  name: string;
  unit: string;
  /** None for a tool: it is used, not used up. */
  qty: Quantity | null;
  customer_qty: Quantity;
  cost: Money;
  /** How many write-offs or uses it is the sum of. */
  entries: number;
  reusable: boolean;
}

interface Where {
  /** Everywhere, if it is left out. */
  object_id?: string | null;
  /** Ever, if it is left out. */
  period?: Period;
}

const total = (column: SQLiteColumn) => sql<number>`sum(${column})`;

/** The dearest first. A material that was both written off and used has two lines. */
export function usedMaterial(db: Database, {object_id, period}: Where): UsedMaterial[] {
  const isThere = (column: SQLiteColumn) => (object_id ? eq(column, object_id) : undefined);
  const card = {
    name: sql<string>`coalesce(${materials.name}, ${MATERIAL_GONE})`,
    unit: sql<string>`coalesce(${materials.unit}, '')`,
  };
  const writtenOff = db
    .select({
      ...card,
      material_id: writeoffs.material_id,
      qty: total(writeoffs.qty).mapWith(roundQty),
      customer_qty: total(writeoffs.customer_qty).mapWith(roundQty),
      cost: total(writeoffs.cost),
      entries: count(),
    })
    .from(writeoffs)
    .leftJoin(materials, eq(materials.id, writeoffs.material_id))
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        isThere(writeoffs.object_id),
        isNull(writeoffs.deleted_at),
        // Holds for a write-off without an output, too.
        isNull(outputs.deleted_at),
        period && isWrittenOffWithin(period),
      ),
    )
    .groupBy(writeoffs.material_id)
    .all();
  const used = db
    .select({
      ...card,
      material_id: materialUses.material_id,
      cost: total(materialUses.cost),
      entries: count(),
    })
    .from(materialUses)
    .leftJoin(materials, eq(materials.id, materialUses.material_id))
    .where(
      and(
        isThere(materialUses.object_id),
        isNull(materialUses.deleted_at),
        period && isUsedWithin(period),
      ),
    )
    .groupBy(materialUses.material_id)
    .all();
  return [
    ...writtenOff.map(line => ({...line, reusable: false})),
    ...used.map(line => ({...line, qty: null, customer_qty: 0, reusable: true})),
  ].sort((a, b) => b.cost - a.cost || inRussian(a.name, b.name));
}

/** What was used on the object though it was never bought: its first receipt, and so its price, is still to come. */
export function unpricedMaterial(db: Database, object_id: string, period?: Period): UsedMaterial[] {
  const free = usedMaterial(db, {object_id, period}).filter(
    ({cost, qty, customer_qty}) => cost === 0 && (qty === null || qty > customer_qty),
  );
  const ids = free.map(line => line.material_id);
  const isBought = boughtAmong(db, ids);
  return free.filter(line => !isBought.has(line.material_id));
}
