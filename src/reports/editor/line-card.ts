import type {ReportLine} from '#/domain';
import {
  formatRub,
  kopecksToInput,
  lineAmount,
  markAdjusted,
  markupBase,
  overrideLinePrice,
  parseQty,
  parseRubles,
  percentOfMaterial,
  qtyWithUnit,
  roundQty,
  timesPrice,
} from '#/domain';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import {percentNote} from './extra-form';

/** What the customer isn't billed for although the books have it. */
function isLeftOut({qty_billed, qty_fact}: ReportLine): boolean {
  return qty_billed === 0 && qty_fact > 0;
}

const holds = (ids: readonly string[] | undefined) => ids !== undefined && ids.length > 0;

/** Where the line comes from. */
export function lineCaption(line: ReportLine): string {
  const {kind, unit, qty_fact, price_fact} = line;
  if (kind === 'extra') {
    const percent = percentOfMaterial(line);
    return percent === null ? 'сверх учёта' : `сверх учёта · ${percentNote(percent)}`;
  }
  if (line.reusable) return `многоразовое · себестоимость объекту ${formatRub(price_fact)}`;
  if (line.stock) {
    return holds(line.writeoff_ids)
      ? `со склада · списано на объект: ${qtyWithUnit(qty_fact, unit)}`
      : 'со склада · без списания';
  }
  if (qty_fact === 0) return 'добавлено вручную';
  return `по факту: ${qtyWithUnit(qty_fact, unit)}${timesPrice(price_fact)}`;
}

interface LineControls {
  /** For a price typed by hand: the way back to the markup, or why there is none. */
  ownPrice: {button: string} | {note: string} | null;
  removal: string | null;
  /** Brings the line back into the report, or takes it out. */
  inReport: {label: string; on: boolean} | null;
  /** None while the line is out of the report, nor are the fields. */
  amount: string | null;
}

/** `percent` is the markup of the line's section, `out` whether its card shows it as left out. */
export function lineControls(line: ReportLine, percent: number, out: boolean): LineControls {
  const {stock, qty_fact, qty_billed, price_billed} = line;
  const isAdded = qty_fact === 0 || stock === true || holds(line.output_ids);
  return {
    ownPrice: ownPrice(line, percent),
    removal: isAdded && !(out && removalOf(line) === 'line') ? removalTitle(line) : null,
    inReport:
      out || !isAdded ? {label: out ? 'Строка убрана из отчёта' : 'В отчёте', on: !out} : null,
    amount: out ? null : formatRub(lineAmount(qty_billed, price_billed)),
  };
}

function ownPrice(line: ReportLine, percent: number): LineControls['ownPrice'] {
  const hasMarkup = line.kind !== 'extra' && !line.reusable;
  if (!line.price_overridden || !hasMarkup) return null;
  if (markupBase(line) === 0) {
    return {
      note:
        line.kind === 'work'
          ? 'Своя цена. Наценку считать не от чего: работа записана без цены.'
          : 'Своя цена. Наценку считать не от чего: материал списан по 0 ₽ - цена только вручную.',
    };
  }
  const markup = percent === 0 ? 'по факту' : `наценку +${qtyWithUnit(percent, '%')}`;
  return {button: `Своя цена - вернуть ${markup}`};
}

const removalTitle = ({writeoff_ids}: ReportLine) =>
  holds(writeoff_ids) ? 'Убрать и вернуть на склад' : 'Убрать строку';

/** What the removal of a line takes back in the books: work, material, or nothing. */
export function removalOf({output_ids, writeoff_ids}: ReportLine): 'work' | 'material' | 'line' {
  if (holds(output_ids)) return 'work';
  return holds(writeoff_ids) ? 'material' : 'line';
}

/** Whether the line has written off another quantity than it bills; one that is left out bills none. */
export function writesOffOther({writeoff_ids, qty_billed, qty_fact}: ReportLine): boolean {
  return holds(writeoff_ids) && qty_billed > 0 && qty_billed !== qty_fact;
}

/** How a number is typed; what doesn't read is null. */
interface NumberFormat {
  read: (text: string) => number | null;
  write: (value: number) => string;
}

const QTY: NumberFormat = {
  read: text => {
    const qty = parseQty(text);
    return qty === null ? null : roundQty(qty);
  },
  write: qtyToInput,
};
const PRICE: NumberFormat = {read: parseRubles, write: kopecksToInput};

/** Null for a text that changes nothing. */
export function setQtyText<Line extends ReportLine>(line: Line, text: string): Line | null {
  const qty_billed = QTY.read(text);
  if (qty_billed === null || qty_billed < 0 || qty_billed === line.qty_billed) return null;
  return markAdjusted({...line, qty_billed});
}

/** A discount stays one: the phone's keys for numbers have no minus. */
export function setPriceText<Line extends ReportLine>(line: Line, text: string): Line | null {
  const typed = PRICE.read(text);
  const isDiscount = line.kind === 'extra' && line.price_billed < 0;
  const price = isDiscount && typed ? -Math.abs(typed) : typed;
  return price === null || price === line.price_billed ? null : overrideLinePrice(line, price);
}

/** What the card of a line shows while the line is edited. */
export interface LineTexts {
  line: ReportLine;
  qty: string;
  price: string;
  out: boolean;
}

export function openLine(line: ReportLine): LineTexts {
  return {
    line,
    qty: QTY.write(line.qty_billed),
    price: PRICE.write(line.price_billed),
    out: isLeftOut(line),
  };
}

/** A text stays as typed while it reads as the new value, so that "1," can become "1,5". */
export function followLine(texts: LineTexts, line: ReportLine): LineTexts {
  const {qty_billed, price_billed} = texts.line;
  const fresh = openLine(line);
  const hasQty = qty_billed === line.qty_billed || QTY.read(texts.qty) === line.qty_billed;
  const hasPrice =
    price_billed === line.price_billed || PRICE.read(texts.price) === line.price_billed;
  return {
    line,
    ...(hasQty ? {qty: texts.qty, out: texts.out} : {qty: fresh.qty, out: fresh.out}),
    price: hasPrice ? texts.price : fresh.price,
  };
}

/** Once its field is left, a text that wasn't taken gives way to what is billed. */
export function settleTexts(texts: LineTexts): LineTexts {
  const {line, qty, price} = texts;
  const stored = openLine(line);
  return {
    ...texts,
    qty: QTY.read(qty) === line.qty_billed ? qty : stored.qty,
    price: PRICE.read(price) === line.price_billed ? price : stored.price,
  };
}
