import type {Database} from '#/db/database';
import type {ReportLine} from '#/domain';
import {
  chargesOfRoom,
  formatPeriod,
  formatRub,
  groupBy,
  isBilledPrice,
  isCalledLike,
  isFlatPrice,
  isFromEarlier,
  isPartOfPrice,
  isRoomPrice,
  isUsedByWork,
  otherRoomNamed,
  reportTotals,
  roomKey,
  roomNamed,
  roomsOf,
} from '#/domain';
import {billsInForce} from '#/ledger/bills/billing';
import {withOwnPrices} from '#/ledger/bills/room-prices';
import {linesInRooms} from '#/ledger/bills/stored-lines';
import type {SentPeriod} from '#/reports/records/records';

export interface OtherBill {
  bill: SentPeriod;
  lines: readonly ReportLine[];
}

/** Those with prices for rooms, which are few, or all where this bill has one: its room may be charged in any. */
export const billsOfRooms = (
  db: Database,
  objectId: string,
  own?: {reportId: string; hasPrice: boolean},
): OtherBill[] => {
  const others = billsInForce(db, objectId).filter(({id}) => id !== own?.reportId);
  const read = own?.hasPrice ? others : withOwnPrices(db, others);
  return read.map(bill => ({bill, lines: linesInRooms(db, objectId, bill)}));
};

/** The prices for whole rooms in which some of this work was done, with what it comes to in each. */
const pricesOf = (prices: readonly ReportLine[], works: readonly ReportLine[]) =>
  prices.flatMap(price => {
    const done = works.filter(work => chargesOfRoom([price], work).length > 0);
    return Array.from(
      groupBy(done, ({zone}) => zone),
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
    pricesOf(lines, worksOf(bill, false)).map(({name, names, zone}) => ({
      zone,
      text: `В комнате «${zone}» выключено: ${names}. «${name}»${where} стоит за всю комнату. Что сделано сверх этой цены, включите.`,
    }));
  const notes = [
    ...notesOn(bill),
    ...others.flatMap(other => notesOn(other.lines, ` в отчёте за ${formatPeriod(other.bill)}`)),
  ];
  // A room that is paid in parts has a price in each of them.
  const works = Array.from(groupBy(notes, note => note.zone).values(), ([{text}]) => text);
  const hasPrice = others.some(({lines}) => lines.some(isRoomPrice));
  const out = bill.filter(line => isUsedByWork(line) && line.qty_billed < line.qty_fact);
  if (!hasPrice || out.length === 0) return works;
  const named = out.map(({name}) => name).join(', ');
  return [
    ...works,
    `Выключен материал: ${named}. Если заказчик платит за него отдельно от цены комнаты, включите его.`,
  ];
}

/**
 * What may be the price of the `works` beside it, though no room tells of which: «Квартира под ключ», or «Ремонт
 * санузла».
 */
export function besidePrices<Line extends ReportLine>(
  bill: readonly Line[],
  others: readonly OtherBill[] = [],
): {text: string; works: Line[]}[] {
  const works = worksOf(bill, true);
  const all = [...bill, ...others.flatMap(({lines}) => lines)];
  const rooms = roomsOf(all, []);
  const roomOf = ({zone}: ReportLine) => rooms.find(room => room === zone);
  const isPrice = (line: ReportLine) =>
    isBilledPrice(line) ||
    (line.kind === 'work' &&
      (/^комната$/i.test(line.name) || roomNamed(line.name, rooms) !== undefined));
  const ordinary = works.filter(line => !isPrice(line));
  const noteOn = (lead: string, beside: Line[]) => {
    const sum = formatRub(reportTotals(beside).billed);
    const text = `${lead} на ${sum}. Если они входят в эту цену, уберите их.`;
    return beside.length > 0 ? [{text, works: beside}] : [];
  };
  const otherRoomOf = otherRoomNamed(rooms);
  const prices = bill.filter(line => line.qty_billed > 0 && isPrice(line));
  const notes = prices.flatMap(price => {
    const other = otherRoomOf(price);
    if (isRoomPrice(price) && !other) {
      // Where nothing was done in the room of that name, another one of its kind may be meant.
      const isBegun = all.some(
        line => line.kind === 'work' && line.zone === price.zone && !isPrice(line),
      );
      const mayBeIt = ({zone}: ReportLine) =>
        zone !== undefined &&
        isCalledLike(price.name, zone) &&
        // «Санузел 2» is another one than «Санузел».
        roomNamed(zone.replace(/\d+/g, ''), [price.zone!.replace(/\d+/g, '')]) === undefined &&
        chargesOfRoom(all, {zone}).length === 0;
      const lead = `Рядом с «${price.name}» выставлены работы похожей комнаты`;
      return isBegun ? [] : noteOn(lead, ordinary.filter(mayBeIt));
    }
    const room = other ?? roomOf(price);
    const beside = ordinary.filter(line => !room || (roomOf(line) ?? room) === room);
    return noteOn(`Рядом с «${price.name}» выставлены другие работы`, beside);
  });
  const unfinished = putOff(all).flatMap(price => {
    const ofRoom = ordinary.filter(work => roomKey(work.zone) === roomKey(price.zone));
    return noteOn(`Цена «${price.name}» не выставлена, а работы этой комнаты выставлены`, ofRoom);
  });
  const [before] = others.flatMap(other =>
    other.lines
      .filter(isFlatPrice)
      .map(({name}) => `В отчёте за ${formatPeriod(other.bill)} уже стоит «${name}»`),
  );
  if (!before || notes.length > 0) return [...notes, ...unfinished];
  return noteOn(`${before}, а здесь выставлены работы`, ordinary);
}

/** The recorded prices of rooms that none of the bills charges yet. */
const putOff = (lines: readonly ReportLine[]): ReportLine[] =>
  lines.filter(
    line =>
      line.kind === 'work' &&
      line.qty_billed === 0 &&
      isRoomPrice({...line, qty_billed: line.qty_fact}) &&
      chargesOfRoom(lines, {zone: line.zone}).length === 0,
  );

/** A room is often paid in two halves, and its work recorded as a whole. Of one record each part is what is left. */
const paidInParts = (price: ReportLine, {bill, lines}: OtherBill): string[] =>
  chargesOfRoom(lines, {zone: price.zone})
    .filter(line => !line.source_id || line.source_id !== price.source_id || isPartOfPrice(line))
    .map(
      line =>
        `За комнату «${price.zone}» уже выставлено ${formatRub(reportTotals([line]).billed)}: «${line.name}» в отчёте за ${formatPeriod(bill)}. Если «${price.name}» - вся цена, вычтите это.`,
    );

/** The customer would pay for a room at its price, and for its work as well. */
export function chargedTwice(bill: readonly ReportLine[], others: readonly OtherBill[]): string[] {
  const noteOn = (price: string, where: string, way: string) =>
    `Строка ${price} стоит за всю комнату, а работы в ней выставлены и ${where}. Если они входят в эту цену и ещё не вычтены из неё, ${way}.`;
  const noteHere = (price: string) => noteOn(price, 'здесь', 'уберите их');
  const notes = [
    ...pricesOf(bill, worksOf(bill, true)).map(({name}) => noteHere(`«${name}»`)),
    ...bill
      .filter(line => isRoomPrice(line) && !isFromEarlier(line))
      .flatMap(price => others.flatMap(other => paidInParts(price, other))),
    ...others.flatMap(other => {
      const there = `в отчёте за ${formatPeriod(other.bill)}`;
      return [
        ...pricesOf(other.lines, worksOf(bill, true)).map(({name}) =>
          noteHere(`«${name}» ${there}`),
        ),
        ...pricesOf(bill, worksOf(other.lines, true)).map(({name, work}) =>
          noteOn(`«${name}»`, `${there} на ${formatRub(work)}`, 'уменьшите её'),
        ),
      ];
    }),
  ];
  return [...new Set(notes)];
}
