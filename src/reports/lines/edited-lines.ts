import type {BillLines, Money, Quantity, ReportLine} from '#/domain';
import {
  agreedSums,
  asRecorded,
  chargesOfRoom,
  chargedWithoutRecords,
  coveredByOwnLines,
  formatRub,
  isPriceOfWork,
  isRoomPrice,
  isUsedByWork,
  isWhole,
  lineAmount,
  linesTakenOut,
  linesToStore,
  pairLines,
  placeKey,
  reportTotals,
  roundQty,
  sumKopecks,
  sumTakenOut,
  takenForFlat,
  visibleLines,
} from '#/domain';
import type {ObjectMarkup} from '#/ledger/bills/markup';
import {largestOf} from './room-prices';
import type {InPrices} from './waiting-material';
import {NONE_IN_PRICES, stillWaiting} from './waiting-material';

/** A line while it is edited; the number is its own for as long as the app runs and is never stored. */
export type EditedLine = ReportLine & {
  uid: number;
  /** What it billed until a price for all of its room took it out. */
  qtyWithoutPrice?: Quantity;
};

/** What the editor and the voice commands work on. */
export interface ReportEditState {
  lines: readonly EditedLine[];
  markup: ObjectMarkup;
  /** Whether the customer pays for the material that the work used. */
  includeMaterials: boolean;
}

/** What the user has changed in a sent report, to outlast the app: it is in no report until he saves or sends it. */
export interface UnsavedEdits extends ReportEditState {
  editedPlaces: readonly string[];
  /** When the lines were as the books. */
  readAt: string;
}

let lastUid = 0;

export function newLineUid(): number {
  lastUid += 1;
  return lastUid;
}

export function withUid(line: ReportLine): EditedLine {
  return {...line, uid: newLineUid()};
}

/** What the customer gets to see. */
export function billedLines({lines, includeMaterials}: ReportEditState): EditedLine[] {
  return visibleLines(lines, includeMaterials);
}

/** Whether the user has switched off all that the books have for it. */
export const isAllOut = (state: ReportEditState): boolean =>
  state.lines.some(line => line.qty_fact > 0) &&
  billedLines(state).every(line => line.qty_billed === 0);

export function storedForm({lines, includeMaterials}: ReportEditState): ReportLine[] {
  return linesToStore(lines, includeMaterials);
}

/** What a percent of the material is taken of. */
export function materialsBilled(state: ReportEditState): Money {
  return reportTotals(billedLines(state).filter(line => line.kind === 'material')).billed;
}

/** Material that costs the object and that the customer doesn't pay for. */
function materialWarning({lines, includeMaterials}: ReportEditState): string | null {
  const unbilled = includeMaterials ? [] : lines.filter(isUsedByWork);
  if (unbilled.length === 0) return null;
  const cost = sumKopecks(unbilled.map(line => lineAmount(line.qty_fact, line.price_fact)));
  return `Материал по факту (${unbilled.length} поз., ${formatRub(cost)} по закупке) в отчёт не включён - заказчику он не продаётся, в марже останется только расходом.`;
}

/** What this report leaves to the next one, unless a price stands for it: one of his own, or he has said so `inPrices`. */
export function leftOutWarning(
  state: ReportEditState,
  others: readonly BillLines[] = [],
  inPrices: InPrices = NONE_IN_PRICES,
): string | null {
  const ofOthers = others.flatMap(({lines}) => lines);
  // Of work in the price of its room another note speaks.
  const prices = [...state.lines, ...ofOthers].map(asRecorded).filter(isPriceOfWork);
  const taken = linesTakenOut(billedLines(state)).filter(
    line => chargesOfRoom(prices, line).length === 0,
  );
  const isCovered = coveredByOwnLines(state.lines);
  const isForFlat = takenForFlat(state.lines, others);
  const restOf = stillWaiting(inPrices, state, others);
  const waiting = taken
    .filter(line => !isForFlat(line) && (line.qty_billed > 0 || !isCovered(line)))
    .flatMap(line => {
      const rest = restOf(line, roundQty(line.qty_fact - line.qty_billed));
      return rest > 0 ? {...line, qty_fact: roundQty(line.qty_billed + rest)} : [];
    });
  const sum = sumTakenOut(waiting.length > 0 ? waiting : taken, ofOthers);
  if (sum === 0) return null;
  if (waiting.length > 0) {
    const isOfRooms =
      waiting.some(({kind, zone, name}) => kind !== 'extra' && zone && !isWhole(name)) ||
      (waiting.some(isUsedByWork) && prices.some(isRoomPrice));
    // Of a price that is billed by half the rest was never there.
    return `В отчёт не вошло ${formatRub(sum)}. Новый отчёт предложит это добавить, если этого нет в других${isOfRooms ? ' и комната не выставлена одной ценой' : ''}.`;
  }
  const out = `Из отчёта убрано на ${formatRub(sum)}: ${largestOf(taken.map(asRecorded))}.`;
  if (!agreedSums(state.lines).some(({kind}) => kind === 'extra')) {
    return `${out} Если это не входит в цену, верните убранное.`;
  }
  const ofOneRoom = state.lines.some(({zone}) => zone)
    ? ' Если она только за одну комнату, выберите в ней эту комнату: остальное предложит новый отчёт.'
    : '';
  return `${out} Если ваша строка этого не заменяет, верните убранное.${ofOneRoom}`;
}

/** What the user has to know before he says that the customer has the bill. */
export const billWarnings = (
  state: ReportEditState,
  others?: readonly BillLines[],
  inPrices?: InPrices,
): string[] =>
  [leftOutWarning(state, others, inPrices), materialWarning(state)].filter(
    warning => warning !== null,
  );

/** A price that was agreed beforehand: the work comes on top of it once it is recorded. */
export function earlyWarning({lines}: ReportEditState): string | null {
  return chargedWithoutRecords(lines) > 0
    ? 'Работ за эти дни в учёте нет: сумма сразу станет долгом, а работы, записанные потом, прибавятся к ней. Если это цена за комнату, выберите её в строке. Другую цену вперёд назовите заказчику без отчёта.'
    : null;
}

/** What is stored, with the lines of these places as they were edited; one taken away stays away. */
export function withEdited(
  stored: readonly ReportLine[],
  edited: readonly EditedLine[],
  places: ReadonlySet<string>,
): ReportLine[] {
  return [
    ...stored.filter(line => !places.has(placeKey(line))),
    ...edited.filter(line => places.has(placeKey(line))),
  ];
}

/**
 * The lines as read again, in place of those on the screen: each stays where it is, under its own
 * number, so that nothing jumps and no field that is typed in starts afresh. New ones follow.
 */
export function renewLines(
  shown: readonly EditedLine[],
  fresh: readonly ReportLine[],
): readonly EditedLine[] {
  const pairs = pairLines(fresh, shown);
  const renewed = new Map([...pairs].map(([line, {uid}]) => [uid, line]));
  const kept = shown.flatMap(({uid, output_ids, qtyWithoutPrice}): EditedLine[] => {
    const line = renewed.get(uid);
    const isOut = qtyWithoutPrice !== undefined;
    return line
      ? [{...line, ...(output_ids && {output_ids}), ...(isOut && {qtyWithoutPrice}), uid}]
      : [];
  });
  return [...kept, ...fresh.filter(line => !pairs.has(line)).map(withUid)];
}
