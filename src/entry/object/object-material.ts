import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materials} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {kopecks, nearestKopeck, sumKopecks} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {writeoffOwnCosts} from '#/ledger/crews/terms';
import type {UsedMaterial} from '#/ledger/money/used-material';
import {usedMaterial} from '#/ledger/money/used-material';
import type {StockLine} from '#/ledger/stock/warehouse';
import {objectStock} from '#/ledger/stock/warehouse';

export const objectMaterialCost = (db: Database, objectId: string) =>
  usedMaterial(db, {object_id: objectId});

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
  lines: readonly UsedMaterial[],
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
  // Rounded for each, as the warehouse does it.
  return prices.reduce((sum, {id, avg_price}) => sum + nearestKopeck(own.get(id)! * avg_price), 0);
}
