import {isDelivery} from './material-groups';
import type {Money} from './money';
import {nameScore} from './named-sites';
import {isFromEarlier, percentOfMaterial, reportTotals} from './report-lines';
import type {LineFigures, ReportLine, ReportLineKind} from './report-lines';
import {NO_ZONE, roomInBill, roomKey, zoneTitles} from './report-model';

// Who agrees one price for a room, «Ванная под ключ», isn't paid for the work there besides. It is a line of the user's
// own, or recorded as work.

type LineInRoom = LineFigures & {zone?: string | null; priced_room?: string | undefined};

/** An own line that may stand for work. Delivery stands for none: who bills material first has it there. */
export const isAgreedSum = (line: LineFigures): boolean =>
  line.kind === 'extra' &&
  percentOfMaterial(line) === null &&
  line.qty_billed * line.price_billed > 0 &&
  !isDelivery(line.name);

/** Under which room this bill lists work with this note: one that isn't split by rooms has none. */
export const listedRoom = (bill: readonly LineInRoom[], note?: string | null) =>
  bill.every(({kind, qty_fact, zone}) => kind !== 'work' || qty_fact === 0 || zone)
    ? roomInBill(note)
    : undefined;

export const WHOLE = 'под ключ';

/** It is an agreed price itself, as «Коридор под ключ, остаток»: no other price stands for it. */
const isOwnPrice = ({name}: {name?: string}): boolean => name !== undefined && name.includes(WHOLE);

export const isBilledPrice = (line: LineInRoom): boolean =>
  isOwnPrice(line) && line.qty_billed * line.price_billed > 0;

const FLAT = /(?<!\p{L})(?:квартир|дом|дач|офис)/iu;

/** It may stand for the work of all rooms. */
export const isFlatPrice = (line: LineInRoom): boolean =>
  isBilledPrice(line) && FLAT.test(line.name);

/** What one room is called: «Санузел под ключ» in «Ванная» is its price, and on «2 этаж» a part of the work. */
const CALLED_ALIKE = [
  'санузел|с/у|туалет|ванная(?: комната)?',
  'комната|спальня|детская|зал|гостиная|кабинет',
  'коридор|прихожая',
];

const ONE_ROOM = CALLED_ALIKE.map(names => new RegExp(`(?<!\\p{L})(?:${names})(?!\\p{L})`, 'iu'));

const isPriceOfPlace = (line: LineInRoom): boolean =>
  Boolean(line.zone) && (isAgreedSum(line) || (isBilledPrice(line) && isOfAll(line)));

/** A line that charges all of a room at once: one of the user's own, or work that is recorded so. */
export const isRoomPrice = (line: LineInRoom): boolean =>
  Boolean(line.priced_room) || isPriceOfPlace(line);

/** How rooms of its kind are called, if the name is that of one room. */
function roomsCalledSo(name: string): RegExp | undefined {
  const [room = ''] = name.replaceAll(OF_WHOLE, '').match(/\p{L}[\p{L} ]*\p{L}/u) ?? [];
  return ONE_ROOM.find(names => names.exec(room)?.[0] === room);
}

const isOfAll = ({name, zone}: LineInRoom): boolean =>
  roomsCalledSo(name)?.test(zone!) || roomNamed(name, [zone!]) !== undefined;

/** «Санузел под ключ» may be the price of «Ванная». */
export const isCalledLike = (name: string, room: string): boolean =>
  Boolean(roomsCalledSo(name)?.test(room));

/** «Санузел под ключ» was recorded without a place, and may be for «Ванная» besides «Санузел»: only the user knows. */
export const mayBeFor = ({name, priced_room}: LineInRoom, room: string): boolean =>
  priced_room !== undefined && isCalledLike(name, room);

const OTHER_ROOMS =
  'кухня|столовая|душевая|холл|балкон|лоджия|кладовая|гардеробная|постирочная|котельная';

const ROOM = new RegExp(
  `^(?:${[...CALLED_ALIKE, OTHER_ROOMS].join('|')})(?:-\\p{L}+| комната)?(?: \\d+)?$`,
  'iu',
);

/** The room that «Кухня под ключ» is the price of, wherever it is recorded. */
export function roomOfPrice(name: string): string | undefined {
  const room = name
    .replaceAll(OF_WHOLE, ' ')
    .replace(/[\s,.]+/g, ' ')
    .trim();
  return isOwnPrice({name}) && ROOM.test(room) ? room : undefined;
}

type WorkInRoom = {kind?: ReportLineKind; name?: string; zone?: string | null};

/** Those that stand for this work, or for all in this room. */
export const chargesOfRoom = <Line extends LineInRoom>(
  bill: readonly Line[],
  work: WorkInRoom,
): Line[] => {
  const room = roomKey(work.zone);
  if (!room || isOwnPrice(work)) return [];
  return bill.filter(line => isRoomPrice(line) && roomKey(line.priced_room ?? line.zone) === room);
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
  const isPrice = isOwnPrice(work) || roomsCalledSo(work.name ?? '') !== undefined;
  return agreedSums(bill).filter(
    line =>
      (!line.zone || line.zone === NO_ZONE || roomKey(line.zone) === roomKey(work.zone)) &&
      !(isPrice && isOwnPrice(line) && !isFlatPrice(line)),
  );
};

/** The rooms for one of which an own line may be: first those in which its bill has work, then others of the object. */
export function roomsOf(lines: readonly LineInRoom[], others: readonly string[]): string[] {
  const worked = lines.filter(({kind}) => kind !== 'extra');
  const titles = zoneTitles([...worked, ...others.map(zone => ({zone}))]);
  return [...titles.values()].filter(zone => zone !== NO_ZONE);
}

/** A typed room as it heads a part of the bill, which may have work there. */
export const roomSpelt = (typed: string, rooms: readonly string[]): string | undefined =>
  zoneTitles([...rooms, typed].map(zone => ({zone}))).get(roomKey(typed) ?? '');

/** What the name of a price for all of a room says besides the room, perhaps of one that is paid in parts. */
const OF_WHOLE =
  /(?<!\p{L})(?:под ключ|ремонт|отделк|работ|цел|полност|вс[её]|вся|половин|част|аванс|предоплат|остат|сейчас)\p{L}*/giu;

/** The room that the name of an own line plainly means: «Спальня под ключ». «Спальня, откосы» is a part of its work. */
export function roomNamed(name: string, rooms: readonly string[]): string | undefined {
  const meant = name.replaceAll(OF_WHOLE, ' ');
  const hasNumbers = (room: string) => (room.match(/\d+/g) ?? []).every(no => name.includes(no));
  // «Спальня под ключ» is «Спальня» rather than «Спальня родителей».
  const isWhole = (room: string) => nameScore(room, meant) === nameScore(room, room);
  const words = nameScore(meant, meant);
  const named = rooms.filter(
    room => words > 0 && nameScore(meant, room) === words && hasNumbers(room),
  );
  const [whole, ...others] = named.some(isWhole) ? named.filter(isWhole) : named;
  return others.length === 0 ? whole : undefined;
}

/** Finds the room of «Туалет под ключ» that was recorded without one, or together with the price of «Ванная». */
export function otherRoomNamed(rooms: readonly string[]) {
  // «Электроточка под ключ» may be in each of them.
  const named = new Map<string, string | undefined>();
  return ({name, zone}: {name: string; zone?: string | undefined}): string | undefined => {
    if (!named.has(name)) named.set(name, roomNamed(name, rooms));
    const room = named.get(name);
    const isOfPlace = room && zone && roomNamed(name, [zone.replace(/\d+/g, '')]);
    return isOfPlace ? undefined : room;
  };
}

/** An own line as the price for this room, if it can be one. */
export const inRoom = (line: ReportLine, zone: string | undefined): ReportLine =>
  zone && isAgreedSum(line) ? {...line, zone} : line;

/**
 * What the user's own lines stand for, however late it is entered: a price for a room for all work there, and an agreed
 * sum for all of the bill's days, where he has taken all work out. Material goes with the work unless some is billed.
 */
export function coveredByOwnLines(bill: readonly LineInRoom[]) {
  const recorded = bill.filter(line => line.qty_fact > 0);
  const works = recorded.filter(line => line.kind === 'work' && !isBilledPrice(line));
  const isOut = ({qty_billed}: LineInRoom) => qty_billed === 0;
  const isAllOut = works.length > 0 && works.every(isOut);
  const isCovered = (work: WorkInRoom) =>
    (isAllOut && agreedSumsFor(bill, work).length > 0) || chargesOfRoom(bill, work).length > 0;
  const isMaterialCovered = works.length > 0 && recorded.every(isOut) && works.every(isCovered);
  return (line: WorkInRoom): boolean =>
    line.kind === 'material' ? isMaterialCovered : isCovered(line);
}

/** What a bill of the user's own lines comes to that holds nothing of the books; 0 for any other. */
export function chargedWithoutRecords(lines: readonly ReportLine[]): Money {
  const isRecorded = (line: ReportLine) =>
    line.qty_fact > 0 || isFromEarlier(line) || isRoomPrice(line);
  return lines.some(isAgreedSum) && !lines.some(isRecorded) ? reportTotals(lines).billed : 0;
}
