import type {ReportLine} from '#/domain';
import {
  applyMarkup,
  chargedOf,
  formatPeriod,
  formatRub,
  groupBy,
  isBargain,
  isCalledAsPart,
  lineAmount,
  lineTitle,
  qtyWithUnit,
  reportTotals,
  withoutParts,
} from '#/domain';
import type {LeftOut} from './draft-lines';
import type {ReportEditState} from './edited-lines';
import type {PerhapsOwed} from './not-owed';
import {partOfRoom} from './not-owed';

/** What this bill may charge of earlier ones, a room at a time, as one may be finished and the other charged already. */
export function waitingRooms(
  leftBefore: readonly PerhapsOwed[],
  {lines, markup}: Pick<ReportEditState, 'lines' | 'markup'>,
): {text: string; charges: ReportLine[]; left: PerhapsOwed[]}[] {
  const left = leftBefore.filter(({isAgreed}) => !isAgreed);
  const {rest} = chargedOf(
    left.map(({line}) => line),
    lines,
  );
  // A measure that is lowered here was agreed.
  const waiting = left
    .filter(({line}, i) => rest[i] === line.qty_billed)
    .flatMap(one => withoutParts(one.line, lines).map(line => ({...one, line})));
  const rooms = groupBy(waiting, partOfRoom);
  return [...rooms.values()].map(room => {
    const charges = applyMarkup(
      room.map(({line}) => line),
      markup,
    );
    const named = charges.map(
      line => `${lineTitle(line)}, ${qtyWithUnit(line.qty_billed, line.unit)}`,
    );
    const sum = formatRub(reportTotals(charges).billed);
    const advice = perhapsCharged(room) ?? 'Если пора это выставить, добавьте сюда.';
    const out = `Из прошлых отчётов убрано на ${sum}: ${named.join('; ')}.`;
    const promised = new Set(room.flatMap(one => one.promised ?? []));
    const text = [out, ...promised, advice, ...room.flatMap(otherPrice)].join(' ');
    return {charges, left: room, text};
  });
}

/** Nobody is asked about the rest of a work when its price is raised after a part was paid. */
const otherPrice = ({line, billedAt, listed}: LeftOut): string[] =>
  billedAt && listed && listed !== billedAt
    ? [
        `Цена «${line.name}» теперь ${formatRub(listed)}, а была ${formatRub(billedAt)}. Если новая и для остатка, исправьте его цену.`,
      ]
    : [];

/** Only the user knows what his own lines stand for. */
function perhapsCharged(left: readonly LeftOut[]): string | null {
  // The first half of a price doesn't stand for the other one.
  const isHalfOf = (price: ReportLine) => left.some(({line}) => isCalledAsPart(line, price));
  if (left.some(({ownLines}) => ownLines.some(isHalfOf))) return null;
  const bills = groupBy(
    left.filter(({ownLines}) => ownLines.length > 0),
    ({chargedIn}) => chargedIn.id,
  );
  const charged = [...bills.values()].flatMap(some => {
    const prices = [...new Set(some.flatMap(({ownLines}) => ownLines))];
    const works = some.map(({line}) => line);
    // A charge for the rubbish is too small to be the price of a room.
    if (!isBargain(reportTotals(prices).billed, reportTotals(works).billed)) return [];
    const named = prices.map(
      line => `${line.name}, ${formatRub(lineAmount(line.qty_billed, line.price_billed))}`,
    );
    return `В отчёте за ${formatPeriod(some[0].chargedIn)} своей строкой выставлено: ${named.join('; ')}.`;
  });
  return charged.length > 0 ? `${charged.join(' ')} Если это за то же, не добавляйте.` : null;
}
