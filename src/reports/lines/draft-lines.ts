import {and, eq, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {reports} from '#/db/schema/records';
import type {DroppedEdit, FactRow, Money, Period, ReportLine} from '#/domain';
import {
  agreedSumsFor,
  applyMarkup,
  asRecorded,
  billedMarkup,
  billsUsedMaterial,
  carryAdjustments,
  chargedOf,
  chargesOfRoom,
  coveredByOwnLines,
  droppedEdits,
  factLines,
  groupBy,
  isAgreedSum,
  isCalledLike,
  isFromEarlier,
  isPriceOfWork,
  isRoomPrice,
  isSumForAll,
  isUsedByWork,
  isWhole,
  linesTakenOut,
  linesToStore,
  listedRoom,
  markAdjusted,
  mayInclude,
  NO_ZONE,
  pairLines,
  placeKey,
  pricesFor,
  pricesForMore,
  reportTotals,
  restToBill,
  roomKey,
  roundedWithin,
  shownAgain,
  stillLeft,
  takenForFlat,
  visibleLines,
  worksNamed,
} from '#/domain';
import {agreedAt, billsInForce, hasAgreedTo} from '#/ledger/bills/billing';
import {isDeletedBefore} from '#/ledger/bills/held-work';
import {recordedMaterial, withoutIncluded} from '#/ledger/bills/material-lines';
import type {ObjectMarkup} from '#/ledger/bills/markup';
import {objectMarkup} from '#/ledger/bills/markup';
import {materialPricedAnew} from '#/ledger/bills/priced-anew';
import {
  billedPricesOn,
  pricesAfter,
  pricesOfRooms,
  recordedPricesOn,
} from '#/ledger/bills/room-prices';
import {linesAfter, linesInRooms, linesStoredAt, storedLines} from '#/ledger/bills/stored-lines';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import type {SentPeriod} from '#/reports/records/records';
import {liveReport, periodOf, reportsOfDays, reportSplitZones} from '#/reports/records/records';
import {asSent, withoutLateWork} from './as-sent';
import {loweredCharges} from './expenses';
import type {PerhapsOwed} from './not-owed';
import {perhapsOwed} from './not-owed';
import {workRows} from './period-model';
import {inWaitingRooms, usedMaterial, withoutTakenOut} from './waiting-material';

export interface DraftLines {
  lines: ReportLine[];
  markup: ObjectMarkup;
  /** Whether the customer pays for the material that the work used. */
  includeMaterials: boolean;
  /** What was typed on stored lines and fits none of the new ones. */
  dropped: readonly DroppedEdit[];
}

/** What is changed on an open report and not stored yet. */
export interface UnsavedEdits {
  change: (stored: ReportLine[]) => ReportLine[];
  markup?: ObjectMarkup;
}

/**
 * The lines of a report as the books have them today, with the changes made by hand laid over them.
 * They come from the report of this id, whatever its days, else from the last changed of these days.
 */
export function reportDraft(
  db: Database,
  objectId: string,
  period: Period,
  workRows: readonly FactRow[],
  reportId?: string,
  unsaved?: UnsavedEdits,
): DraftLines {
  const id = reportId ?? reportsOfDays(db, objectId, period)[0]?.id;
  const {sent, ...draft} = ofRecords(db, objectId, period, workRows, id, unsaved);
  const now = withLeftOutNow(db, objectId, period, draft.lines);
  const lines = applyMarkup(now, draft.markup);
  return {...draft, lines: sent ? roundedWithin(lines, {...draft, ...sent}) : lines};
}

/** What it charges of what earlier bills have left out follows their records, and goes where one charges it after all. */
function withLeftOutNow(
  db: Database,
  objectId: string,
  period: Period,
  lines: ReportLine[],
): ReportLine[] {
  const charges = lines.filter(isFromEarlier);
  if (charges.length === 0) return lines;
  const {then, now, all} = leftOut(db, objectId, period);
  const [stood, stands] = [then, now].map(left => chargedOf(linesOf(left), charges).by);
  const recorded = pairLines(charges, linesOf(now));
  return lines.flatMap(line => {
    if (!isFromEarlier(line)) return line;
    const [before, left = 0] = [stood!.get(line), stands!.get(line)];
    // The bill that had left it out may have been taken back, or charge it after all, or went out without it since.
    if (before === undefined) {
      const isOther = all.some(own => isOfSame(own, line));
      return isOther || isDeletedBefore(db, objectId, period.from, line) ? [] : line;
    }
    // Its receipt may have come since, or another price been recorded.
    const priced = {...line, price_fact: recorded.get(line)?.price_fact ?? line.price_fact};
    // A typed quantity may be more than was left out.
    if (line.is_adjusted && left >= before) return priced;
    return left > 0 ? {...priced, qty_billed: left} : [];
  });
}

/** Bills list material without its room. */
const isOfSame = (own: ReportLine, charge: ReportLine): boolean =>
  own.source_id === charge.source_id &&
  (own.kind === 'material' || roomKey(own.zone) === roomKey(charge.zone));

export interface LeftOut {
  bill: SentPeriod;
  line: ReportLine;
  /** A price that was agreed for all stands for it, or that of its room. */
  isAgreed: boolean;
  /** The price of its room was billed before, or it was taken out for that of the flat. */
  isInPrice: boolean;
  /** The recorded price at which a part of it was billed, and that of the list today. */
  billedAt?: Money | undefined;
  listed?: Money | undefined;
  /** What may stand for it, in that bill or an earlier one: lines of the user's own, and prices for more than one work. */
  ownLines: readonly ReportLine[];
  chargedIn: SentPeriod;
}

/** What the bills before these days have left out, and no other has charged: a room that is finished by now. */
export function leftOutBefore(
  db: Database,
  objectId: string,
  period: Pick<Period, 'from'>,
): PerhapsOwed[] {
  const left = stillLeft(leftOut(db, objectId, period).now, linesAfter(db, objectId, period.from));
  const recorded = recordedPricesOn(db, objectId);
  // A price that is recorded takes the place of one that was typed.
  const placeOf = ({kind, name, zone}: ReportLine) => (kind === 'extra' ? {zone} : {name, zone});
  const prices = left.some(({billedAt}) => billedAt) ? listObjectPrice(db, objectId) : [];
  const listed = (id?: string) => prices.find(({work_type_id}) => work_type_id === id)?.price;
  const open = left
    .filter(({line}) => chargesOfRoom(recorded, placeOf(line)).length === 0)
    .map(one => (one.billedAt ? {...one, listed: listed(one.line.source_id)} : one));
  return perhapsOwed(db, open);
}

const linesOf = (left: readonly LeftOut[]) => left.map(({line}) => line);

/** The same as those bills have it, and as their records do by now. */
function leftOut(db: Database, objectId: string, {from}: Pick<Period, 'from'>) {
  // Of two that share days, as two devices have sent them, the later one holds.
  const stored = billsInForce(db, objectId)
    .filter(({to}) => to < from)
    .map(({id, from, to}) => ({id, from, to}))
    .map(bill => ({bill, lines: linesInRooms(db, objectId, bill)}));
  const all = stored.flatMap(({lines}) => lines);
  const done = worksNamed(all);
  const bills = stored.map(({bill, lines}) => {
    const taken = linesTakenOut(lines);
    const isInRooms = listedRoom(lines) !== undefined && taken.some(isUsedByWork);
    const used = isInRooms ? usedMaterial(db, objectId, bill) : [];
    return {bill, lines, taken, waiting: inWaitingRooms(taken, {lines, charged: all}, used), used};
  });
  const prices = stored.map(({bill, lines}) => ({ownLines: pricesForMore(lines), chargedIn: bill}));
  const workPrices = stored.map(({lines}) => lines.filter(isPriceOfWork));
  type Bill = (typeof bills)[number];
  const leftBy = (read: (bill: Bill) => ReportLine[]) =>
    bills.reduce<LeftOut[]>((before, one, at) => {
      const {bill, lines} = one;
      const isCovered = coveredByOwnLines(lines);
      // A price for the room that was billed before its work may have been for another stage: only the user knows.
      const [chargedBefore, chargedSince] = [
        workPrices.slice(0, at).flat(),
        workPrices.slice(at).flat(),
      ];
      const earlier = bills.slice(0, at).flatMap(own => own.lines);
      const isForFlat = takenForFlat(lines, bills.slice(0, at));
      const pricesSoFar = (line: ReportLine) =>
        line.kind === 'extra' || isWhole(line.name) || isSumForAll(line)
          ? undefined
          : prices
              .slice(0, at + 1)
              .map(one => ({...one, ownLines: pricesFor(one.ownLines, line, done)}))
              .filter(({ownLines}) => ownLines.length > 0)
              .at(-1);
      // In a bill without rooms, a price for one may stand for any work. The billed half of a price stands for no other.
      const ownLinesFor = ({zone, ...line}: ReportLine) =>
        zone
          ? [
              ...agreedSumsFor(lines, {...line, zone}),
              ...lines.filter(
                own =>
                  isRoomPrice(own) &&
                  own.source_id !== line.source_id &&
                  (zone === NO_ZONE || isCalledLike(own.zone!, zone)),
              ),
            ]
          : lines.filter(
              own => isAgreedSum(own) && line.kind !== 'extra' && mayInclude(own, line, done),
            );
      const left = read(one)
        .filter(line => chargesOfRoom(chargedSince, line).length === 0)
        .flatMap(line => {
          const isInPrice = chargesOfRoom(chargedBefore, line).length > 0 || isForFlat(line);
          const isAgreed = isInPrice || (line.qty_billed === 0 && isCovered(line));
          const inBill = {ownLines: ownLinesFor(line), chargedIn: bill};
          const charges = inBill.ownLines.length > 0 ? inBill : (pricesSoFar(line) ?? inBill);
          const begun = lines.find(own => own.qty_billed > 0 && placeKey(own) === placeKey(line));
          const known = {bill, isAgreed, isInPrice, billedAt: begun?.price_fact, ...charges};
          return restToBill(line, earlier).map(rest => ({...known, line: rest}));
        });
      return [...stillLeft(before, lines), ...left];
    }, []);
  const then = leftBy(({waiting}) => waiting);
  // Making a bill anew takes long, and of most all was charged since. One charge may be of either week in a room.
  // Of what a typed quantity was charged for, there may be more by now.
  const typed = bills.flatMap(({lines}) =>
    lines.filter(line => isFromEarlier(line) && line.is_adjusted),
  );
  const open = new Set([...linesOf(then), ...typed].map(placeKey));
  const isOpen = (line: ReportLine) => open.has(placeKey(line));
  const now = leftBy(({bill, lines, taken, waiting, used}) =>
    waiting.some(isOpen)
      ? inWaitingRooms(
          linesTakenOut(linesOfRecords(db, bill.id), taken),
          {lines, charged: all},
          used,
        )
      : waiting,
  );
  return {then, now, all};
}

/** Those that the report of this id would have if it were made anew. */
function linesOfRecords(db: Database, id: string): ReportLine[] {
  const report = liveReport(db, id);
  const period = periodOf(report);
  const rows = workRows(db, report.object_id, period, {zones: reportSplitZones(report)});
  return ofRecords(db, report.object_id, period, rows, id).lines;
}

function ofRecords(
  db: Database,
  objectId: string,
  period: Period,
  workRows: readonly FactRow[],
  id?: string,
  unsaved?: UnsavedEdits,
): DraftLines & {sent: {total: Money; isVerbal: boolean} | undefined} {
  const head = db
    .select({format: reports.format})
    .from(reports)
    .where(and(eq(reports.id, id ?? ''), isNotNull(reports.sent_at)))
    .get();
  const isSent = id !== undefined && head !== undefined;
  const storedAt = linesStoredAt(db, id);
  const isAgreed = isSent && hasAgreedTo(db, objectId, id);
  const billed = storedLines(db, id);
  const lowered = loweredCharges(db, {id, objectId, period}, billed, storedAt);
  const typed = billed.flatMap(line => {
    const price_billed = lowered.get(line);
    if (price_billed === undefined) return line;
    return price_billed > 0 ? {...line, price_billed} : [];
  });
  const stored = linesInRooms(db, objectId, {id, ...period}, storedAt, typed);
  const agreed = new Set(isSent ? stored.filter(isUsedByWork).map(line => line.source_id) : []);
  const {lines: material, usedUp} = recordedMaterial(db, objectId, period, agreed);
  const recorded = [...factLines(workRows), ...material];
  const known = identified(stored.map(shownAgain), recorded);
  const isEdited =
    isAgreed && hasAny(db, reports, and(eq(reports.id, id), isNotNull(reports.edited_at)));
  const pricedAnew = isSent ? materialPricedAnew(db, objectId, storedAt ?? '') : new Set<string>();
  const pricedBefore =
    isAgreed && pricedAnew.size > 0
      ? materialPricedAnew(db, objectId, storedAt ?? '', agreedAt(db, objectId, id))
      : new Set<string>();
  const sentState = {isAgreed, isEdited, pricedAnew, pricedBefore};
  const fact = isSent ? asSent(recorded, known, sentState) : recorded;
  const current = objectMarkup(db, objectId);
  const markup = unsaved?.markup ?? (isSent ? sentMarkup(stored, current) : current);
  const before = unsaved?.change(known) ?? known;
  const all = carryAdjustments(fact, before.map(isSent ? asAgreed : followsTool(fact)), {isSent});
  const byHand = new Set(before.filter(line => !known.includes(line)).map(placeKey));
  const asTyped = (line: ReportLine, i: number) => (byHand.has(placeKey(line)) ? all[i]! : line);
  const laidOver = withoutIncluded(db, objectId, all, usedUp, storedAt).map(asTyped);
  const covered = isSent ? withoutCovered(laidOver, stored, before) : laidOver;
  const isSomeOut = before.some(line => isUsedByWork(line) && line.qty_billed < line.qty_fact);
  const charged = isSomeOut
    ? withoutTakenOut(
        {lines: covered, charged: pricesOfRooms(db, objectId, {except: id})},
        before,
        usedMaterial(db, objectId, period),
      ).map(asTyped)
    : covered;
  const isInRooms = !isSent || listedRoom(stored) !== undefined;
  // Only a bill that lists rooms as it did tells what has come to each.
  const isComparable = isSent && (isInRooms || listedRoom(charged) === undefined);
  const inTime = isComparable
    ? withoutLateWork(charged, known, pricesAfter(db, {objectId, to: period.to})).map(asTyped)
    : charged;
  const carried = isInRooms
    ? withoutPriced(db, objectId, inTime, {id, typed, storedAt, known, before, isSent}).map(asTyped)
    : inTime;
  const includeMaterials = billsUsedMaterial(stored);
  return {
    lines: carried,
    markup,
    // What follows a price for its room has a note of its own.
    dropped: droppedEdits(before, linesToStore(charged, includeMaterials)),
    includeMaterials,
    sent: head && {
      total: reportTotals(visibleLines(before, includeMaterials)).billed,
      isVerbal: head.format === 'verbal',
    },
  };
}

/**
 * New work that has a price for its room or for everything begins switched off: only the user knows what was done beyond
 * that. A draft bills it again once the record of this price was corrected or deleted.
 */
function withoutPriced(
  db: Database,
  objectId: string,
  lines: ReportLine[],
  {
    id,
    typed,
    storedAt,
    known,
    before,
    isSent,
  }: {
    id?: string | undefined;
    /** The stored lines, the same in the rooms of today, and these with what was typed since. */
    typed: readonly ReportLine[];
    storedAt: string | undefined;
    known: readonly ReportLine[];
    before: readonly ReportLine[];
    isSent: boolean;
  },
): ReportLine[] {
  const isIn = (charges: readonly ReportLine[], line: ReportLine) =>
    chargesOfRoom(charges, line).length > 0;
  const recorded = recordedPricesOn(db, objectId);
  const prices = [
    ...lines.filter(isPriceOfWork),
    ...billedPricesOn(db, objectId, {except: id}),
    ...recorded,
  ];
  const moved = new Set(known.filter(({zone}, i) => roomKey(zone) !== roomKey(typed[i]!.zone)));
  const typedPrices = typed.map(asRecorded).filter(isPriceOfWork);
  const pricesThen =
    moved.size > 0
      ? [...typedPrices, ...pricesOfRooms(db, objectId, {except: id, at: storedAt})]
      : [];
  // Work that was put into the room of a price is new there, unless that came along: then the room was renamed.
  const isNewThere = (line: ReportLine, i: number) => {
    const before = chargesOfRoom(pricesThen, typed[i]!);
    return moved.has(line) && chargesOfRoom(pricesThen, line).some(one => !before.includes(one));
  };
  const places = new Set(known.filter((line, i) => !isNewThere(line, i)).map(placeKey));
  const stood = isSent ? [] : recordedPricesOn(db, objectId, storedAt);
  const priced = [...before.map(asRecorded).filter(isPriceOfWork), ...stood];
  // A price that is recorded after its work takes that out of a draft, as it does when it is typed there.
  const recordedThen = [...typedPrices, ...stood];
  const unpriced = new Set(known.filter((_, i) => !isIn(recordedThen, typed[i]!)).map(placeKey));
  const isPricedSince = (line: ReportLine) =>
    !isSent && unpriced.has(placeKey(line)) && isIn(recorded, line);
  return lines.map(line => {
    if (line.kind !== 'work') return line;
    const [hadPrice, hasPrice] = [isIn(priced, line), isIn(prices, line)];
    const isNew = !places.has(placeKey(line));
    if (hasPrice && (isNew || isPricedSince(line))) return markAdjusted({...line, qty_billed: 0});
    const isBack = !isNew && line.qty_billed === 0 && hadPrice && !hasPrice;
    return isBack ? markAdjusted({...line, qty_billed: line.qty_fact}) : line;
  });
}

/** What the user's own lines stand for stays out of the bill, also what was entered late, unless he has brought it in. */
function withoutCovered(
  lines: ReportLine[],
  sent: readonly ReportLine[],
  before: readonly ReportLine[],
): ReportLine[] {
  // A recorded price is none any more once its record is gone.
  const places = new Set(lines.map(placeKey));
  const isGone = (line: ReportLine) =>
    line.kind === 'work' && isPriceOfWork(line) && !places.has(placeKey(line));
  const isCovered = coveredByOwnLines(sent.filter(line => !isGone(line)));
  const billed = new Set(before.filter(line => line.qty_billed > 0).map(placeKey));
  // Material that is hidden as a whole comes back as a whole.
  const isHidden = (line: ReportLine) => isUsedByWork(line) && !billsUsedMaterial(sent);
  const isOut = (line: ReportLine) =>
    line.qty_fact > 0 && isCovered(line) && !billed.has(placeKey(line));
  return lines.map(line =>
    isOut(line) && !isHidden(line) ? markAdjusted({...line, qty_billed: 0}) : line,
  );
}

/** A draft follows the markup of its object; a sent report keeps the one that its customer was billed with. */
function sentMarkup(stored: readonly ReportLine[], {work, material}: ObjectMarkup): ObjectMarkup {
  return {
    work: billedMarkup(stored, 'work', work) ?? work,
    material: billedMarkup(stored, 'material', material) ?? material,
  };
}

/** Where the books have no cost, the price that went out is the only one there is. */
function asAgreed(sent: ReportLine): ReportLine {
  const isOnlyPrice =
    !sent.reusable && sent.qty_fact > 0 && sent.price_fact === 0 && sent.price_billed > 0;
  return isOnlyPrice ? {...sent, price_overridden: true} : sent;
}

/** Earlier versions stored the price of a tool as if it had been typed; where it is that still, it follows the card. */
const followsTool =
  (fact: readonly ReportLine[]) =>
  (draft: ReportLine): ReportLine => {
    const isOwnPrice = fact.some(
      ({reusable, source_id, price_billed}) =>
        reusable && source_id === draft.source_id && price_billed === draft.price_billed,
    );
    return isOwnPrice ? {...draft, price_overridden: false} : draft;
  };

/** The lines that a new report begins with. */
export function startLines(db: Database, objectId: string, period: Period): ReportLine[] {
  const rows = workRows(db, objectId, period, {zones: true});
  const {lines, includeMaterials} = reportDraft(db, objectId, period, rows);
  return linesToStore(lines, includeMaterials);
}

/**
 * Lines of older versions only name what they are of, and another device may have written some of a
 * card that was merged meanwhile. A name that two cards share goes by the cost as well.
 */
function identified(stored: readonly ReportLine[], fact: readonly ReportLine[]): ReportLine[] {
  const nameOf = ({kind, stock, name, unit}: ReportLine) =>
    [kind, stock ? 1 : 0, name, unit].join('\0');
  const inBooks = new Set(fact.map(line => line.source_id));
  const isKnown = ({source_id, retired}: ReportLine) =>
    source_id !== undefined && (!retired || inBooks.has(source_id));
  const taken = new Set(stored.filter(isKnown).map(line => line.source_id));
  const free = groupBy(
    fact.filter(line => !taken.has(line.source_id)),
    nameOf,
  );
  const onlyId = (lines: readonly ReportLine[]) => {
    const ids = new Set(lines.map(line => line.source_id));
    return ids.size === 1 ? [...ids][0] : undefined;
  };
  return stored.map(line => {
    if (isKnown(line)) return line;
    const namesakes: readonly ReportLine[] = free.get(nameOf(line)) ?? [];
    const source_id =
      onlyId(namesakes) ?? onlyId(namesakes.filter(own => own.price_fact === line.price_fact));
    return source_id ? {...line, source_id} : line;
  });
}
