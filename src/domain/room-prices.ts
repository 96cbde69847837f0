import {sumKopecks} from './money';
import type {Money} from './money';
import {nameScore} from './named-sites';
import {isService} from './paid-services';
import {isCalledPart, isFirstHalf, partNamed, withoutPart} from './price-parts';
import {isFromEarlier, percentOfMaterial, reportTotals} from './report-lines';
import type {LineFigures, ReportLine, ReportLineKind} from './report-lines';
import {NO_ZONE, roomInBill, roomKey, zoneTitles} from './report-model';
import {isCalledLike, roomKind} from './room-names';
import {isMeasure} from './work-units';

// Who agrees one price for a room, «Ванная под ключ», isn't paid for the work there besides. It is a line of the user's
// own, or recorded as work.

type LineInRoom = LineFigures & {zone?: string | null};

type WorkInRoom = {kind?: ReportLineKind; name?: string; zone?: string | null};

/** The room in which it is recorded, if any. */
export const ownRoom = ({zone}: {zone?: string | null}): string | undefined =>
  zone && zone !== NO_ZONE ? zone : undefined;

/** What is recorded in a room stands for nothing in another one. */
const isForRoomOf = (price: LineInRoom, work: WorkInRoom): boolean =>
  !ownRoom(price) || roomKey(price.zone) === roomKey(work.zone);

/** An own line that may stand for work. Delivery stands for none: who bills material first has it there. */
export const isAgreedSum = (line: LineFigures): boolean =>
  line.kind === 'extra' &&
  percentOfMaterial(line) === null &&
  line.qty_billed * line.price_billed > 0 &&
  !isService(line.name);

/** Under which room this bill lists work with this note: one that isn't split by rooms has none. */
export const listedRoom = (bill: readonly LineInRoom[], note?: string | null) =>
  bill.every(({kind, qty_fact, zone}) => kind !== 'work' || qty_fact === 0 || zone)
    ? roomInBill(note)
    : undefined;

const FLAT = /(?<!\p{L})(?:квартир\p{L}*|дом(?:а|ик\p{L}*)?|дач[аиу]|офиса?)(?!\p{L})/iu;

/** «Двухкомнатной квартиры», but not «крыши дома» or «проводки в квартире». */
const ALL_OF_FLAT = new RegExp(`^(?:\\S*(?:\\d\\S*|[иоы]й|ого)\\s)*${FLAT.source}`, 'iu');

/** «Квартира 54 м²», but not «Дом, крыша». */
const JUST_FLAT = new RegExp(`${ALL_OF_FLAT.source}(?!.*\\p{L}{3})`, 'iu');

const OF_ALL = /(?<!\p{L})(?:под ключ|по договор|цел|полност|вс[её]|вся|весь)\p{L}*/iu;

/** What the name of a price for all of a room or flat says besides. */
const OF_WHOLE = new RegExp(`${OF_ALL.source}|(?<!\\p{L})(?:ремонт|отделк|работ)\\p{L}*`, 'giu');

const withoutWhole = (name: string): string =>
  withoutPart(name)
    .replaceAll(OF_WHOLE, ' ')
    .replace(/[\s,.]+/g, ' ')
    .trim();

/** It is an agreed price itself, as «Коридор под ключ, остаток»: no other price stands for it. */
export const isWhole = (name: string): boolean => {
  const place = withoutWhole(name);
  const isAll = () => ALL_OF_FLAT.test(place) || roomKind(place) !== undefined;
  return name.includes('под ключ') || (/^ремонт\s/i.test(name) && isAll());
};

export const isBilledPrice = (line: LineInRoom): boolean =>
  isWhole(line.name) && line.qty_billed * line.price_billed > 0;

/** It may stand for the work of all rooms. */
export const isFlatPrice = (line: LineInRoom): boolean =>
  isBilledPrice(line) && (FLAT.test(line.name) || isPriceOfAll(line));

/** A line that charges all of a room at once: one of the user's own, or work that is recorded so. */
export const isRoomPrice = (line: LineInRoom): boolean =>
  Boolean(line.zone) && (isAgreedSum(line) || (isBilledPrice(line) && isOfAll(line)));

/** A line that charges all work on the object at once: «Ремонт квартиры под ключ», or «Ремонт под ключ» for no room. */
const isPriceOfAll = (line: LineInRoom): boolean => {
  if (!isBilledPrice(line) || isRoomPrice(line)) return false;
  const place = withoutWhole(line.name);
  return place ? JUST_FLAT.test(place) && !FLAT.test(line.zone ?? '') : !ownRoom(line);
};

/** A price that stands for the work of its room, or for all on the object. */
export const isPriceOfWork = (line: LineInRoom): boolean => isRoomPrice(line) || isPriceOfAll(line);

/** Parts of a price may have names of their own: «Ремонт квартиры, аванс» and «Квартира под ключ, остаток». */
export function isPartOf(price: LineInRoom, part: LineInRoom): boolean {
  if (isRoomPrice(price)) return isRoomPrice(part) && roomKey(price.zone) === roomKey(part.zone);
  const isSum = price.qty_billed <= 1 || isFlatPrice(price);
  const isInRoom = isForRoomOf(price, part) || isForRoomOf(part, price);
  return (
    (isSum && isInRoom && isCalledAsPart(price, part)) ||
    (isPriceOfAll(price) && isPriceOfAll(part))
  );
}

/** «Вся электрика, аванс» and «Электрика, остаток». */
export function isCalledAsPart(one: {name: string}, other: {name: string}): boolean {
  const [first, second] = [one, other].map(({name}) => withoutWhole(name).toLowerCase());
  return first === second;
}

const isOfAll = ({name, zone}: LineInRoom): boolean =>
  isCalledLike(withoutWhole(name), zone!) || roomNamed(name, [zone!]) !== undefined;

/** As it is recorded, where a bill has put it off. */
export const asRecorded = <Line extends LineInRoom>(line: Line): Line =>
  line.kind === 'work' && line.qty_billed * line.price_billed === 0
    ? {...line, qty_billed: line.qty_fact, price_billed: line.price_fact}
    : line;

/** The room that «Кухня под ключ» is the price of, wherever it is recorded. */
export function roomOfPrice(name: string): string | undefined {
  const room = withoutWhole(name);
  const kind = isWhole(name) ? roomKind(room) : undefined;
  if (!kind || room.toLowerCase().split(/[ -]/).includes(kind)) return kind && room;
  return [kind, ...(room.match(/\d+/g) ?? [])].join(' ');
}

/** «Спальня 1 под ключ» and «Спальня 2 под ключ» are alike, and so are two halves of a price, but one is never the other. */
export const areTwoPrices = (one: string, other: string): boolean =>
  [partNamed, (name: string) => roomKey(roomOfPrice(name))].some(told => {
    const [first, second] = [told(one), told(other)];
    return Boolean(first && second) && first !== second;
  });

/**
 * Those that stand for this work, or for all in this room: a price for everything does where the room has none. Whoever asks
 * for each of many works picks the bill's prices first, by `isPriceOfWork`.
 */
export const chargesOfRoom = <Line extends LineInRoom>(
  bill: readonly Line[],
  work: WorkInRoom,
): Line[] => {
  const room = roomKey(work.zone);
  if (work.kind === 'extra' || isWhole(work.name ?? '')) return [];
  const own = room ? bill.filter(line => isRoomPrice(line) && roomKey(line.zone) === room) : [];
  return own.length > 0 ? own : bill.filter(isPriceOfAll);
};

/** The user's own lines that are for no single room, and may stand for whatever he took out: only he knows. */
export const agreedSums = <Line extends LineInRoom>(bill: readonly Line[]): Line[] =>
  bill.filter(
    line => (!line.zone && isAgreedSum(line)) || (isBilledPrice(line) && !isRoomPrice(line)),
  );

/**
 * «Дверь под ключ» in one room stands for nothing that was taken out in another, and «Кухня под ключ» not for the price
 * of «Санузел».
 */
export const agreedSumsFor = <Line extends LineInRoom>(
  bill: readonly Line[],
  work: WorkInRoom,
): Line[] => {
  const isPrice = isWhole(work.name ?? '') || roomKind(work.name ?? '') !== undefined;
  const done = worksNamed(bill);
  return agreedSums(bill).filter(
    line =>
      isForRoomOf(line, work) &&
      mayInclude(line, work, done) &&
      !(isPrice && isWhole(line.name) && !isFlatPrice(line)),
  );
};

/** «Электрика под ключ» or «Электрика, первая половина», which is for all work of a trade, but «Дверь под ключ», too. */
export const isCalledForAll = (name: string): boolean => OF_ALL.test(name) || isCalledPart(name);

/**
 * A sum that one customer has agreed to for all his work, or for a part of that, and no price for the next one. Counted by
 * the piece, «Розетка под ключ» is a work like any other, and so is a square metre of «Квартира под ключ».
 */
export function isForOneCustomer({name, unit}: {name: string; unit: string | null}): boolean {
  const place = withoutWhole(name);
  const isOfPlace = () => !place || FLAT.test(place) || roomKind(place) !== undefined;
  const isSum = isCalledPart(name) || (isWhole(name) && isOfPlace());
  return unit === 'компл' ? isSum || isCalledForAll(name) : unit === 'шт' && isSum;
}

/** «Вся электрика» is no work that «Вся сантехника» may include, but twelve of «Замена всех розеток» are. */
export const isSumForAll = ({kind, name, qty_billed, qty_fact}: LineInRoom): boolean =>
  kind !== 'material' && isCalledForAll(name) && (qty_billed || qty_fact) <= 1;

/** All that was done by these lines, in their words. */
export const worksNamed = (lines: readonly LineInRoom[]): string => {
  const works = lines.filter(line => line.kind === 'work' && !isSumForAll(line));
  return [...new Set(works.map(({name}) => name))].join(' ');
};

/** «Плитка» in «Вся плитка», «Плитка под ключ» and «Укладка плитки полностью». */
const thingOf = (name: string): string =>
  withoutWhole(name.replace(/^\p{L}+\s+(?=\p{L}{3})/u, '')) || withoutWhole(name);

/**
 * «Вся плитка» may include only what names tiles, if anything that was `done` does. «Вся сантехника», which no work names,
 * may include any.
 */
export function mayInclude(price: {name: string}, work: WorkInRoom, done: string): boolean {
  if (work.kind !== 'work' || !isCalledForAll(price.name)) return true;
  const isPlace = (word: string) => FLAT.test(word) || roomKind(word) !== undefined;
  const said = thingOf(price.name).split(' ');
  const thing = said.filter(word => !isPlace(word)).join(' ');
  const words = nameScore(thing, thing);
  const isNamed = words > 0 && nameScore(thing, done) === words;
  return !isNamed || nameScore(thing, work.name ?? '') > 0;
}

function worksBeside(price: LineInRoom, bill: readonly LineInRoom[]): LineInRoom[] {
  const done = worksNamed(bill);
  return bill.filter(
    line =>
      line.kind === 'work' &&
      !(line === price || isWhole(line.name) || isSumForAll(line)) &&
      isForRoomOf(price, line) &&
      mayInclude(price, line, done),
  );
}

/** What it comes to in full, also where only half of it is billed. */
function wholeSum(line: LineInRoom): number {
  const {billed} = reportTotals([line]);
  const typed = isFirstHalf(line.name) ? 2 * billed : billed;
  return Math.max(typed, line.price_billed, line.price_fact);
}

/** One sum, and no price for a room. */
const isOneSum = (line: LineInRoom): boolean =>
  ((line.kind === 'work' && line.qty_billed <= 1) || isAgreedSum(line)) &&
  !isRoomPrice(line) &&
  reportTotals([line]).billed > 0 &&
  roomKind(line.name) === undefined;

/**
 * Whether the works beside it are in that price only the user knows, and he is asked, whatever it comes to: «Вся плитка» is
 * mostly agreed below the price list.
 */
export const isPriceOfTrade = (line: LineInRoom): boolean =>
  isCalledForAll(line.name) && isOneSum(line);

/** «Отделка потолка» for one sum may be the price of whatever is done to the ceiling by the metre. */
export function isSetOf(sum: ReportLine, work: ReportLine): boolean {
  const isMeasured = work.kind === 'work' && isMeasure(work.unit);
  if (sum.unit !== 'компл' || !isMeasured || !isOneSum(sum)) return false;
  const thing = thingOf(sum.name);
  const words = nameScore(thing, thing);
  return words > 0 && nameScore(thing, work.name) === words && isForRoomOf(sum, work);
}

/** The works that «Вся плитка» may be the price of; none for what is a work itself. */
export const worksInSum = (line: ReportLine, bill: readonly ReportLine[]): LineInRoom[] =>
  isSumForAll(line) ? worksBeside(line, bill) : bill.filter(work => isSetOf(line, work));

/**
 * It comes to more than all works beside it, as «Вся плитка» and «Вся сантехника» do together. Without asking, only such a
 * sum is taken for the price of other work: «Дверь под ключ» is none.
 */
function isMainSum(line: LineInRoom, bill: readonly LineInRoom[]): boolean {
  const prices = isSumForAll(line)
    ? bill.filter(other => isSumForAll(other) && isForRoomOf(line, other))
    : [line];
  return (
    isOneSum(line) && sumKopecks(prices.map(wholeSum)) > reportTotals(worksBeside(line, bill)).fact
  );
}

/** Whether any of them may stand for works that the user has taken out. */
export const hasPriceForMore = (bill: readonly ReportLine[]): boolean =>
  bill.some(
    line => isBilledPrice(line) || isPriceOfTrade(line) || bill.some(work => isSetOf(line, work)),
  );

/**
 * Whether a bill that went out may have charged other work by this line, too. Where no name says so, the user has: beside
 * the main sum he took work out, and all of it if that sum is called like any other work. In a room that isn't finished some
 * just waits.
 */
function isPriceForMore(line: LineInRoom, bill: readonly LineInRoom[]): boolean {
  if (isFlatPrice(line)) return true;
  if (!isMainSum(line, bill)) return false;
  const works = worksBeside(line, bill);
  const isOut = ({qty_billed}: LineInRoom) => qty_billed === 0;
  return isCalledForAll(line.name)
    ? works.length === 0 || works.some(isOut)
    : !ownRoom(line) && works.length > 0 && works.every(isOut);
}

export const pricesForMore = <Line extends LineInRoom>(bill: readonly Line[]): Line[] =>
  bill.filter(line => isPriceForMore(line, bill));

/** Those of them that may stand for this work beside all that was `done`, unless it is the rest of one. */
export function pricesFor<Line extends LineInRoom>(
  prices: readonly Line[],
  work: LineInRoom,
  done: string,
): Line[] {
  const own = prices.filter(
    price => isFlatPrice(price) || (isForRoomOf(price, work) && mayInclude(price, work, done)),
  );
  return own.some(price => isCalledAsPart(price, work)) ? [] : own;
}

/** A price for more than one work, which is often paid in parts. */
export const isAgreedPrice = (line: LineInRoom, bill: readonly LineInRoom[]): boolean =>
  isRoomPrice(line) || isPriceOfTrade(line) || isPriceForMore(line, bill);

/** The rooms for one of which an own line may be: first those in which its bill has work, then others of the object. */
export function roomsOf(lines: readonly LineInRoom[], others: readonly string[]): string[] {
  const worked = lines.filter(({kind}) => kind !== 'extra');
  const titles = zoneTitles([...worked, ...others.map(zone => ({zone}))]);
  return [...titles.values()].filter(zone => zone !== NO_ZONE);
}

/** A typed room as it heads a part of the bill, which may have work there. */
export const roomSpelt = (typed: string, rooms: readonly string[]): string | undefined =>
  zoneTitles([...rooms, typed].map(zone => ({zone}))).get(roomKey(typed) ?? '');

/** The room that the name of an own line plainly means: «Спальня под ключ». «Спальня, откосы» is a part of its work. */
export function roomNamed(name: string, rooms: readonly string[]): string | undefined {
  const meant = withoutWhole(name);
  const hasNumbers = (room: string) => (room.match(/\d+/g) ?? []).every(no => name.includes(no));
  // «Спальня под ключ» is «Спальня» rather than «Спальня родителей».
  const isNamed = (room: string) => nameScore(room, meant) === nameScore(room, room);
  const words = nameScore(meant, meant);
  const named = rooms.filter(
    room => words > 0 && nameScore(meant, room) === words && hasNumbers(room),
  );
  const [whole, ...others] = named.some(isNamed) ? named.filter(isNamed) : named;
  return others.length === 0 ? whole : undefined;
}

/** An own line as the price for this room, if it can be one. */
export const inRoom = (line: ReportLine, zone: string | undefined): ReportLine =>
  zone && isAgreedSum(line) ? {...line, zone} : line;

/**
 * What the user's own lines stand for, however late it is entered: a price for a room for all work there, and an agreed
 * sum for all of the bill's days, where he has taken all work out. Material goes with the work unless some is billed.
 */
export function coveredByOwnLines(bill: readonly LineInRoom[]) {
  const recorded = bill.filter(line => line.qty_fact > 0 && !isBilledPrice(line));
  const works = recorded.filter(line => line.kind === 'work');
  const prices = bill.filter(isPriceOfWork);
  const isOut = ({qty_billed}: LineInRoom) => qty_billed === 0;
  const isAllOut = works.length > 0 && works.every(isOut);
  const isCovered = (work: WorkInRoom) =>
    (isAllOut && agreedSumsFor(bill, work).length > 0) || chargesOfRoom(prices, work).length > 0;
  const isAnyCovered = works.length > 0 || (recorded.length > 0 && bill.some(isBilledPrice));
  const isMaterialCovered = isAnyCovered && recorded.every(isOut) && works.every(isCovered);
  return (line: WorkInRoom): boolean =>
    line.kind === 'material' ? isMaterialCovered : isCovered(line);
}

/** What a bill of the user's own lines comes to that holds nothing of the books; 0 for any other. */
export function chargedWithoutRecords(lines: readonly ReportLine[]): Money {
  const isRecorded = (line: ReportLine) =>
    line.qty_fact > 0 || isFromEarlier(line) || isPriceOfWork(line);
  return lines.some(isAgreedSum) && !lines.some(isRecorded) ? reportTotals(lines).billed : 0;
}
