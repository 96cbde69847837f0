import type {Money, Quantity, WriteoffAllocation} from '#/domain';
import {formatQty, qtyWithUnit, roundQty} from '#/domain';
import type {PlaceQty} from './places';

/** A material as the place of the write-off sees it. */
export interface WriteoffMaterial {
  id: string;
  name: string;
  unit: string;
  avg_price: Money;
  is_reusable: boolean;
  /** What the place can give: on an object with the warehouse behind it, else the whole stock. */
  stock_qty: Quantity;
  customer_on_object?: Quantity;
  /** A crew object has no warehouse behind it. */
  brigade?: boolean;
  /** The warehouse itself is corrected. */
  warehouse?: boolean;
}

export interface WriteoffLine {
  material_id: string;
  qty: Quantity;
}

export interface WriteoffIssue {
  material_id: string;
  text: string;
}

/** What deserves a second look before saving, at most one remark a material. Nothing is refused. */
export function writeoffIssues(
  materials: readonly WriteoffMaterial[],
  lines: readonly WriteoffLine[],
): WriteoffIssue[] {
  const totals = new Map<string, Quantity>();
  for (const {material_id, qty} of lines) {
    totals.set(material_id, roundQty((totals.get(material_id) ?? 0) + qty));
  }
  const byId = new Map(materials.map(material => [material.id, material]));
  return Array.from(totals).flatMap(([material_id, qty]) => {
    const material = byId.get(material_id);
    const text = material && !material.is_reusable ? issueText(material, qty) : null;
    return text ? [{material_id, text}] : [];
  });
}

function issueText(material: WriteoffMaterial, qty: Quantity): string | null {
  const {name, unit, stock_qty, customer_on_object = 0} = material;
  const own = roundQty(qty - Math.min(qty, customer_on_object));
  if (own > 0 && material.avg_price <= 0) {
    return `«${name}»: нет цены - не было прихода. Себестоимость будет 0\u00a0₽: сначала оприходуйте (чек или приход), потом проводите.`;
  }
  if (qty <= stock_qty) return null;
  const available = `${qtyWithUnit(Math.max(0, stock_qty), unit)}, списываете ${formatQty(qty)}`;
  return material.brigade
    ? `«${name}»: на объекте бригады ${available}. Со своего склада сюда не списывается - внесите закупку на этот объект или уменьшите списание.`
    : `«${name}»: ${material.warehouse ? 'на складе' : 'на объекте и складе'} ${available} - склад уйдёт в минус. Материал на другом объекте сначала переместите.`;
}

/** Says where a write-off comes from; empty when it takes nothing. */
export function sourceText(
  {customer, objectOwn, warehouse, short = 0}: WriteoffAllocation & {short?: Quantity},
  unit: string,
): string {
  const parts: [string, Quantity, string][] = [
    ['заказчика', customer, ' (0\u00a0₽)'],
    ['с объекта', objectOwn, ''],
    ['со склада', warehouse, ''],
    ['не хватает на объекте бригады', short, ''],
  ];
  return parts
    .filter(([, qty]) => qty > 0)
    .map(([source, qty, price]) => `${source} ${qtyWithUnit(qty, unit)}${price}`)
    .join(' · ');
}

export function availableFor({
  object,
  warehouseOwn,
}: {
  object: PlaceQty;
  warehouseOwn: Quantity;
}): Quantity {
  return Math.max(0, object.own) + Math.max(0, object.customer) + Math.max(0, warehouseOwn);
}
