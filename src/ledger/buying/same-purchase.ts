import type {Money, Quantity} from '#/domain';
import {daysSince, isAboutSame, lineAmount, localNoon, roundQty, sumKopecks} from '#/domain';
import {summedQty} from '#/ledger/output/corrected-material';
import type {PurchaseLine} from './purchases';

/** What is compared of a purchase, whether it stands in the books or is to be entered. */
export interface Bought {
  /** Null where it didn't read on the paper. */
  day: string | null;
  /** What was booked, of which some lines may have been left out or gone elsewhere, and what was printed. */
  sums: readonly Money[];
  lines: readonly PurchaseLine[];
  /** Otherwise it was told: dictated, or typed from memory. */
  hasPaper: boolean;
}

/** A new material goes by its name. */
export const materialKey = ({material_id, new_material}: PurchaseLine): string =>
  material_id ?? new_material?.name ?? '';

/** One material may stand on several lines, at prices a kopeck apart. */
export const materialOf = (lines: readonly PurchaseLine[]): Map<string, Quantity> =>
  summedQty(lines.map(line => [materialKey(line), line.qty]));

/** Sacks that were told in kilos are known by their sum. */
export function isOfOneSum(told: PurchaseLine, line: PurchaseLine): boolean {
  const printed = lineAmount(line.qty, line.price);
  return printed > 0 && Math.abs(lineAmount(told.qty, told.price) - printed) * 100 < printed;
}

/** «Кабель» is printed as «ВВГнг 3х2,5», and known by its figures. */
export const isPrintedAs = (told: PurchaseLine, line: PurchaseLine): boolean =>
  isAboutSame(told.qty, line.qty) && (told.price === 0 || isAboutSame(told.price, line.price));

const isWithin = (qty: Quantity, whole: Quantity) => qty <= whole || isAboutSame(qty, whole);

const isAmong = (lines: readonly PurchaseLine[], whole: ReadonlyMap<string, Quantity>) =>
  [...materialOf(lines)].every(([id, qty]) => isWithin(qty, whole.get(id) ?? 0));

const holdsAll = (whole: Bought, part: Bought) =>
  part.lines.every(line =>
    whole.lines.some(other => materialKey(other) === materialKey(line) && isPrintedAs(line, other)),
  );

/** Half of it is enough; what another day had has to be there in about its quantity. */
function isOnPaper(told: Bought, paper: Bought): boolean {
  const printed = materialOf(paper.lines);
  const shared = told.lines.filter(line => {
    const there = printed.get(materialKey(line));
    if (!there) {
      return paper.lines.some(other => isPrintedAs(line, other) || isOfOneSum(line, other));
    }
    // A digit too many shows only by the paper of that day.
    return told.day === paper.day || isAboutSame(line.qty, there);
  });
  return shared.length * 2 >= told.lines.length;
}

/**
 * Two papers that may be one are so for sure where both tell the day, and the same material. Some lines of one may have
 * been left out, or gone to another place.
 */
export const isSamePaper = (one: Bought, other: Bought): boolean =>
  one.hasPaper &&
  other.hasPaper &&
  one.day !== null &&
  one.day === other.day &&
  (isOnPaper(one, other) || isOnPaper(other, one));

/**
 * A paper may be that of a told purchase where two of these are about the same: the day, the sum, and half of what was
 * told. Two papers, or two told ones, are one purchase for the very sum on one day. What is told again may name more
 * by the evening, only a part, or another day.
 */
export function mayBeSame(entered: Bought, other: Bought): boolean {
  const [told, paper] = entered.hasPaper ? [other, entered] : [entered, other];
  const isOfOneKind = told.hasPaper === paper.hasPaper;
  const later = told.day && paper.day ? daysSince(told.day, localNoon(paper.day)) : 0;
  const isOfDay = Math.abs(later) <= (isOfOneKind ? 0 : 1);
  // Nobody rounds the sum of a paper that is printed days later.
  const isRounded = !isOfOneKind && later <= 1;
  const isOfSum = told.sums.some(a =>
    paper.sums.some(b => a === b || (isRounded && isAboutSame(a, b))),
  );
  const isOfMaterial = isOnPaper(told, paper);
  if (!isOfOneKind) return [isOfDay, isOfSum, isOfMaterial].filter(Boolean).length > 1;
  if (told.hasPaper) return isOfSum && isOfDay;
  if (!isOfDay) return isOfSum && isOfMaterial;
  return isOfSum || holdsAll(entered, other) || holdsAll(other, entered);
}

/** Of those that may be the same purchase the one of the nearest sum. */
export function likest<Other extends Bought>(one: Bought, others: readonly Other[]) {
  const distance = ({sums: [sum = 0]}: Other) => Math.abs(sum - (one.sums[0] ?? 0));
  const [first] = others
    .filter(other => mayBeSame(one, other))
    .sort((a, b) => distance(a) - distance(b));
  return first;
}

/** What was told of the paper, in one breath or in several of one day. */
export function toldOnPaper<Told extends Bought>(paper: Bought, told: readonly Told[]): Told[] {
  const first = likest(paper, told);
  if (!first) return [];
  const found = [first];
  for (const one of told) {
    if (one !== first && one.day === first.day && isAmongRest(paper, found, one)) found.push(one);
  }
  return found;
}

/** Rounded, a small purchase would pass for what the rounding of another leaves of the paper. */
function isAmongRest(paper: Bought, found: readonly Bought[], {sums, lines}: Bought): boolean {
  const [whole, ...taken] = [paper, ...found].map(({sums: [sum = 0]}) => sum);
  const left = whole! - sumKopecks(taken);
  const printed = materialOf(paper.lines);
  const named = materialOf(found.flatMap(one => one.lines));
  const rest = [...printed].map(([id, qty]) => [id, roundQty(qty - (named.get(id) ?? 0))] as const);
  return left > 0 && (left === sums[0] || isAmong(lines, new Map(rest)));
}
