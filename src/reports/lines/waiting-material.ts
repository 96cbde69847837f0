import type {Database} from '#/db/database';
import type {Period, Quantity, ReportLine} from '#/domain';
import {
  chargesOfRoom,
  groupBy,
  hasPriceForMore,
  isBilledPrice,
  isFlatPrice,
  isFromEarlier,
  isPriceOfWork,
  isAboutSame,
  isRecordedWork,
  isRoomPrice,
  isUsedByWork,
  markAdjusted,
  positionKey,
  qtyWithUnit,
  roomInBill,
  roundQty,
  summedQty,
  workIn,
} from '#/domain';
import {materialLines, recordedMaterial} from '#/ledger/bills/material-lines';
import {liveNorms} from '#/ledger/prices/norms';
import {workOfPeriod} from './period-model';

interface BillLines<Line = ReportLine> {
  lines: readonly Line[];
  /** What other bills charge: some of the work may be left out for their prices of rooms. */
  charged?: readonly ReportLine[];
}

interface Bill<Line> extends BillLines<Line> {
  includeMaterials: boolean;
}

/** Material that was written off on the object. */
interface Used {
  /** The line that bills it. */
  position: string;
  source_id: string;
  zone: string;
  qty: Quantity;
  /** The works that took it, as bills with rooms and without them list those; null if no record of work tells. */
  works: readonly string[] | null;
}

export function usedMaterial(db: Database, objectId: string, period: Period): Used[] {
  const records = groupBy(workOfPeriod(db, objectId, period), ({id}) => id);
  const {usedUp} = recordedMaterial(db, objectId, period);
  const positions = new Map(
    materialLines(usedUp).flatMap(({line, writeoff_ids}) =>
      writeoff_ids.map(id => [id, positionKey(line)]),
    ),
  );
  const norms = groupBy(liveNorms(db), ({material_id}) => material_id);
  return usedUp.flatMap(({id, output_id, source_id, qty, customer_qty}) => {
    const [position, done] = [positions.get(id), records.get(output_id ?? '')];
    if (!position) return [];
    const use = {position, source_id, qty: qty - customer_qty};
    if (!done) return {...use, zone: '', works: null};
    const zone = roomInBill(done[0].zone);
    const takers = norms.get(source_id)?.map(norm => norm.work_type_id);
    const byNorm = done.filter(work => takers?.includes(work.source_id));
    const works = (byNorm.length > 0 ? byNorm : done).flatMap(work =>
      [zone, null].map(room => workIn({...work, zone: room})),
    );
    return {...use, zone, works};
  });
}

/** What the records have used of which none of these lines has any work. */
function usedByOthers(lines: readonly ReportLine[], used: readonly Used[]): Used[] {
  const works = new Set(lines.filter(isRecordedWork).map(workIn));
  return used.filter(use => use.works && !use.works.some(work => works.has(work)));
}

/**
 * What other bills ask for rooms, or for all of them, that may have taken material of this one: those where it has work,
 * or each of them if it has only leftovers.
 */
export function pricesOfOpenRooms(
  lines: readonly ReportLine[],
  charged: readonly ReportLine[],
): ReportLine[] {
  const works = lines.filter(({kind}) => kind === 'work');
  return charged.filter(
    price =>
      isPriceOfWork(price) &&
      (works.length === 0 || works.some(work => chargesOfRoom([price], work).length > 0)),
  );
}

/** All prices that may include material of no record. */
const pricesBeside = ({lines, charged = []}: BillLines): ReportLine[] => [
  ...lines.filter(line => isRoomPrice(line) || isBilledPrice(line)),
  ...charged.filter(isFlatPrice),
  ...pricesOfOpenRooms(lines, charged),
];

/**
 * Puts material of no record into this room with a price, unless the books tell what was done there, and only works that
 * the bill charges by themselves take it.
 */
function perhapsInPrices(bill: BillLines, used: readonly Used[], zone: string): readonly Used[] {
  const {lines} = bill;
  const prices = pricesBeside(bill);
  if (prices.length === 0) return used;
  const isTold = prices.every(price => lines.some(line => chargesOfRoom([price], line).length > 0));
  const out = new Set(
    lines
      .filter(line => line.kind === 'work' && (line.qty_billed === 0 || isRoomPrice(line)))
      .map(line => workIn({...line, zone: null})),
  );
  const bySource = groupBy(used, ({source_id}) => source_id);
  const isOfOthers = ({source_id}: Used): boolean => {
    const takers = bySource.get(source_id)!.flatMap(({works}) => works ?? []);
    return isTold && takers.length > 0 && !takers.some(work => out.has(work));
  };
  return used.map(use => (use.works || isOfOthers(use) ? use : {...use, zone, works: []}));
}

/** What works have used that the bill doesn't charge by themselves: they wait, or a price for their room includes them. */
const usedBeside = (bill: BillLines, used: readonly Used[], zone = ''): Used[] =>
  usedByOthers(
    bill.lines.filter(line => line.qty_billed > 0 && !isRoomPrice(line)),
    perhapsInPrices(bill, used, zone),
  );

export interface InPrices {
  /** Those that the user has taken out of a bill as a part of a price beside them, each as a work in its room. */
  works: readonly string[];
  /** The material of the bill's days. */
  used: readonly Used[];
}

export const NONE_IN_PRICES: InPrices = {works: [], used: []};

/**
 * Tells how much still waits of what is out of this bill: works in a price don't, nor does the material that they have
 * used, whatever is billed on top of that price.
 */
export function stillWaiting(
  inPrices: InPrices,
  {lines}: BillLines,
  others: readonly BillLines[],
): (line: ReportLine, out: Quantity) => Quantity {
  // Once the price has gone from all bills they may wait, too.
  const isPriced =
    inPrices.works.length > 0 && [{lines}, ...others].some(bill => hasPriceForMore(bill.lines));
  const prices = lines.filter(isPriceOfWork);
  const isOfRoom = (line: ReportLine) => chargesOfRoom(prices, line).length > 0;
  const inRooms = lines.filter(line => isRecordedWork(line) && isOfRoom(line)).map(workIn);
  const billed = new Set(lines.filter(line => line.qty_billed > 0).map(workIn));
  // Of what is billed in part he has taken some back in: the rest may only wait.
  const works = new Set(
    [...(isPriced ? inPrices.works : []), ...inRooms].filter(work => !billed.has(work)),
  );
  if (works.size === 0) return (_, out) => out;
  const charged = others.flatMap(other => other.lines);
  const isOfPrice = ({works: takers}: Used) =>
    takers !== null && (takers.length === 0 || takers.some(work => works.has(work)));
  const used = perhapsInPrices({lines, charged}, inPrices.used, '').filter(isOfPrice);
  const places = new Set(used.map(workIn));
  const open = summedQty(used.map(({source_id, qty}) => [source_id, qty]));
  return (line, out) => {
    const {kind, source_id = '', zone} = line;
    if (kind !== 'material') return kind === 'work' && works.has(workIn(line)) ? 0 : out;
    // Bills list material without its room.
    const left = zone && !places.has(workIn(line)) ? 0 : (open.get(source_id) ?? 0);
    const part = Math.min(out, left);
    if (part > 0) open.set(source_id, roundQty(left - part));
    return roundQty(out - part);
  };
}

/**
 * What a bill has taken out, and of the material how much each room has used whose work is out of it, too. Here `charged`
 * are the lines of all bills.
 */
export function inWaitingRooms(
  taken: readonly ReportLine[],
  bill: Required<BillLines>,
  used: readonly Used[],
): ReportLine[] {
  if (taken.length === 0) return [];
  const works = taken.filter(({kind, zone}) => kind === 'work' && zone);
  // Whoever asks one price for a room may bill its material all the same.
  const charges = bill.charged.filter(isPriceOfWork);
  const pricesOf = ({zone}: ReportLine) => chargesOfRoom(charges, {zone}).length;
  const prices = pricesBeside(bill).filter(isRoomPrice);
  const rooms = [...works, ...prices].sort((one, other) => pricesOf(one) - pricesOf(other));
  // Where no room waits but those with a price, material of no record was taken out for theirs.
  const [first] = rooms;
  const zone = first && pricesOf(first) > 0 ? first.zone : undefined;
  // What was used with a price itself was taken out as a part of it.
  const ofRooms = usedBeside(bill, used, zone);
  const open = summedQty(ofRooms.map(use => [workIn(use), use.qty]));
  const atPrice = summedQty(ofRooms.map(use => [[workIn(use), use.position].join(), use.qty]));
  const isMaterial = ({kind}: ReportLine) => kind === 'material';
  const rest = new Map(taken.map(line => [line, roundQty(line.qty_fact - line.qty_billed)]));
  const parts = new Map<ReportLine, ReportLine[]>();
  // What a room has used at the price of the line comes first: the next sacks may have cost more.
  for (const isOwn of [true, false]) {
    for (const line of taken.filter(isMaterial)) {
      for (const {zone} of rooms) {
        const place = workIn({...line, zone});
        const [left, there] = [rest.get(line)!, open.get(place) ?? 0];
        const own = atPrice.get([place, positionKey(line)].join()) ?? 0;
        const qty = Math.min(left, there, isOwn ? own : there);
        if (qty <= 0) continue;
        open.set(place, roundQty(there - qty));
        rest.set(line, roundQty(left - qty));
        parts.set(line, [
          ...(parts.get(line) ?? []),
          {...line, zone, qty_fact: qty, qty_billed: 0},
        ]);
      }
    }
  }
  return taken.flatMap(line => {
    if (!isMaterial(line)) return line;
    const qty_fact = rest.get(line)!;
    const others = qty_fact > 0 ? [{...line, qty_fact, qty_billed: 0}] : [];
    return [...(parts.get(line) ?? []), ...others];
  });
}

const qtyByPosition = (used: readonly Used[]) =>
  summedQty(used.map(({position, qty}) => [position, qty]));

/** How much of a line's material is left without this. */
function restWithout(used: readonly Used[]) {
  const waiting = qtyByPosition(used);
  return (line: ReportLine): Quantity => {
    const rest = roundQty(line.qty_fact - (waiting.get(positionKey(line)) ?? 0));
    // Less than a tenth would pass for rounded, and be offered by no bill.
    return isAboutSame(rest, line.qty_fact) ? line.qty_fact : rest;
  };
}

/** Takes this material out of the bill, and such lines of earlier days; null if it has none of it. */
function withoutUsed<Line extends ReportLine>(
  used: readonly Used[],
  bill: Bill<Line>,
  textOn: (named: string) => string,
  isOfEarlier: (line: Line) => boolean = () => false,
): {text: string; lines: Line[]} | null {
  const {lines, includeMaterials} = bill;
  const isWorkBilled =
    lines.some(line => line.kind === 'work' && line.qty_billed > 0) ||
    pricesBeside(bill).length > 0;
  // Who takes out all work bills the material first.
  if (!includeMaterials || !isWorkBilled) return null;
  const restOf = restWithout(used);
  const named: string[] = [];
  const without = lines.flatMap(line => {
    const isEarlier = isOfEarlier(line);
    const qty_billed = restOf(line);
    const isOut = isUsedByWork(line) && qty_billed < line.qty_fact && qty_billed < line.qty_billed;
    if (!isOut && !isEarlier) return line;
    named.push(`${line.name}, ${qtyWithUnit(roundQty(line.qty_billed - qty_billed), line.unit)}`);
    return isEarlier ? [] : markAdjusted({...line, qty_billed});
  });
  return named.length > 0 ? {lines: without, text: textOn(named.join('; '))} : null;
}

/**
 * Takes out of the lines the material of records whose work is left out of them all, such as the paint of a room that
 * waits, also where its price is still to come. The next bill offers both.
 */
export function waitingMaterial<Line extends ReportLine>(bill: Bill<Line>, used: readonly Used[]) {
  const prices = bill.lines.filter(isPriceOfWork);
  const charged = bill.lines.filter(
    line => line.qty_billed > 0 || chargesOfRoom(prices, line).length > 0,
  );
  return withoutUsed(
    usedByOthers(charged, used),
    bill,
    named =>
      `Материал убранных работ остался в отчёте: ${named}. Если он тоже подождёт или уже выставлен, уберите его.`,
  );
}

/** Also that of rooms which the bill charges at one price. What waits goes first: the next bill takes it for what is out. */
export const materialInPrices = <Line extends ReportLine>(
  bill: Bill<Line>,
  used: readonly Used[],
) =>
  withoutUsed(
    usedBeside(bill, used),
    bill,
    named =>
      `Возможно, материал уже входит в цену комнат, выставленных одной ценой: ${named}. Если входит, уберите его, а если он для других работ, оставьте.`,
    line =>
      line.kind === 'material' &&
      isFromEarlier(line) &&
      chargesOfRoom(bill.lines, {zone: line.zone}).length > 0,
  );

/** What was taken out with works that are out stays so: the others' material is billed as they have used it. */
export function withoutTakenOut(
  bill: BillLines,
  before: readonly ReportLine[],
  used: readonly Used[],
): ReportLine[] {
  const beside = usedBeside(bill, used);
  const inLines = qtyByPosition(beside);
  const inAll = summedQty(beside.map(({source_id, qty}) => [source_id, qty]));
  const [outBefore, out] = [before, bill.lines].map(lines =>
    summedQty(
      lines
        .filter(isUsedByWork)
        .map(({source_id = '', qty_fact, qty_billed}) => [source_id, qty_fact - qty_billed]),
    ),
  );
  return bill.lines.map(line => {
    const {source_id = '', qty_billed} = line;
    const isOut = out!.get(source_id) ?? 0;
    const staysOut = Math.min(outBefore!.get(source_id) ?? 0, inAll.get(source_id) ?? 0);
    const ofLine = Math.min(qty_billed, inLines.get(positionKey(line)) ?? 0);
    const back = roundQty(Math.min(staysOut - isOut, ofLine));
    if (!isUsedByWork(line) || back <= 0) return line;
    out!.set(source_id, isOut + back);
    return markAdjusted({...line, qty_billed: roundQty(qty_billed - back)});
  });
}
