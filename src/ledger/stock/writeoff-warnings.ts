import type {Money, Quantity, WriteoffAllocation} from '#/domain';
import {formatQty, mapById, qtyWithUnit, roundQty, summedQty} from '#/domain';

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
  /** The buy list leaves it to the customer. */
  awaited?: boolean;
  /** Its purchases are in the books, and none has a price. */
  bought_for_nothing?: boolean;
  /** It was used before without ever having been bought: the user keeps no account of it. */
  unkept?: boolean;
  /** A crew object has no warehouse behind it. */
  brigade?: boolean;
  /** The warehouse itself is corrected. */
  warehouse?: boolean;
}

export interface WriteoffLine {
  material_id: string;
  qty: Quantity;
  /** A part that was put in while none lay there: customers buy mixers themselves. */
  isPerhapsBrought?: boolean;
}

export interface WriteoffIssue {
  material_id: string;
  text: string;
  /** The customer may have brought it. */
  isPerhapsBrought?: boolean;
  /** The work to be corrected instead. */
  record?: string;
}

const PERHAPS_HIS = ' Если его привёз заказчик, отметьте в приходе «Материал заказчика».';

/** Also where the work takes it: a digit too many in a norm is no missing receipt. */
export const USED_LESS = 'если столько не ушло, исправьте количество или норму';

/**
 * What deserves a second look before saving, at most one remark a material. Nothing is refused.
 * `elsewhereOf` is asked only about what is missing: the material, or just its price.
 */
export function writeoffIssues(
  materials: readonly WriteoffMaterial[],
  lines: readonly WriteoffLine[],
  elsewhereOf?: (material: WriteoffMaterial, qty: Quantity) => string | null,
): WriteoffIssue[] {
  const totals = summedQty(lines.map(({material_id, qty}) => [material_id, qty]));
  const byId = mapById(materials);
  return Array.from(totals).flatMap(([material_id, qty]) => {
    const material = byId.get(material_id);
    if (!material || material.is_reusable) return [];
    const {stock_qty, avg_price, customer_on_object = 0, bought_for_nothing} = material;
    const own = roundQty(qty - Math.min(qty, customer_on_object));
    if (own > 0 && material.awaited) {
      return [{material_id, text: awaitedText(material), isPerhapsBrought: true}];
    }
    const isUnpriced = own > 0 && avg_price <= 0;
    if (qty <= stock_qty) {
      if (!isUnpriced) return [];
      if (bought_for_nothing) return [{material_id, text: freeText(material)}];
    }
    const found = elsewhereOf?.(material, qty);
    if (!found && material.unkept) return [];
    const isNeverBought = isUnpriced && !bought_for_nothing;
    const isPutIn = lines.some(line => line.isPerhapsBrought && line.material_id === material_id);
    const isPerhapsBrought =
      own > 0 && (isNeverBought || isPutIn) && !material.brigade && !material.warehouse;
    const text = found
      ? foundText(material, qty, found)
      : isNeverBought
        ? unpricedText(material, isPerhapsBrought)
        : shortText(material, qty, elsewhereOf !== undefined) +
          (isPerhapsBrought ? PERHAPS_HIS : '');
    return [{material_id, text, ...(isPerhapsBrought && {isPerhapsBrought})}];
  });
}

function awaitedText({name}: WriteoffMaterial): string {
  return `«${name}»: по списку «Купить» такой материал привозит заказчик. Если взяли его, внесите приходом с отметкой «Материал заказчика», иначе спишется ваш.`;
}

function unpricedText({name}: WriteoffMaterial, isPerhapsBrought: boolean): string {
  const his = isPerhapsBrought ? PERHAPS_HIS : '';
  return `«${name}»: нет цены - не было прихода. Себестоимость будет 0\u00a0₽, пока не внесёте чек или приход.${his}`;
}

function freeText({name}: WriteoffMaterial): string {
  return `«${name}»: в закупке цена 0\u00a0₽ - в себестоимость и отчёт материал войдёт бесплатно. Если цена известна, впишите её в закупку.`;
}

function shortText(material: WriteoffMaterial, qty: Quantity, isNowhere: boolean): string {
  const lack = lackText(material, qty);
  return material.brigade
    ? `${lack}. Со своего склада сюда не списывается - внесите закупку на этот объект или уменьшите списание.`
    : `${lack} - склад уйдёт в минус. ${isNowhere ? `На других объектах его нет: внесите чек или приход, а ${USED_LESS}.` : 'Материал на другом объекте сначала переместите.'}`;
}

function lackText({name, unit, stock_qty, ...at}: WriteoffMaterial, qty: Quantity): string {
  const own = at.warehouse ? 'на складе' : 'на объекте и складе';
  const available = `${qtyWithUnit(Math.max(0, stock_qty), unit)}, списываете ${formatQty(qty)}`;
  return `«${name}»: ${at.brigade ? 'на объекте бригады' : own} ${available}`;
}

/** The material isn't missing, only its price or its place in these books. */
function foundText(material: WriteoffMaterial, qty: Quantity, advice: string): string {
  const isShort = qty > material.stock_qty;
  const lack = isShort ? lackText(material, qty) : `«${material.name}»: цена здесь неизвестна`;
  return `${lack}. ${advice}.`;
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
