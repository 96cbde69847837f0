import {DomainError} from '#/db/domain-error';
import {
  DEFAULT_REUSABLE_RESOURCE,
  isTool,
  kopecksToInput,
  materialGroup,
  parseQty,
  parseRubles,
  qtyWithUnit,
  tokensOf,
  unitsAgree,
  wordStem,
} from '#/domain';
import type {Material, MaterialCard} from '#/ledger/stock/materials';
import {WRONG_BILL_PRICE} from '#/ledger/stock/materials';
import {qtyToInput} from '#/ui/numbers/typed-numbers';

export const RECEIPT_UNITS = ['м', 'шт', 'кг', 'л', 'уп', 'м²', 'компл'];
/** Timber, gravel and concrete are sold by the cube. */
const MATERIAL_UNITS = [...RECEIPT_UNITS, 'м³'];
export const UNIT_CHOICES = MATERIAL_UNITS.map(value => ({value, label: value}));

/** The one of them that a document or a speaker means: «шт.», «пог.м», «метров». */
export const unitMeant = (written: string): string | undefined =>
  written.trim() ? MATERIAL_UNITS.find(known => unitsAgree(written, known)) : undefined;

type MaterialKind = 'material' | 'consumable' | 'reusable';

export const MATERIAL_KINDS: readonly {value: MaterialKind; label: string}[] = [
  {value: 'material', label: 'Материал'},
  {value: 'consumable', label: 'Расходка'},
  {value: 'reusable', label: 'Многоразовое'},
];

/** What the form of a material holds, as typed. */
export interface MaterialFields {
  name: string;
  unit: string;
  kind: MaterialKind;
  threshold: string;
  resource: string;
  billPrice: string;
}

function materialKind(material: Pick<Material, 'is_reusable' | 'is_consumable'>): MaterialKind {
  if (material.is_reusable) return 'reusable';
  return material.is_consumable ? 'consumable' : 'material';
}

export function fieldsOf(material?: Material): MaterialFields {
  if (!material) {
    return {
      name: '',
      unit: 'шт',
      kind: 'material',
      threshold: '',
      resource: String(DEFAULT_REUSABLE_RESOURCE),
      billPrice: '',
    };
  }
  const {low_stock_threshold: threshold, bill_price: billPrice} = material;
  return {
    name: material.name,
    unit: material.unit,
    kind: materialKind(material),
    threshold: threshold === null ? '' : qtyToInput(threshold),
    resource: String(material.resource_objects),
    billPrice: billPrice === null ? '' : kopecksToInput(billPrice),
  };
}

/** In which all others of its kind are counted: the next pipe comes in metres, too, and each cable does. */
export function unitOfKind(
  name: string,
  known: readonly Pick<Material, 'name' | 'unit'>[],
): string {
  const kindOf = (text: string) => wordStem(tokensOf(text)[0] ?? '');
  const kind = kindOf(name);
  const units = known.flatMap(card => (kind && kindOf(card.name) === kind ? card.unit : []));
  const [unit = materialGroup(name) === 'cable' ? 'м' : 'шт', ...others] = new Set(units);
  return others.length > 0 ? 'шт' : unit;
}

/** What the form of a new material begins with. A tool is the user's own: no customer pays for it. */
export function fieldsNamed(
  name: string,
  known: readonly Pick<Material, 'name' | 'unit'>[],
): MaterialFields {
  const fields = {...fieldsOf(), name, unit: unitOfKind(name, known)};
  return isTool(name) ? {...fields, kind: 'reusable', billPrice: '0'} : fields;
}

/** No figure follows the unit of its card. */
export function unitWarning({stock_qty: stock, unit: old}: Material, unit: string): string {
  const become =
    stock === 0 ? '' : `: остаток ${qtyWithUnit(stock, old)} станет ${qtyWithUnit(stock, unit)}`;
  return `Числа не пересчитаются${become}. Проверьте нормы расхода и цены.`;
}

/** The card to save; the ledger checks the rest of it. */
export function cardOf(fields: MaterialFields, stored?: Material): Required<MaterialCard> {
  const reusable = fields.kind === 'reusable';
  const billPrice = parseRubles(fields.billPrice);
  if (reusable && fields.billPrice.trim() && billPrice === null) {
    throw new DomainError(WRONG_BILL_PRICE);
  }
  return {
    name: fields.name,
    unit: fields.unit,
    is_consumable: fields.kind === 'consumable',
    is_reusable: reusable,
    // A threshold that is no number is none.
    low_stock_threshold: parseQty(fields.threshold),
    resource_objects: reusable
      ? Number(fields.resource)
      : (stored?.resource_objects ?? DEFAULT_REUSABLE_RESOURCE),
    bill_price: reusable ? billPrice : null,
  };
}
