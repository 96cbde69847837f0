import {kopecks} from './money';
import type {Money} from './money';
import {isFromEarlier, markAdjusted} from './report-lines';
import type {ReportLine} from './report-lines';

/** Percents offered as quick choices. */
export const MARKUP_PRESETS: readonly number[] = [5, 10];
export const MAX_MARKUP_PCT = 500;

/** What a markup of the line starts from; 0 when there is nothing to mark up. */
export function markupBase(line: ReportLine): Money {
  return line.price_fact || (line.price_base ?? 0);
}

/** The price with the markup; −100 % makes it free. */
export function markupPrice(price: Money, percent: number): Money {
  if (!(percent >= -100 && percent <= MAX_MARKUP_PCT)) {
    throw new RangeError(`Наценка вне диапазона: ${percent}`);
  }
  return kopecks(Math.round((price * (100 + percent)) / 100));
}

/** Whether a markup leaves the line's price alone: it was typed, or is what the user asks for his tool. */
export function hasOwnPrice({price_overridden, reusable}: ReportLine): boolean {
  return price_overridden === true || reusable === true;
}

/** What was left out of an earlier bill is adjusted by a typed quantity alone. */
function atPrice<Line extends ReportLine>(line: Line, price_billed: Money): Line {
  const priced = {...line, price_billed};
  return isFromEarlier(line) ? priced : markAdjusted(priced);
}

const atMarkup = <Line extends ReportLine>(line: Line, percent: number): Line =>
  atPrice(line, markupPrice(markupBase(line), percent));

/** Prices the lines of one kind by the object's markup, but for those with a price of their own. */
export function applySectionMarkup<Line extends ReportLine>(
  lines: readonly Line[],
  kind: 'work' | 'material',
  percent: number,
): Line[] {
  return lines.map(line => {
    if (line.kind !== kind || hasOwnPrice(line) || !(markupBase(line) > 0)) return line;
    return atMarkup(line, percent);
  });
}

export const applyMarkup = <Line extends ReportLine>(
  lines: readonly Line[],
  {work, material}: Record<'work' | 'material', number>,
): Line[] => applySectionMarkup(applySectionMarkup(lines, 'work', work), 'material', material);

/** The markup at which the lines of the kind were billed; null when no single one explains their prices. */
export function billedMarkup(
  lines: readonly ReportLine[],
  kind: 'work' | 'material',
  likely: number,
): number | null {
  const marked = lines.filter(
    line => line.kind === kind && !hasOwnPrice(line) && line.price_fact > 0,
  );
  const [first, ...others] = marked;
  if (!first) return null;
  // The dearest line tells the percent most exactly.
  const {price_fact, price_billed} = others.reduce(
    (dearest, line) => (line.price_fact > dearest.price_fact ? line : dearest),
    first,
  );
  const percent = (price_billed / price_fact - 1) * 100;
  const rounded = [0, 1, 2, 3].map(digits => Number(percent.toFixed(digits)));
  const found = [likely, ...rounded].find(
    own =>
      own >= 0 &&
      own <= MAX_MARKUP_PCT &&
      marked.every(line => markupPrice(line.price_fact, own) === line.price_billed),
  );
  return found ?? null;
}

export function overrideLinePrice<Line extends ReportLine>(line: Line, price: Money): Line {
  return atPrice({...line, price_overridden: true}, price);
}

/** Gives up the price typed by hand, where a markup can take its place. */
export function resetLinePrice<Line extends ReportLine>(line: Line, percent: number): Line {
  if (line.kind === 'extra' || !(markupBase(line) > 0)) return line;
  return atMarkup({...line, price_overridden: false}, percent);
}
