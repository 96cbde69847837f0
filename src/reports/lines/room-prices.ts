import type {Database} from '#/db/database';
import type {Period, ReportLine} from '#/domain';
import {
  asLeftOut,
  asRecorded,
  chargesOfRoom,
  formatPeriod,
  formatRub,
  groupBy,
  isCalledLike,
  isCalledPart,
  isFromEarlier,
  isPartOfPrice,
  isPriceOfTrade,
  isPriceOfWork,
  isRoomPrice,
  isSetOf,
  isSumForAll,
  isUsedByWork,
  isWhole,
  isWorkAmong,
  isWorthReminding,
  kopecks,
  lineAmount,
  linesTakenOut,
  lineTitle,
  mayInclude,
  ownRoom,
  placeKey,
  pricesFor,
  pricesForMore,
  reportTotals,
  restToBill,
  roomKey,
  roomKind,
  roomNamed,
  roomOfPrice,
  roomsOf,
  workIn,
  worksNamed,
} from '#/domain';
import {billsInForce} from '#/ledger/bills/billing';
import {recordedPricesOn, withOwnPrices, withPricesForMore} from '#/ledger/bills/room-prices';
import {linesInRooms} from '#/ledger/bills/stored-lines';
import {readDismissed} from '#/ledger/dismissed-findings';
import type {SentPeriod} from '#/reports/records/records';
import {worksInPrices} from './not-owed';
import {pricesOfOpenRooms} from './waiting-material';

export interface OtherBill {
  bill: SentPeriod;
  lines: readonly ReportLine[];
  /** The works that he has taken out of it as a part of a price. */
  inPrices: readonly string[];
}

/** Those with prices for more than one work, which are few, or all where this bill has one: its room may be charged in any. */
export const billsOfRooms = (
  db: Database,
  objectId: string,
  own?: {reportId: string; hasPrice: boolean},
): OtherBill[] => {
  const others = billsInForce(db, objectId).filter(({id}) => id !== own?.reportId);
  const priced = own?.hasPrice
    ? others
    : [...withOwnPrices(db, others), ...withPricesForMore(db, others)];
  const read = others.filter(bill => priced.includes(bill));
  // Of a price that was put off and then deleted nothing is left to charge.
  const recorded = recordedPricesOn(db, objectId);
  const isGone = (line: ReportLine) =>
    !isPriceOfWork(line) &&
    isPriceOfWork(asRecorded(line)) &&
    chargesOfRoom(recorded, {zone: line.zone}).length === 0;
  const answered = read.length > 0 ? readDismissed(db) : [];
  return read.map(bill => {
    const lines = linesInRooms(db, objectId, bill).filter(line => !isGone(line));
    return {bill, lines, inPrices: worksInPrices(answered, bill.id)};
  });
};

/** The prices that stand for some of this work, with what it comes to in each room, or at a price for everything. */
const pricesOf = (lines: readonly ReportLine[], works: readonly ReportLine[]) =>
  lines.filter(isPriceOfWork).flatMap((price, _, prices) => {
    const done = works.filter(work => chargesOfRoom(prices, work).includes(price));
    return Array.from(
      groupBy(done, ({zone}) => (isRoomPrice(price) ? zone : undefined)),
      ([zone, own]) => {
        const names = [...new Set(own.map(work => work.name))].join(', ');
        return {name: price.name, zone, names, work: reportTotals(own).billed};
      },
    );
  });

const worksOf = <Line extends ReportLine>(lines: readonly Line[], isBilled: boolean): Line[] =>
  lines.filter(({kind, qty_billed}) => kind === 'work' && qty_billed > 0 === isBilled);

/** Why a new bill begins without some of its work and material. */
export function inRoomPrices(bill: readonly ReportLine[], others: readonly OtherBill[]): string[] {
  const notesOn = (lines: readonly ReportLine[], where = '') =>
    pricesOf(lines, worksOf(bill, false)).map(({name, names, zone}) => {
      const [out, all] = zone
        ? [`В комнате «${zone}» выключено`, 'всю комнату']
        : ['Выключено', 'все работы'];
      const text = `${out}: ${names}. «${name}»${where} стоит за ${all}. Что сделано сверх этой цены, включите.`;
      return {zone, text};
    });
  const notes = [
    ...notesOn(bill),
    ...others.flatMap(other => notesOn(other.lines, ` в отчёте за ${formatPeriod(other.bill)}`)),
    ...[{lines: bill}, ...others].flatMap(({lines}) => notesOn(lines.map(asRecorded))),
  ];
  // A room that is paid in parts has a price in each of them.
  const works = Array.from(groupBy(notes, note => note.zone).values(), ([{text}]) => text);
  const out = bill.filter(line => isUsedByWork(line) && line.qty_billed < line.qty_fact);
  const charged = others.flatMap(({lines}) => lines);
  // In other rooms the user has taken it out himself.
  if (out.length === 0 || pricesOfOpenRooms(bill, charged).length === 0) return works;
  const named = out.map(({name}) => name).join(', ');
  return [
    ...works,
    `Выключен материал: ${named}. Если заказчик платит за него отдельно, включите его.`,
  ];
}

/** Works that may be part of a price beside them, though nothing tells so: «Дом Петровых под ключ», or «Ремонт санузла». */
interface PerhapsInPrice<Line> {
  text: string;
  works: Line[];
  /** The recorded work in which the user settles it. */
  record?: {label: string; work: ReportLine};
}

export function besidePrices<Line extends ReportLine>(
  bill: readonly Line[],
  others: readonly OtherBill[] = [],
  inPrices: readonly string[] = [],
): PerhapsInPrice<Line>[] {
  const all = [...bill, ...others.flatMap(({lines}) => lines)].map(asRecorded);
  const rooms = roomsOf(all, []);
  const charges = all.filter(isPriceOfWork);
  const isPrice = (line: ReportLine) => isSumForAll(line) || isOfPlace(line.name, rooms);
  // What he had taken out and has put back comes on top of the price; what is done since may not.
  const isPutBack = (work: Line) =>
    isWorkAmong(inPrices, work) &&
    bill.every(line => line.qty_billed >= line.qty_fact || workIn(line) !== workIn(work));
  let left = worksOf(bill, true).filter(
    line => !isPrice(line) && !isPutBack(line) && chargesOfRoom(charges, line).length === 0,
  );
  const ofRooms = charges.filter(isRoomPrice);
  const priced = bill.filter(
    line => line.qty_billed > 0 && !isRoomPrice(line) && !isOfSomeRoom(line),
  );
  const placed = priced.filter(line => isOfPlace(line.name, rooms) || isPriceOfTrade(line));
  const notes: PerhapsInPrice<Line>[] = [];
  const noteOn = (lead: string, mayBeIn: (work: Line) => boolean, isUnclear = false) => {
    const works = left.filter(mayBeIn);
    const [work] = works;
    if (!work) return;
    left = left.filter(line => !works.includes(line));
    const sum = formatRub(reportTotals(works).billed);
    const advice = isUnclear
      ? 'Если они сделаны в комнате со своей ценой, укажите её в их записи.'
      : 'Если они входят в цену, уберите их.';
    const text = `${lead} на ${sum}: ${largestOf(works)}. ${advice}`;
    notes.push({text, works, ...(isUnclear && {record: {label: 'Указать комнату', work}})});
  };
  // A work beside the prices of two trades may be in either.
  const noteBeside = (
    standFor: (work: Line) => readonly ReportLine[],
    leadOf: (titles: string) => string,
  ) => {
    const titlesOf = (work: Line) =>
      [...new Set(standFor(work).map(price => `«${titleOf(price)}»`))].join(', ');
    for (const [titles, works] of groupBy(left, titlesOf)) {
      if (titles) noteOn(leadOf(titles), work => works.includes(work));
    }
  };
  const done = worksNamed(all);
  const isFor = (price: ReportLine, work: Line) => {
    const named = roomNamed(price.name, rooms);
    const room = ownRoom(price) ?? named;
    const isThere = !room || roomKey(room) === roomKey(work.zone);
    return isThere && (named !== undefined || mayInclude(price, work, done));
  };
  noteBeside(
    work =>
      priced.filter(price => (placed.includes(price) ? isFor(price, work) : isSetOf(price, work))),
    titles => `Рядом с ${titles} выставлены другие работы`,
  );
  for (const {bill: before, lines, inPrices: said} of others) {
    // Beside which he has taken out works as a part of it, whatever it comes to.
    const sums = said.length > 0 ? lines : [];
    const prices = [...pricesForMore(lines), ...sums.filter(isPriceOfTrade)];
    const since = `В отчёте за ${formatPeriod(before)} уже стоит`;
    noteBeside(
      work => [...pricesFor(prices, work, done), ...sums.filter(sum => isSetOf(sum, work))],
      titles => `${since} ${titles}, а здесь выставлены работы`,
    );
  }
  const isRoomless = (work: Line) => ofRooms.length > 0 && !ownRoom(work);
  noteOn('Выставлены работы без комнаты', isRoomless, true);
  for (const price of ofRooms) {
    const lead = `Рядом с «${price.name}» выставлены работы похожей комнаты`;
    const room = price.zone!;
    // «Санузел 2» is another one than «Санузел», unless that is the price of two.
    const isLike = ({zone = ''}: Line) =>
      isCalledLike(room, zone) && (price.qty_billed > 1 || numbersIn(zone) === numbersIn(room));
    // «Комната» may be the bedroom or another one.
    const isClear = (work: Line) => ![room, work.zone!].some(name => roomKind(name) === 'комната');
    noteOn(lead, work => isLike(work) && isClear(work));
    noteOn(lead, isLike, true);
  }
  return [...notes, ...refusedPrices(bill, others)];
}

/** Whoever bills by the metre while the price waits has perhaps agreed on that: then the price is void. */
function refusedPrices<Line extends ReportLine>(
  bill: readonly Line[],
  others: readonly OtherBill[],
): PerhapsInPrice<Line>[] {
  const all = [...bill, ...others.flatMap(({lines}) => lines)];
  const waiting = all
    .map(asRecorded)
    .filter(line => isPriceOfWork(line) && chargesOfRoom(all, {zone: line.zone}).length === 0);
  return waiting.flatMap(price => {
    const works = worksOf(bill, true).filter(work => chargesOfRoom([price], work).length > 0);
    const text = `Цена «${price.name}» не выставлена, а работы, за которые она стоит, выставлены. Если за них платят по метрам, удалите цену в её записи, иначе она закроет и новые работы.`;
    return works.length > 0
      ? {text, works, record: {label: 'Открыть запись с ценой', work: price}}
      : [];
  });
}

/** «Комната под ключ» as an own line without its room: only the user knows which it is. */
const isOfSomeRoom = (line: ReportLine): boolean =>
  line.kind === 'extra' && !line.zone && roomKey(roomOfPrice(line.name)) === 'комната';

const MOST_NAMED = 3;

/** By their names, those that cost the most first. */
export function largestOf(works: readonly ReportLine[]): string {
  const sums = groupBy(works, ({name}) => name);
  const names = Array.from(sums, ([name, own]) => ({name, sum: reportTotals(own).billed}))
    .sort((a, b) => b.sum - a.sum)
    .map(({name}) => name);
  const more = names.length > MOST_NAMED ? ` и ещё ${names.length - MOST_NAMED}` : '';
  return names.slice(0, MOST_NAMED).join(', ') + more;
}

const titleOf = (price: ReportLine) => lineTitle({name: price.name, zone: ownRoom(price)});

const numbersIn = (room: string) => room.match(/\d+/g)?.join();

/** «Квартира под ключ», «Комната» or «Большая комната»: a price for more than one work. */
const isOfPlace = (name: string, rooms: readonly string[]): boolean =>
  isWhole(name) || roomKind(name) !== undefined || roomNamed(name, rooms) !== undefined;

/**
 * A room is often paid in two halves, and its work recorded as a whole. Of one record each part is what is left, and who
 * calls it a part says so.
 */
const paidInParts = (price: ReportLine, {bill, lines}: OtherBill): string[] =>
  chargesOfRoom(lines, {zone: price.zone})
    .filter(line => isRoomPrice(line) && !isCalledPart(price.name))
    .filter(
      line => !line.source_id || line.source_id !== price.source_id || isPartOfPrice(line, lines),
    )
    .map(
      line =>
        `За комнату «${price.zone}» уже выставлено ${formatRub(reportTotals([line]).billed)}: «${line.name}» в отчёте за ${formatPeriod(bill)}. Если «${price.name}» - вся цена, вычтите это.`,
    );

/** Whoever has taken off a price what is billed in its room already has done what the draft asks. */
function isLoweredBy(
  others: readonly ReportLine[],
  price: ReportLine,
  bill: readonly ReportLine[],
): boolean {
  const off = lineAmount(price.qty_billed, price.price_fact - price.price_billed);
  if (off <= 0) return false;
  const isThere = ({kind, zone}: ReportLine) =>
    kind !== 'material' && chargesOfRoom([price], {zone}).length > 0;
  const {billed} = reportTotals(others.filter(isThere));
  return !isPartOfPrice(price, bill) && !isWorthReminding(kopecks(billed - off));
}

/**
 * The customer would pay for a room at its price, and for its work as well. A draft of these days began without that work:
 * what stands beside an earlier price or its own the user has switched on, as done beyond it.
 */
export function chargedTwice(
  bill: readonly ReportLine[],
  others: readonly OtherBill[],
  draft?: Period | null,
): string[] {
  const ofOthers = others.flatMap(({lines}) => lines);
  const isSettled = (line: ReportLine) => restToBill(line, ofOthers).length === 0;
  const settled = new Set(linesTakenOut(bill).filter(isSettled).map(placeKey));
  const rests = linesTakenOut(ofOthers).flatMap(line =>
    line.kind === 'extra' ? asLeftOut(line) : [],
  );
  const isRest = (line: ReportLine) =>
    rests.some(rest => placeKey(rest) === placeKey(line) && line.qty_billed <= rest.qty_billed);
  const asked = bill.filter(
    line => !settled.has(placeKey(line)) && !isRest(line) && !isLoweredBy(ofOthers, line, bill),
  );
  // Those beside a price of this bill are named with that.
  const prices = bill.filter(isPriceOfWork);
  const unpriced = worksOf(bill, true).filter(work => chargesOfRoom(prices, work).length === 0);
  const noteOn = (price: string, zone: string | undefined, where: string, way: string) => {
    const all = zone ? 'всю комнату, а работы в ней' : 'все работы, а некоторые';
    return `Строка ${price} стоит за ${all} выставлены и ${where}. Если они входят в эту цену и ещё не вычтены из неё, ${way}.`;
  };
  const noteHere = (price: string, zone?: string) => noteOn(price, zone, 'здесь', 'уберите их');
  const ofSomeRoom = worksOf(bill, true).length > 0 ? bill.filter(isOfSomeRoom) : [];
  const notes = [
    ...ofSomeRoom.map(
      ({name}) =>
        `«${name}»: не указано, какая это комната. Укажите её в этой строке, чтобы заказчик не заплатил за её работы дважды.`,
    ),
    ...pricesOf(bill, draft ? [] : worksOf(bill, true)).map(({name, zone}) =>
      noteHere(`«${name}»`, zone),
    ),
    ...asked
      .filter(line => isRoomPrice(line) && !isFromEarlier(line))
      .flatMap(price => others.flatMap(other => paidInParts(price, other))),
    ...others.flatMap(other => {
      const there = `в отчёте за ${formatPeriod(other.bill)}`;
      return [
        ...pricesOf(other.lines, draft && other.bill.from < draft.from ? [] : unpriced).map(
          ({name, zone}) => noteHere(`«${name}» ${there}`, zone),
        ),
        ...pricesOf(asked, worksOf(other.lines, true)).map(({name, zone, work}) =>
          noteOn(`«${name}»`, zone, `${there} на ${formatRub(work)}`, 'уменьшите её'),
        ),
      ];
    }),
  ];
  return [...new Set(notes)];
}
