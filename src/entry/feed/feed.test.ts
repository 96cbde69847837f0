/*
 * Checks what the feed tells and where it leads, on hand-built events and without a database: the
 * texts of a line, the route that a tap opens, the status of a report and the hiding of a record
 * about to be deleted. The events below are shared, and the cases spread them with a few changes.
 * A new amount, date or name in one of them therefore shifts many expected strings.
 */
import {describe, expect, it, test} from 'vitest';
import type {
  FeedEvent,
  MoveEvent,
  PurchaseEvent,
  ReportEvent,
  WriteoffEvent,
} from '#/ledger/feeds/events';
import {eventOpening} from './event-opening';
import {eventLine} from './event-texts';
import {withoutEvent} from './feed-days';
import {reportStatusText} from './report-status';

/**
 * Spread into the write-off and the move; the fraction shows that quantities are printed with a
 * decimal comma.
 */
const cable = {name: 'Кабель', unit: 'м', qty: 105.5};
const ask = {key: 'unaccept_requested', label: 'просит', tone: 'attention', detail: null} as const;

/**
 * The total has odd kopecks on purpose: 120050 prints as 1 200,50 ₽, while the write-off's 50000
 * prints as 500 ₽ without any.
 */
const purchase: PurchaseEvent = {
  kind: 'purchase',
  id: 'p1',
  date: '2026-03-10',
  supplier: 'ЭТМ',
  total: 120_050,
  photo_uri: null,
  photos: [],
  customer: false,
};
const writeoff: WriteoffEvent = {
  kind: 'writeoff',
  id: 'w1',
  date: '2026-03-10',
  ...cable,
  cost: 50_000,
  customer_qty: 0,
};
/**
 * Has neither label nor route, so it gets the default wording with both the name and the sign.
 */
const move: MoveEvent = {
  kind: 'move',
  id: 'm1',
  date: '2026-03-10',
  ...cable,
  direction: 'out',
  other: 'Дача',
};
/**
 * A null format reads as PDF, and with nothing paid the whole 10 000 ₽ is still awaited in the
 * status texts.
 */
const report: ReportEvent = {
  kind: 'report',
  id: 'r1',
  date: '2026-03-31',
  status: 'sent',
  period: {from: '2026-03-01', to: '2026-03-31'},
  total: 1_000_000,
  paid: 0,
  format: null,
  link_url: null,
  link_status: null,
  accepted_by: null,
  accepted_at: null,
  edited: false,
  comments: [],
};

describe('the line of an event', () => {
  // The category "taxi" in the cash case is not among the known ones, and its line must still get
  // a readable label, "Прочее".
  test.each<[FeedEvent, label: string, value: string]>([
    [purchase, 'Закупка · ЭТМ', '1 200,50 ₽'],
    [
      {...purchase, customer: true, supplier: null, no_document: true},
      'Материал заказчика · без чека',
      '1 200,50 ₽',
    ],
    [writeoff, 'Списание · Кабель: 105,5\u00a0м', '500 ₽'],
    [
      {...writeoff, output_id: 'o1', customer_qty: 5, place: 'склад'},
      'По выработке · Кабель: 105,5\u00a0м (заказчика 5) · склад',
      '500 ₽',
    ],
    [move, 'Перемещение · Кабель: отсюда на «Дача»', '−105,5 м'],
    [{...move, direction: 'in'}, 'Перемещение · Кабель: с «Дача» сюда', '+105,5 м'],
    [
      {...move, direction: 'in', other: 'склад'},
      'Перемещение · Кабель: со «склад» сюда',
      '+105,5 м',
    ],
    [
      {...move, label: 'Передано бригаде', route: 'склад → Дача'},
      'Передано бригаде · склад → Дача',
      '105,5 м',
    ],
    [
      {kind: 'use', id: 'u1', date: '2026-03-10', name: 'Леса', cost: 0, avg_price: 100},
      'Использовано · Леса',
      'ресурс выбран · 0 ₽',
    ],
    [
      {kind: 'use', id: 'u1', date: '2026-03-10', name: 'Леса', cost: 0, avg_price: 0},
      'Использовано · Леса',
      'без цены · 0 ₽',
    ],
    [
      {
        kind: 'cash',
        id: 'c1',
        date: '2026-03-10',
        cashKind: 'out',
        category: 'taxi',
        amount: 50_000,
        note: 'до базы',
      },
      'Прочее · до базы',
      '−500 ₽',
    ],
    [report, 'Отчёт 01.03.2026 - 31.03.2026 · PDF', '10 000 ₽'],
    [{...report, format: 'verbal'}, 'Отчёт 01.03.2026 - 31.03.2026 · без файла', '10 000 ₽'],
    [{...report, format: 'brigade'}, 'Отчёт 01.03.2026 - 31.03.2026 · заказчику', '10 000 ₽'],
  ])('%#', (event, label, value) => {
    const line = eventLine(event);
    expect([line.label, line.value.replaceAll('\u00a0', ' ')]).toEqual([label, value]);
  });
});

describe('a tap', () => {
  // Reduces an opening to its path and parameters, and passes null through so that a tap that
  // opens nothing can be checked, too.
  const opened = (event: FeedEvent, objectId: string | null) => {
    const opening = eventOpening(event, objectId);
    return opening && [opening.pathname, opening.params];
  };

  it('opens the output for material that an output wrote off, even while a crew asks', () => {
    // Both expectations use this origin, so output_id alone makes the difference: with it the
    // output o1 opens, without it the crew's request q1.
    const origin = {member_id: null, brigade: null, request_id: 'q1', ask};
    expect(opened({...writeoff, output_id: 'o1', origin}, 'house')).toEqual([
      '/output/new',
      {editId: 'o1'},
    ]);
    expect(opened({...writeoff, origin}, 'house')).toEqual(['/team/inbox/[id]', {id: 'q1'}]);
  });

  it('edits a record, with its object when it has one', () => {
    expect(opened(purchase, 'house')).toEqual(['/purchase/new', {editId: 'p1', objectId: 'house'}]);
    // toEqual would overlook an objectId that is undefined, but not one that is null, so a missing
    // object must not be passed on as null.
    expect(opened(purchase, null)).toEqual(['/purchase/new', {editId: 'p1'}]);
  });

  it('opens a report on its own object, and nothing without one', () => {
    // The screen's own object is null here, so the id in the route can come from nowhere but the
    // event's place.
    expect(opened({...report, at: {objectId: 'dacha', name: 'Дача'}}, null)).toEqual([
      '/report/[objectId]/[id]',
      {objectId: 'dacha', id: 'r1'},
    ]);
    expect(opened(report, null)).toBeNull();
  });
});

test.each<[Partial<ReportEvent>, string]>([
  [{status: 'paid', paid: 1_000_000}, 'Оплачен - платежи покрыли отчёт'],
  [
    // Past midnight in Moscow, still the day before in UTC.
    {status: 'accepted', accepted_at: '2026-04-01T22:30:00.000Z', accepted_by: 'Иван'},
    'Принят: Иван, 02.04.2026 01:30 · ждём оплату 10 000 ₽',
  ],
  [
    {status: 'accepted', accepted_at: '2026-04-01T08:05:00.000Z'},
    'Принят: , 01.04.2026 11:05 · ждём оплату 10 000 ₽',
  ],
  [
    {link_status: 'active'},
    'Отправлен · ждём оплату 10 000 ₽ · заказчик может принять по ссылке. Тап - открыть отчёт.',
  ],
  [
    {link_url: 'https://…/r/1'},
    'Отправлен · ждём оплату 10 000 ₽ · ответ по ссылке сюда не придёт, спросите заказчика. Тап - открыть отчёт.',
  ],
  [
    {link_status: 'active', edited: true},
    'Отправлен · ждём оплату 10 000 ₽ · у заказчика прежняя версия, отправьте новую. Тап - открыть отчёт.',
  ],
])('tells how far a report has come %#', (changes, text) => {
  // The expected moments are in Moscow time, three hours ahead of UTC: 08:05 becomes 11:05. Here
  // the whole text has its no-break spaces replaced, since the sum stands in the middle of it.
  expect(reportStatusText({...report, ...changes}).replaceAll('\u00a0', ' ')).toBe(text);
});

it('hides what is being deleted, with the day that held nothing else', () => {
  // The write-off is alone in its day and takes the day with it; the purchase shares its day with
  // the move, so that day stays.
  const days = [
    {date: '2026-03-11', events: [writeoff]},
    {date: '2026-03-10', events: [purchase, move]},
  ];
  expect(withoutEvent(days, 'writeoff-w1')).toEqual([days[1]]);
  expect(withoutEvent(days, 'purchase-p1')).toEqual([
    days[0],
    {date: '2026-03-10', events: [move]},
  ]);
});
