/*
 * Turns a ledger event into the two texts of its feed line: a label that names it and a value
 * already formatted as money or as a quantity. eventLine picks the wording by the event's kind and
 * hands the longer cases to private helpers, which read nothing but the event. Amounts come in
 * kopecks, so a total of 120050 reads as 1 200,50 ₽.
 */
import {formatPeriod, formatQty, formatRub, inLine, qtyWithUnit} from '#/domain';
import type {
  FeedEvent,
  MoveEvent,
  PurchaseEvent,
  ReportEvent,
  UseEvent,
  WriteoffEvent,
} from '#/ledger/feeds/events';
import {cashCategoryLabel} from '#/ledger/labels';
import type {Tone} from '#/ui/numbers/money-text';
import {brigadeTitle} from '#/widgets/crews/brigade-title';

/** The line that says what an event is and how much it comes to. */
interface EventLine {
  label: string;
  value: string;
  tone?: Tone;
}

/**
 * There is no default case, so a new kind in FeedEvent needs its own case here; without one the
 * function could end without a line.
 */
export function eventLine(event: FeedEvent): EventLine {
  switch (event.kind) {
    case 'output':
      return {label: 'Выработка', value: formatRub(event.total)};
    case 'purchase':
      return purchaseLine(event);
    case 'move':
      return moveLine(event);
    case 'handover': {
      // The sign comes from the direction and is put before the text, so qty is expected to be
      // positive. U+2212 is the true minus, not a hyphen, and the tests compare against it.
      const sign = event.direction === 'in' ? '+' : '\u2212';
      return {label: `${event.label} · ${event.name}`, value: sign + qtyText(event)};
    }
    case 'writeoff':
      return writeoffLine(event);
    case 'use':
      return {label: `Использовано · ${event.name}`, value: costOfUse(event)};
    case 'cash': {
      const label = inLine(cashCategoryLabel(event.category), event.note);
      const amount = formatRub(event.amount);
      // Cash is the one kind that sets a tone; other lines leave it undefined.
      if (event.cashKind === 'in') return {label, value: `+${amount}`, tone: 'plus'};
      return {label, value: `\u2212${amount}`, tone: 'neutral'};
    }
    case 'report':
      return {label: reportLabel(event), value: formatRub(event.total)};
    case 'brigade':
      return {label: inLine(brigadeTitle(event.brigade), event.title), value: requestAmount(event)};
  }
}

export function qtyText({qty, unit}: {qty: number; unit: string}): string {
  return qtyWithUnit(qty, unit);
}

function purchaseLine({customer, supplier, no_document, total}: PurchaseEvent): EventLine {
  const label = customer ? 'Материал заказчика' : 'Закупка';
  // inLine skips the parts that are null or false: without a supplier and without a receipt the
  // label is "Материал заказчика · без чека".
  return {label: inLine(label, supplier, no_document && 'без чека'), value: formatRub(total)};
}

function moveLine(event: MoveEvent): EventLine {
  const {label = 'Перемещение', name, route, direction, other} = event;
  const qty = qtyText(event);
  // A route already names both places, so the quantity has no sign and the material's name gives
  // way to the route.
  if (route) return {label: `${label} · ${route}`, value: qty};
  return direction === 'in'
    ? {label: `${label} · ${name}: ${from(other)} «${other}» сюда`, value: `+${qty}`}
    : {label: `${label} · ${name}: отсюда на «${other}»`, value: `\u2212${qty}`};
}

/** "Со склада", "со стройки", but "с дачи". */
function from(place: string): string {
  // Needs a second consonant: "склад" gives "со", while "сарай" gives "с". The i flag matters
  // because place names may start with a capital.
  return /^[сзшж][бвгджзклмнпрстфхцчшщ]/i.test(place) ? 'со' : 'с';
}

function writeoffLine(event: WriteoffEvent): EventLine {
  const ofCustomer = event.customer_qty > 0 ? ` (заказчика ${formatQty(event.customer_qty)})` : '';
  const label = event.output_id ? 'По выработке' : 'Списание';
  return {
    label: inLine(label, `${event.name}: ${qtyText(event)}${ofCustomer}`, event.place),
    value: formatRub(event.cost),
  };
}

function costOfUse({cost, avg_price}: UseEvent): string {
  // A zero cost has two meanings, told apart by the average price: with a price of 100 the line
  // says "ресурс выбран", with 0 it says "без цены".
  if (cost > 0) return formatRub(cost);
  return `${avg_price > 0 ? 'ресурс выбран' : 'без цены'} · ${formatRub(0)}`;
}

/**
 * Partial makes a lookup possibly undefined, and reportLabel then falls back to PDF. That covers
 * null as well as a format without an entry here.
 */
const REPORT_FORMATS: Partial<Record<string, string>> = {
  verbal: 'без файла',
  link: 'ссылкой',
  excel: 'Excel',
  template: 'бланком',
  brigade: 'заказчику',
};

function reportLabel({period, format}: ReportEvent): string {
  return `Отчёт ${formatPeriod(period)} · ${REPORT_FORMATS[format ?? ''] ?? 'PDF'}`;
}

/**
 * What a write-off takes from the stock is no money between the owner and the crew, and a work that
 * the crew only proposes has no price yet.
 */
export function requestAmount({recordKind, amount}: {recordKind: string; amount: number}): string {
  // Zero is hidden for work alone; another kind with amount 0 still shows its zero roubles, and a
  // write-off stays blank whatever its amount.
  const isPriceless = recordKind === 'writeoff' || (recordKind === 'work' && amount === 0);
  return isPriceless ? '' : formatRub(amount);
}
