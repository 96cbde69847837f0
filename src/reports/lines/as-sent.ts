import type {Money, ReportLine} from '#/domain';
import {
  chargesOfRoom,
  factLines,
  groupBy,
  isFarOff,
  isUsedByWork,
  isWorthReminding,
  markAdjusted,
  pairLines,
  percentOfMaterial,
  reportTotals,
  roundQty,
  roomKey,
  sumKopecks,
} from '#/domain';

/** Customers round to the next hundred. */
const ROUND: Money = 100_00;

/** Work is read as a whole, in its rooms; material by its card. */
const partOf = ({kind, stock, source_id}: ReportLine) =>
  kind === 'work' ? kind : [source_id, stock ? 1 : 0].join('\0');

/** How much there is of each work or material in each room, at each price unless that is settled. */
function amounts(lines: readonly ReportLine[], isSettled: boolean): string {
  const positions = groupBy(lines, ({source_id, zone, price_fact}) =>
    [source_id, roomKey(zone), isSettled ? '' : price_fact].join('\0'),
  );
  const qtyOf = (own: readonly ReportLine[]) => own.reduce((sum, line) => sum + line.qty_fact, 0);
  return [...positions]
    .map(([key, own]) => [key, roundQty(qtyOf(own))].join('\0'))
    .sort()
    .join();
}

function asRecorded({kind, qty_fact: qty, price_fact: price, ...words}: ReportLine, base?: Money) {
  return factLines([{...words, qty, price}], kind).map(line => ({
    ...line,
    ...(base && {price_base: base}),
  }));
}

/**
 * Whether the user has made the sum round with a discount or a charge of his own, as one does who has agreed on
 * it with the customer.
 */
function isSumAgreed(lines: readonly ReportLine[]): boolean {
  const isTyped = (line: ReportLine) => line.kind === 'extra' && percentOfMaterial(line) === null;
  const isRound = (sum: Money) => sum % ROUND === 0;
  const {billed} = reportTotals(lines);
  const recorded = reportTotals(lines.filter(line => !isTyped(line))).billed;
  return isRound(billed) && (recorded === 0 || !isRound(recorded));
}

interface SentState {
  isAgreed: boolean;
  isEdited: boolean;
  /** The materials that its own purchases price otherwise since. */
  pricedAnew: ReadonlySet<string | undefined>;
  /** Those of them for which a new version was due before the customer agreed to this one. */
  pricedBefore: ReadonlySet<string | undefined>;
}

/**
 * The lines made anew from the books, for a bill that went out: it goes on naming things as the customer has read them, and
 * a material has another price only once its own purchases do, and he hasn't agreed. But none is settled that went out at
 * 0 ₽ before its receipt, or with a digit too many or too few. Where they have agreed on the sum, only other work is news.
 */
export function asSent(
  fact: readonly ReportLine[],
  sent: readonly ReportLine[],
  {isAgreed, isEdited, pricedAnew, pricedBefore}: SentState,
): ReportLine[] {
  const before = groupBy(
    sent.filter(line => line.qty_fact > 0),
    partOf,
  );
  const now = groupBy(fact, partOf);
  const rooms = new Map(sent.map(({zone}) => [roomKey(zone), zone]));

  const [work, sentWork] = [now, before].map(parts => amounts(parts.get('work') ?? [], false));
  const parts = [...new Set([...before.keys(), ...now.keys()])];
  const costOf = (lines: readonly ReportLine[] = []) =>
    reportTotals(lines.filter(({kind}) => kind === 'material')).fact;
  // Each by itself: of two changes that make up for each other, one is left once the other has gone out.
  const changes = parts.map(part => Math.abs(costOf(now.get(part)) - costOf(before.get(part))));
  const isSmallChange = !isWorthReminding(sumKopecks(changes));
  // What was taken off since, he was forgiven after he had paid.
  const isMaterialSettled =
    isAgreed && !isEdited && work === sentWork && sent.some(isUsedByWork) && isSumAgreed(sent);

  function partAsSent(part: string): readonly ReportLine[] {
    const own = now.get(part) ?? [];
    const earlier = before.get(part);
    const [first] = own;
    if (isMaterialSettled && [...own, ...(earlier ?? [])].every(isUsedByWork)) {
      return (earlier ?? []).flatMap(line => asRecorded(line));
    }
    if (!first || !earlier) return own;
    const isPriced = earlier.every(line => line.price_fact > 0 || line.price_billed > 0);
    const isSlip =
      !isSmallChange && earlier.some(({price_fact: was}) => isFarOff(was, first.price_fact));
    const hadCost = earlier.every(line => line.price_fact > 0);
    const isNoNews = isSmallChange || (hadCost && !pricedAnew.has(first.source_id));
    const hasAgreed = isAgreed && !pricedBefore.has(first.source_id);
    // A tool costs the object but a share of the price that is billed.
    const isPriceAgreed = (hasAgreed || (isNoNews && !first.reusable)) && isPriced;
    const isSettled = isPriceAgreed && !isSlip && first.kind === 'material' && !first.reusable;
    const isSame = amounts(own, isSettled) === amounts(earlier, isSettled);
    // A line from stock can be taken back with its own write-offs, so it stays apart.
    if (isSame && !first.stock) return earlier.flatMap(line => asRecorded(line, first.price_base));
    const pairs = pairLines(own, earlier);
    return own.map(line => {
      const pair = pairs.get(line);
      const was = pair ?? earlier.find(({source_id}) => source_id === line.source_id);
      if (!was) return line;
      const {name, unit, price_fact: price} = was;
      const keepsPrice = isSettled && pair !== undefined && price > 0;
      // What is asked for a tool changes with its card; only a corrected receipt is news for the bill.
      const isToolAsSent = line.reusable && (isPriceAgreed || line.price_fact === price);
      return {
        ...line,
        ...{name, unit},
        ...(keepsPrice && {price_fact: price, price_billed: price}),
        ...(isToolAsSent && {price_billed: was.price_billed}),
      };
    });
  }

  // In the order in which the customer has read them.
  return parts.flatMap(partAsSent).map(line => {
    const zone = rooms.get(roomKey(line.zone));
    return zone ? {...line, zone} : line;
  });
}

/**
 * What its days have more of by now belongs to the price that a later bill asks for the room, also where this one had
 * charged a part by the metre.
 */
export function withoutLateWork(
  lines: readonly ReportLine[],
  sent: readonly ReportLine[],
  laterPrices: readonly ReportLine[],
): readonly ReportLine[] {
  if (laterPrices.length === 0) return lines;
  const pairs = pairLines(lines, sent);
  const kept = new Set(pairs.values());
  const moved = sent.filter(line => !kept.has(line));
  return lines.map(line => {
    if (line.kind !== 'work' || chargesOfRoom(laterPrices, line).length === 0) return line;
    // It may have been charged in another room.
    const charged = moved.filter(({source_id}) => source_id === line.source_id);
    const known = [pairs.get(line) ?? [], charged].flat();
    const late = known.reduce((left, {qty_fact}) => left - qty_fact, line.qty_fact);
    if (late <= 0) return line;
    return markAdjusted({...line, qty_billed: Math.max(0, roundQty(line.qty_billed - late))});
  });
}
