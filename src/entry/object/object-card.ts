/*
 * Turns the figures of an object's card into the labels, amounts and notes that are shown. Nothing
 * is read from the database or the clock here: sums and the current day come in as arguments, and
 * the same input gives the same text. Amounts are kopecks until they are formatted. A crew member
 * gets other wording than the owner of the object, and `crews.member` being set is what decides
 * it. Rows and notes with nothing to say are mostly dropped, though the main sums stay even at
 * zero.
 */
import type {Money, Quantity} from '#/domain';
import {
  formatDate,
  formatRub,
  isWorthReminding,
  missingWork,
  plural,
  qtyWithUnit,
  roundQty,
  sentTotal,
} from '#/domain';
import type {CrewReserve} from '#/ledger/crews/reserve';
import type {StockLine} from '#/ledger/stock/warehouse';
import type {StatCell} from '#/ui/kit/StatGrid';
import type {ObjectCardData} from './object-card-data';

export const MATERIAL_CELL = 'Материал ›';

interface MoneyView {
  cells: StatCell[];
  /** What the crews' labour took out of the margin. */
  labor: string | null;
  /** What came in, and the days agreed with the customer. */
  received: string;
  /**
   * Full sentences for the user; empty when there is nothing to warn of.
   */
  warnings: string[];
}

type MoneyData = Pick<ObjectCardData, 'object' | 'finance' | 'inAll' | 'overdue' | 'crews'>;

/**
 * `today` has to be an ISO day like the object's dates, because the end date is compared with it
 * as text.
 */
export function objectMoney(
  {object, finance, inAll, overdue, crews}: MoneyData,
  today: string,
): MoneyView {
  const {billed, material, margin, labor, received, debt} = finance;
  const {status, start_date, end_date} = object;
  // The tone of a debt in the user's favour: good news until it is overdue.
  const owes = overdue ? 'minus' : 'plus';
  const warnings: string[] = [];
  // The sign is checked as well, since an overdue mark on an advance (a negative debt) must not
  // ask for a reminder.
  if (debt > 0 && overdue) warnings.push('Оплаты давно не было - напомните заказчику.');
  // ISO days sort as text in the order of time: '2026-03-09' < '2026-03-10'. The comparison is
  // strict, so the last agreed day gives no warning.
  if (status === 'active' && end_date && end_date < today) {
    warnings.push(`Срок по договору прошёл ${formatDate(end_date)} - объект ещё в работе.`);
  }
  return {
    cells: [
      {label: 'Выручка', value: formatRub(billed), tone: billed > 0 ? 'plus' : 'neutral'},
      {
        label: MATERIAL_CELL,
        value: material > 0 ? `−${formatRub(material)}` : formatRub(material),
        tone: material > 0 ? 'minus' : 'neutral',
      },
      {label: 'Маржа', value: formatRub(margin)},
      {
        label: debt < 0 ? 'Мы должны (аванс)' : 'Заказчик должен',
        value: formatRub(Math.abs(debt)),
        tone: !isWorthReminding(Math.abs(debt)) ? 'neutral' : debt > 0 ? owes : 'minus',
      },
    ],
    labor:
      labor > 0 ? `Бригадам (труд): −${formatRub(labor)} - по принятым записям, уже в марже` : null,
    received: [
      crews.member
        ? `выплачено заказчиком ${formatRub(received)}`
        : `получено ${formatRub(received)}${missingWork(finance)}`,
      ...(inAll ? [inAll] : []),
      ...(start_date || end_date ? [`по договору ${dayOr(start_date)} - ${dayOr(end_date)}`] : []),
    ].join(' · '),
    warnings,
  };
}

/**
 * An agreed period may have only one end; the other then shows as an ellipsis.
 */
function dayOr(date: string | null): string {
  return date ? formatDate(date) : '…';
}

interface DetailRow {
  label: string;
  value: string;
  /** What the value is made up of. */
  note?: string;
}

const moneyRow = (label: string, amount: Money): DetailRow => ({label, value: formatRub(amount)});

/**
 * The order of the rows here is the order on the card. The reported sum and the one still waiting
 * are listed even at zero, the others only when they have something to show.
 */
export function objectDetails({
  finance: {billedParts},
  period: {factFrom, factTo},
  lying,
  unpriced,
  materialToBill,
  crews: {member},
}: Pick<
  ObjectCardData,
  'finance' | 'period' | 'lying' | 'unpriced' | 'materialToBill' | 'crews'
>): DetailRow[] {
  const {work, material, notReported, unrecorded} = billedParts;
  // The note under this sum splits it into work and material: 10 000 + 5 000 is shown as 150 ₽,
  // made up of 100 ₽ and 50 ₽.
  const reported = sentTotal(billedParts);
  const materialName = member ? 'свои закупки' : 'материал заказчику';
  const parts = `работы ${formatRub(work)} · ${materialName} ${formatRub(material)}`;
  // Without a crew membership both become 0, which removes their rows below.
  const {toReport = 0, unbilled = 0} = member ?? {};
  const rows = [
    factFrom && {label: 'Факт по выработке', value: `${dayOr(factFrom)} - ${dayOr(factTo)}`},
    {
      ...moneyRow(member ? 'по принятым заказчиком отчётам' : 'по отправленным отчётам', reported),
      ...(reported > 0 && {note: parts}),
    },
    member
      ? moneyRow('ожидает приёмки заказчиком - ещё не долг', member.waiting)
      : moneyRow('сделано без отчёта - ещё не долг', notReported),
    materialToBill > 0 &&
      moneyRow('материал ещё не в отчёте - войдёт в выручку с ним', materialToBill),
    unrecorded > 0 && {
      label: 'есть в отчётах, но уже не в учёте',
      value: `−${formatRub(unrecorded)}`,
      note: 'Долг изменится, когда отправите новую версию отчёта.',
    },
    toReport > 0 && moneyRow('принято, ждёт вашего отчёта - ещё не долг', toReport),
    unbilled > 0 && moneyRow('принято без отчёта', unbilled),
    lying > 0 && {
      ...moneyRow('лежит на объекте, не списано (в маржу не входит)', lying),
      note: unpricedNote(unpriced),
    },
  ];
  // A condition that failed has left false or null in the list. The empty array in its place adds
  // nothing, while a row is kept as it is.
  return rows.flatMap(row => row || []);
}

/** How much lies on the object, for the head of the folded list; null when nothing does. */
export function stockSummary(count: number, value: Money, unpriced = 0): string | null {
  if (count === 0) return null;
  // A value of 0 is left out, not shown as 0 ₽: three lines worth 12 345 read «3 позиции · 123,45
  // ₽», one worth nothing just «1 позиция».
  return [linesOf(count), value > 0 && formatRub(value), unpricedNote(unpriced)]
    .filter(Boolean)
    .join(' · ');
}

const linesOf = (count: number) => `${count} ${plural(count, 'позиция', 'позиции', 'позиций')}`;

/** Beside a sum that lacks them. */
export const unpricedNote = (count: number) => (count > 0 ? `ещё без цены: ${linesOf(count)}` : '');

/** Where a material on the object came from and what is left of it, a line each. */
export function stockNotes(
  {own, customer, unit}: StockLine,
  incoming: Quantity,
  reserve: CrewReserve,
): string[] {
  const amount = (qty: Quantity) => qtyWithUnit(qty, unit);
  // Rounded after adding, as a sum of fractions like 0.1 + 0.2 would otherwise show its binary
  // error.
  const left = roundQty(own + customer);
  // Both parts must be above zero. With own at −5 and none of the customer's, the line falls back
  // to a single origin, the user's own.
  const isMixed = own > 0 && customer > 0;
  const origin = customer > 0 ? 'Материал заказчика' : 'Свой материал';
  const held = roundQty(reserve.own + reserve.customer);
  const notes = [
    `Поступило: ${amount(incoming)} · Остаток: ${amount(left)}`,
    isMixed ? `Из остатка: своё ${amount(own)}, заказчика ${amount(customer)}` : origin,
  ];
  if (held > 0) {
    // A crew can hold more than the stock says is left; 2 left with 3 held gives 0 free, not −1.
    const free = roundQty(Math.max(0, left - held));
    notes.push(`из них у бригады ${amount(held)} - свободно ${amount(free)}`);
  }
  return notes;
}
