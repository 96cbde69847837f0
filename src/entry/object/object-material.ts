import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materials, materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import type {Money, Quantity} from '#/domain';
import {inRussian, kopecks, nearestKopeck, roundQty, sumKopecks} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {reserveOf} from '#/ledger/crews/reserve';
import {writeoffOwnCosts} from '#/ledger/crews/terms';
import type {StockLine} from '#/ledger/stock/warehouse';
import {objectStock} from '#/ledger/stock/warehouse';

/** What one material has cost the object. */
export interface MaterialCostLine {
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

/** The dearest first. A material that was both written off and used has two lines. */
export function objectMaterialCost(db: Database, objectId: string): MaterialCostLine[] {
  const material = {name: materials.name, unit: materials.unit};
  const writtenOff = db
    .select({
      material_id: writeoffs.material_id,
      qty: writeoffs.qty,
      customer_qty: writeoffs.customer_qty,
      cost: writeoffs.cost,
      ...material,
    })
    .from(writeoffs)
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .leftJoin(materials, eq(materials.id, writeoffs.material_id))
    .where(
      and(
        eq(writeoffs.object_id, objectId),
        isNull(writeoffs.deleted_at),
        // Holds for a write-off without an output, too.
        isNull(outputs.deleted_at),
      ),
    )
    .all();
  const used = db
    .select({material_id: materialUses.material_id, cost: materialUses.cost, ...material})
    .from(materialUses)
    .leftJoin(materials, eq(materials.id, materialUses.material_id))
    .where(and(eq(materialUses.object_id, objectId), isNull(materialUses.deleted_at)))
    .all();

  const lines = new Map<string, MaterialCostLine>();
  const add = (
    {material_id, name, unit, cost}: (typeof used)[number],
    amount: {qty: Quantity; customer_qty: Quantity} | null,
  ) => {
    const key = amount ? material_id : `use:${material_id}`;
    const sum = lines.get(key);
    lines.set(key, {
      material_id,
      name: name ?? 'материал удалён',
      unit: unit ?? '',
      qty: amount && roundQty((sum?.qty ?? 0) + amount.qty),
      customer_qty: roundQty((sum?.customer_qty ?? 0) + (amount?.customer_qty ?? 0)),
      cost: kopecks((sum?.cost ?? 0) + cost),
      entries: (sum?.entries ?? 0) + 1,
      reusable: !amount,
    });
  };
  for (const writeoff of writtenOff) add(writeoff, writeoff);
  for (const use of used) add(use, null);
  return [...lines.values()].sort((a, b) => b.cost - a.cost || inRussian(a.name, b.name));
}

/** What parts the material in a crew member's margin from what he has written off, by his owner's terms. */
export interface OwnersShare {
  /** Written off at the owner's expense. */
  covered: Money;
  /** Purchases that the owner has paid back: they are in the revenue, too. */
  repaid: Money;
}

/** `total` is the material in the margin. None on the user's own object. */
export function ownersShare(
  db: Database,
  objectId: string,
  lines: readonly MaterialCostLine[],
  total: Money,
): OwnersShare | null {
  if (!isBrigadeObject(db, objectId)) return null;
  const own = writeoffOwnCosts(db, [objectId]).get(objectId) ?? 0;
  const costOf = (reusable: boolean) =>
    sumKopecks(lines.filter(line => line.reusable === reusable).map(({cost}) => cost));
  return {
    covered: kopecks(costOf(false) - own),
    repaid: kopecks(total - own - costOf(true)),
  };
}

/** What can leave the object: nothing leaves an owner's that the user works on, nor what a crew holds. */
export function movableStock(
  db: Database,
  objectId: string,
  stock: readonly StockLine[],
): StockLine[] {
  if (isBrigadeObject(db, objectId)) return [];
  const free = ({own, material_id}: StockLine) =>
    own > 0 ? roundQty(own - reserveOf(db, objectId, material_id).own) : 0;
  return stock.map(line => ({...line, own: free(line)})).filter(({own}) => own > 0);
}

/** What the user's own material on the object cost, by average prices; however much that is. */
export function objectStockValue(
  db: Database,
  objectId: string,
  stock: readonly StockLine[] = objectStock(db, objectId),
): Money {
  const own = new Map(stock.map(line => [line.material_id, Math.max(0, line.own)]));
  const prices = db
    .select({id: materials.id, avg_price: materials.avg_price})
    .from(materials)
    .where(isOneOf(materials.id, [...own.keys()]))
    .all();
  return nearestKopeck(prices.reduce((sum, {id, avg_price}) => sum + own.get(id)! * avg_price, 0));
}
