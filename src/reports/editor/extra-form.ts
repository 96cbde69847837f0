import type {Money, ReportLine} from '#/domain';
import {
  extraLine,
  formatRub,
  inRoom,
  kopecksToInput,
  lineAmount,
  parseQty,
  parseRubles,
  qtyWithUnit,
  roomNamed,
  roundQty,
  shareOfMaterial,
} from '#/domain';
import {totalOrNone} from '#/ui/numbers/typed-numbers';
import type {ExtraChoice} from './extras';

/** A charge beyond the books while it is typed. */
export interface ExtraForm {
  name: string;
  unit: string;
  qty: string;
  price: string;
  /** What the price was worked out from. */
  note: string | null;
  /** The charge follows the material for as long as the price stands as worked out. */
  share: {percent: number; price: string} | null;
  /** Chosen as a discount, whatever it is called. */
  isDiscount?: boolean;
  /** Null for none; until one is chosen, the name tells. */
  room?: string | null;
}

export const percentNote = (percent: number) => qtyWithUnit(percent, '% от материалов в отчёте');

export function choiceNote({mode, percent, mine}: ExtraChoice): string | null {
  if (mode === 'percent_materials' && percent !== null) return percentNote(percent);
  return mine ? 'ваша строка' : null;
}

/** The form for a line of the list, or for one that isn't there. */
export function extraForm(choice: ExtraChoice | null, materialsBilled: Money): ExtraForm {
  const {name = '', unit = '', mode, percent = null, price = null} = choice ?? {};
  const isPercent = mode === 'percent_materials' && percent !== null;
  const proposed = isPercent ? shareOfMaterial(materialsBilled, percent) : price;
  const typed = proposed ? kopecksToInput(proposed) : '';
  return {
    name,
    unit: unit || 'усл',
    qty: '1',
    price: typed,
    note: isPercent ? sumNote(percent, materialsBilled) : null,
    share: isPercent ? {percent, price: typed} : null,
  };
}

export function discountForm(): ExtraForm {
  return {...extraForm(null, 0), name: 'Скидка', isDiscount: true};
}

/** The price is taken off the bill: the phone's keys for numbers have no minus. */
const isDiscount = (form: ExtraForm) => form.isDiscount || /^\s*скидк/i.test(form.name);

export const formNote = (form: ExtraForm): string | null =>
  isDiscount(form) ? 'Сумма вычтется из отчёта.' : form.note;

function sumNote(percent: number, materialsBilled: Money): string {
  return materialsBilled > 0
    ? `${percentNote(percent)} (${formatRub(materialsBilled)})`
    : 'Материалов в отчёте нет - укажите сумму';
}

/** What the line that stands in the form is called; null while there is nothing to lose in it. */
export function typedExtra(form: ExtraForm): string | null {
  const {name, price} = form;
  if ((isDiscount(form) || !name.trim()) && !price.trim()) return null;
  return name.trim() || 'Строка сверх учёта';
}

/** The room that the line is for; one that has no work yet was typed. */
export const roomOf = ({room, name}: ExtraForm, rooms: readonly string[]): string | undefined =>
  room === undefined ? roomNamed(name, rooms) : (room ?? undefined);

/** The line that the form describes; null until it does. */
export function readExtra(form: ExtraForm, rooms: readonly string[] = []): ReportLine | null {
  const {name, unit, share, ...typed} = form;
  const qty = roundQty(parseQty(typed.qty) ?? 0);
  const read = parseRubles(typed.price);
  const price = isDiscount(form) && read ? -Math.abs(read) : read;
  const isReadable = name.trim() !== '' && unit.trim() !== '' && qty > 0 && price !== null;
  if (!isReadable || totalOrNone(() => lineAmount(qty, price)) === null) return null;
  // The share of the material would be charged.
  const percent = share?.price === typed.price && !isDiscount(form) ? share.percent : 0;
  return inRoom(extraLine(name.trim(), unit.trim(), qty, price, percent), roomOf(form, rooms));
}
