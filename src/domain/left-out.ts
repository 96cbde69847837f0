import {kopecks, lineAmount, sumKopecks} from './money';
import type {Money} from './money';
import {isWorthReminding} from './object-finance';
import type {Quantity} from './quantity';
import {isAboutSame, roundQty} from './quantity';
import {
  isFromEarlier,
  isHiddenMaterial,
  isUsedByWork,
  lineTitle,
  reportTotals,
} from './report-lines';
import type {ReportLine} from './report-lines';
import {markupBase} from './report-lines-markup';
import {placeKey, positionKey} from './report-lines-typed';
import {asOtherHalf, isCalledPart, isFirstHalf} from './price-parts';
import {roomKey} from './report-model';
import {chargesOfRoom, isAgreedPrice, isFlatPrice, isPartOf, isWhole} from './room-prices';

// A room that isn't finished is left out of a bill, and charged in a later one, by lines of which the days of that one
// have no record.

/**
 * Work, and the material that he took out himself, that he left out of the bill in full or in part, as that of a room
 * which isn't finished. By less than a tenth a quantity is but rounded, unless more had been left out there `before`.
 */
export function linesTakenOut(
  lines: readonly ReportLine[],
  before: readonly ReportLine[] = [],
): ReportLine[] {
  const places = new Set(before.map(placeKey));
  const isOwn = (line: ReportLine) =>
    line.kind !== 'material' || (isUsedByWork(line) && !isHiddenMaterial(line));
  const isTaken = (line: ReportLine) =>
    isOwn(line) &&
    line.qty_billed < line.qty_fact &&
    (places.has(placeKey(line)) || !isAboutSame(line.qty_billed, line.qty_fact));
  const isPart = (line: ReportLine) => isPartOfPrice(line, lines);
  return [
    ...lines.map(line => inFull(line, lines)).filter(isTaken),
    ...lines.filter(isPart).map(restOfPrice),
  ];
}

/** The price of which the user's own line asks a part: 0,5 of «Спальня под ключ», or one «Спальня, половина». */
function inFull(line: ReportLine, bill: readonly ReportLine[]): ReportLine {
  const isHalf = line.qty_billed === 1 && isFirstHalf(line.name);
  const isPart = line.kind === 'extra' && (isHalf || line.qty_billed < 1);
  return isPart && isAgreedPrice(line, bill) ? {...line, qty_fact: isHalf ? 2 : 1} : line;
}

/** «Ванная под ключ» for 95 000, of which a bill asks for 50 000. A bargain takes off less than a quarter. */
export const isPartOfPrice = (line: ReportLine, bill: readonly ReportLine[]): boolean =>
  line.kind === 'work' &&
  line.qty_billed === 1 &&
  line.price_billed * 4 < line.price_fact * 3 &&
  isAgreedPrice(line, bill);

/** As the second of two parts, of which the first is billed. */
function restOfPrice(line: ReportLine): ReportLine {
  const price = kopecks(line.price_fact - line.price_billed);
  const rest = {price_fact: price, price_billed: price, price_overridden: false};
  return {...line, ...rest, qty_fact: 2};
}

export interface BillLines {
  lines: readonly ReportLine[];
}

/**
 * Tells what the user has taken out of a bill as a part of the price for a flat, «Электрика квартиры под ключ», that stands
 * there, or in another one of which he took it, too. A room that is out as a whole may only wait, and then so may the
 * material.
 */
export function takenForFlat(bill: readonly ReportLine[], others: readonly BillLines[]) {
  const priced = [{lines: bill}, ...others].filter(({lines}) => lines.some(isFlatPrice));
  const inPrice = new Set(
    priced.flatMap(({lines}) => linesTakenOut(lines).map(line => line.source_id)),
  );
  const billed = bill.filter(({kind, qty_billed}) => kind !== 'extra' && qty_billed > 0);
  const isOut = ({source_id}: ReportLine) => billed.every(own => own.source_id !== source_id);
  const isWorkIn = (line: ReportLine) =>
    isOut(line) &&
    !isWhole(line.name) &&
    billed.some(own => own.kind === 'work' && roomKey(own.zone) === roomKey(line.zone));
  const isWaiting = (line: ReportLine) =>
    line.kind === 'work' && line.qty_billed < line.qty_fact && !isWorkIn(line);
  const isPart = (line: ReportLine) =>
    line.kind === 'work' ? isWorkIn(line) : isOut(line) && !bill.some(isWaiting);
  return (line: ReportLine): boolean =>
    line.kind !== 'extra' && inPrice.has(line.source_id) && isPart(line);
}

/** Of lines that were left out, at their recorded prices; a typed price has no other. */
export const sumLeftOut = (left: readonly ReportLine[]): Money =>
  sumKopecks(left.map(line => lineAmount(line.qty_billed, line.price_fact || line.price_billed)));

export const sumTakenOut = (lines: readonly ReportLine[], others: readonly ReportLine[] = []) =>
  sumLeftOut(linesTakenOut(lines).flatMap(line => restToBill(line, others)));

/** What was left out of an earlier bill, as a later one charges it. */
export function asLeftOut(taken: ReportLine): ReportLine {
  const {price_base: _, retired: _retired, ...line} = taken;
  const price_fact = markupBase(taken);
  return {
    ...line,
    name: line.kind === 'extra' ? asOtherHalf(line.name) : line.name,
    qty_fact: 0,
    price_fact,
    qty_billed: roundQty(line.qty_fact - line.qty_billed),
    price_billed: line.price_billed || price_fact,
    is_adjusted: line.kind === 'extra',
  };
}

/** Also by a charge of that name. */
const isSamePlace = (charge: ReportLine, left: ReportLine): boolean =>
  placeKey(charge) === placeKey(left) || lineTitle(charge) === lineTitle(left);

const isSamePosition = (charge: ReportLine, left: ReportLine): boolean =>
  positionKey(charge) === positionKey(left);

/** Nobody has typed how much: it is all that was left out of its room. */
const isAllOfRoom = (charge: ReportLine): boolean =>
  isFromEarlier(charge) && !charge.is_adjusted && Boolean(charge.zone);

/**
 * What is left of a price after the user's own lines for the same: «Кухня, аванс» is a part of «Кухня под ключ». A part may
 * be recorded as work, too.
 */
export function withoutParts(price: ReportLine, lines: readonly ReportLine[]): ReportLine[] {
  const parts = lines.filter(
    own =>
      (own.kind === 'extra' || isCalledPart(own.name)) &&
      placeKey(own) !== placeKey(price) &&
      isPartOf(price, own),
  );
  if (parts.length === 0) return [price];
  const whole = lineAmount(price.qty_billed, price.price_billed);
  const billed = reportTotals(parts).billed;
  if (billed > whole || isAboutSame(billed, whole)) return [];
  const rest = kopecks(whole - billed);
  return [{...price, qty_billed: 1, price_billed: rest, price_fact: price.price_fact && rest}];
}

/**
 * What is still to come of a line that was taken out. Who lowers a price by what `others` have asked for work in its room
 * has taken off what is billed, and the next half of a typed price is the one that waits already.
 */
export function restToBill(taken: ReportLine, others: readonly ReportLine[]): ReportLine[] {
  const isIt = (line: ReportLine) => placeKey(line) === placeKey(taken);
  if (taken.kind === 'extra' && others.some(isIt)) return [];
  const left = asLeftOut(taken);
  if (taken.qty_billed === 0) return [left];
  const isInPrice = (line: ReportLine) =>
    line.kind === 'work' && chargesOfRoom([left], line).length > 0;
  const {billed} = reportTotals(others.filter(isInPrice));
  return withoutParts(left, others).filter(
    rest =>
      billed === 0 ||
      isWorthReminding(Math.abs(lineAmount(rest.qty_billed, rest.price_billed) - billed)),
  );
}

/** How much each line of later bills charges of what earlier ones have left out, and how much of each is left. */
export function chargedOf(left: readonly ReportLine[], later: readonly ReportLine[]) {
  const rest = left.map(line => (chargesOfRoom(later, line).length > 0 ? 0 : line.qty_billed));
  const by = new Map<ReportLine, Quantity>();
  const charges = later.filter(
    ({qty_fact, qty_billed}) => qty_billed > qty_fact && !isAboutSame(qty_billed, qty_fact),
  );
  // One of the bills may name no rooms.
  const isElsewhere = (charge: ReportLine, line: ReportLine) =>
    isFromEarlier(charge) &&
    charge.source_id === line.source_id &&
    (!charge.zone || !line.zone) &&
    !left.some(other => isSamePlace(charge, other));
  for (const isMeant of [isSamePosition, isSamePlace, isElsewhere]) {
    for (const charge of charges) {
      for (const [i, line] of left.entries()) {
        if (!isMeant(charge, line)) continue;
        const before = by.get(charge) ?? 0;
        const isAll = isAllOfRoom(charge) && isSamePlace(charge, line);
        const open = isAll ? Infinity : charge.qty_billed - charge.qty_fact - before;
        const part = Math.min(rest[i]!, roundQty(open));
        if (!(part > 0)) continue;
        by.set(charge, roundQty(before + part));
        rest[i] = roundQty(rest[i]! - part);
      }
    }
  }
  return {by, rest};
}

/** What none of the later lines charges, at a price agreed for a part of it; a quantity was perhaps only rounded. */
export function stillLeft<One extends {line: ReportLine}>(
  left: readonly One[],
  later: readonly ReportLine[],
): One[] {
  const {rest} = chargedOf(
    left.map(({line}) => line),
    later,
  );
  return left.flatMap((one, i) => {
    const {qty_billed: all} = one.line;
    if (isAboutSame(all, roundQty(all - rest[i]!))) return [];
    // What was given away once is to be paid for the next time.
    const isAgreed = ({price_overridden, price_billed}: ReportLine) =>
      price_overridden && price_billed > 0;
    const agreed = later.find(
      charge => isFromEarlier(charge) && isAgreed(charge) && isSamePlace(charge, one.line),
    );
    const price = agreed && {price_billed: agreed.price_billed, price_overridden: true};
    const line = {...one.line, ...price, qty_billed: rest[i]!};
    return withoutParts(line, later).map(line => ({...one, line}));
  });
}
