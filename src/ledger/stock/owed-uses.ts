/*
 * Traces a negative warehouse balance back to the write-offs that caused it. One query pairs each
 * material the warehouse owes with its uses on objects, latest first, and a running debt per
 * material is then spent on them in that order. Uses reached after the debt is spent were covered
 * and drop out.
 */
import {and, desc, eq, isNotNull, isNull, lt, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, materialStock, outputs, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {roundQty, writeoffDay} from '#/domain';

export interface OwedUse {
  id: string;
  output_id: string | null;
  object_id: string;
  material_id: string;
  name: string;
  unit: string;
  qty: Quantity;
  /** What of it was nowhere. */
  lacking: Quantity;
  day: string;
}

/**
 * What was written off on objects though it lay neither there nor in the warehouse, the latest first: another
 * material may have been used, or some that lies on another object.
 */
export function owedUses(db: Database): OwedUse[] {
  const entered = sql`coalesce(${writeoffs.entered_at}, ${writeoffs.created_at})`;
  // What the write-off had to draw from the warehouse, after the customer's share and the object's
  // own stock.
  const asked = sql`${writeoffs.qty} - ${writeoffs.customer_qty} - ${writeoffs.object_own_qty}`;
  const uses = db
    .select({
      id: writeoffs.id,
      output_id: writeoffs.output_id,
      object_id: sql<string>`${writeoffs.object_id}`,
      material_id: writeoffs.material_id,
      name: materials.name,
      unit: materials.unit,
      qty: writeoffs.qty,
      asked: asked.mapWith(roundQty),
      left: sql`${materialStock.own_qty}`.mapWith(roundQty),
      work_date: outputs.work_date,
      for_date: writeoffs.for_date,
      created_at: writeoffs.created_at,
    })
    .from(materialStock)
    .innerJoin(writeoffs, eq(writeoffs.material_id, materialStock.material_id))
    .innerJoin(materials, eq(materials.id, materialStock.material_id))
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        isNull(materialStock.object_id),
        isNull(materialStock.deleted_at),
        lt(materialStock.own_qty, 0),
        isNotNull(writeoffs.object_id),
        isNull(writeoffs.deleted_at),
        eq(writeoffs.elsewhere, false),
        sql`${asked} > 0`,
      ),
    )
    .orderBy(desc(entered))
    .all();
  // Rows of one material repeat the same warehouse balance, so duplicate keys are harmless; the
  // sign is turned to make the debt positive.
  const owed = new Map(uses.map(({material_id, left}) => [material_id, -left]));
  return uses.flatMap(({asked, left: _, work_date, for_date, created_at, ...use}) => {
    // With a debt of 5 and uses of 3, 4 and 2 from the latest back, the first lacks 3, the second
    // 2, and the third finds -2 open and is left out. This needs the descending order of the
    // query.
    const open = owed.get(use.material_id)!;
    owed.set(use.material_id, roundQty(open - asked));
    if (open <= 0) return [];
    const day = work_date ?? writeoffDay({for_date, created_at});
    return {...use, day, lacking: Math.min(asked, open)};
  });
}
