/*
 * Feeds plain data to the functions that word an object's card and compares the finished Russian
 * texts, so no database is needed. Zeroed defaults stand for an object without money or crews, and
 * each case overrides just the fields it is about. Amounts go in as kopecks and come out as
 * rubles. No-break spaces are replaced, or written out as escapes, before texts are compared.
 */
import {describe, expect, it, test} from 'vitest';
import {objectDetails, objectMoney, stockNotes, stockSummary} from './object-card';

/**
 * Taken from the function's own signature, as the type isn't exported; a field added there makes
 * these samples fail to compile until they have it.
 */
type MoneyData = Parameters<typeof objectMoney>[0];
type Finance = MoneyData['finance'];

const nothing: Finance = {
  earned: 0,
  billed: 0,
  billedParts: {work: 0, material: 0, notReported: 0, unrecorded: 0},
  unbilled: 0,
  material: 0,
  labor: 0,
  margin: 0,
  received: 0,
  debt: 0,
};
const noCrews: MoneyData['crews'] = {
  member: null,
  waiting: null,
  cabinet: {applied: 0, failed: 0},
  twin: null,
};
/**
 * The three sums differ, so that a row showing the wrong one is noticed: 700 ₽ waiting, 23 ₽ to
 * report, 18 ₽ unbilled.
 */
const member = {
  ...{refusal: null, waiting: 70_000, toReport: 2_300, unbilled: 1_800, refused: 0},
  ...{payouts: [], handovers: []},
};

/**
 * Formatted amounts hold no-break spaces, which look like ordinary ones in a failed comparison.
 */
const plain = (text: string) => text.replaceAll('\u00a0', ' ');

function money(
  finance: Partial<Finance>,
  object: Partial<MoneyData['object']> = {},
  data: Partial<MoneyData> = {},
) {
  // The cast below is needed because an object has more fields than these three, which are the
  // ones `objectMoney` reads.
  const site = {status: 'active', start_date: null, end_date: null, ...object};
  const view = objectMoney(
    {
      object: site as MoneyData['object'],
      finance: {...nothing, ...finance},
      inAll: null,
      overdue: false,
      crews: noCrews,
      ...data,
    },
    '2026-03-10',
  );
  // Label, value and tone become one string, so a case can check a whole cell at once. The margin
  // has no tone and would end in a space.
  const cells = view.cells.map(({label, value, tone}) => plain([label, value, tone].join(' ')));
  return {...view, cells, received: plain(view.received)};
}

describe('the money of an object', () => {
  // The number picks the cell by position: 0 revenue, 1 material, 3 debt. A debt of 4 ₽ stays
  // neutral in either direction, being too small to be worth a reminder, while 500 ₽ takes a tone
  // that depends on who owes and whether it is overdue.
  test.each<[Partial<Finance>, overdue: boolean, cell: number, text: string]>([
    [{billed: 500}, false, 0, 'Выручка 5 ₽ plus'],
    [{billed: 0}, false, 0, 'Выручка 0 ₽ neutral'],
    [{material: 500}, false, 1, 'Материал › −5 ₽ minus'],
    [{material: 0}, false, 1, 'Материал › 0 ₽ neutral'],
    [{debt: 500_00}, false, 3, 'Заказчик должен 500 ₽ plus'],
    [{debt: 500_00}, true, 3, 'Заказчик должен 500 ₽ minus'],
    [{debt: 400}, false, 3, 'Заказчик должен 4 ₽ neutral'],
    [{debt: 0}, false, 3, 'Заказчик должен 0 ₽ neutral'],
    [{debt: -500_00}, false, 3, 'Мы должны (аванс) 500 ₽ minus'],
    [{debt: -400}, false, 3, 'Мы должны (аванс) 4 ₽ neutral'],
  ])('%j, overdue %s', (finance, overdue, cell, text) => {
    expect(money(finance, {}, {overdue}).cells[cell]).toBe(text);
  });

  const billed = (notReported: number) => ({...nothing.billedParts, notReported});
  // The hint about missing work goes away once there is work not yet reported, and a crew member
  // doesn't get it at all.
  test.each<[Partial<Finance>, Partial<MoneyData>, string]>([
    [{}, {}, 'получено 5 000 ₽ · работа не внесена или без цены'],
    [{billedParts: billed(100)}, {}, 'получено 5 000 ₽'],
    [{}, {crews: {...noCrews, member}}, 'выплачено заказчиком 5 000 ₽'],
  ])('says that paid work is missing: %j', (finance, data, text) => {
    expect(money({received: 5000_00, ...finance}, {}, data).received).toBe(text);
  });

  test.each([
    [{}, 'получено 1 ₽'],
    [{end_date: '2026-05-01'}, 'получено 1 ₽ · по договору … - 01.05.2026'],
    [{start_date: '2026-01-09'}, 'получено 1 ₽ · по договору 09.01.2026 - …'],
  ])('names the agreed days %j', (object, text) => {
    expect(money({received: 100}, object).received).toBe(text);
  });

  // The end date itself still belongs to the term: on 10 March an end on the 10th gives no
  // warning, one on the 9th does, unless the object is done.
  test.each([
    ['active', '2026-03-09', ['Срок по договору прошёл 09.03.2026 - объект ещё в работе.']],
    ['active', '2026-03-10', []],
    ['done', '2026-03-09', []],
  ] as const)('warns of a missed end: %s until %s', (status, end_date, warnings) => {
    expect(money({}, {status, end_date}).warnings).toEqual(warnings);
  });

  it('reminds of a debt only while there is one', () => {
    // One kopeck is enough for the warning, although the cell of such a debt is neutral.
    expect(money({debt: 1}, {}, {overdue: true}).warnings).toHaveLength(1);
    expect(money({debt: -1}, {}, {overdue: true}).warnings).toEqual([]);
  });
});

it('explains the revenue to the owner, and to a member of a crew in his own terms', () => {
  const billedParts = {work: 10_000, material: 5_000, notReported: 300};
  const period = {factFrom: '2026-03-01', factTo: '2026-03-09'};
  // Material to bill is made twice the lying sum, so that 200 shows as 2 ₽ in one row and 4 ₽ in
  // the other. An empty note is filtered out like a missing one.
  const texts = (crews: MoneyData['crews'], lying: number, unrecorded: number) =>
    objectDetails({
      materialToBill: lying * 2,
      finance: {...nothing, billedParts: {...billedParts, unrecorded}},
      ...{period, lying, crews, unpriced: 0},
    }).map(({label, value, note}) => plain([label, value, note].filter(Boolean).join(' | ')));
  expect(texts(noCrews, 200, 700)).toEqual([
    'Факт по выработке | 01.03.2026 - 09.03.2026',
    'по отправленным отчётам | 150 ₽ | работы 100 ₽ · материал заказчику 50 ₽',
    'сделано без отчёта - ещё не долг | 3 ₽',
    'материал ещё не в отчёте - войдёт в выручку с ним | 4 ₽',
    'есть в отчётах, но уже не в учёте | −7 ₽ | Долг изменится, когда отправите новую версию отчёта.',
    'лежит на объекте, не списано (в маржу не входит) | 2 ₽',
  ]);
  // The first row, the days of work, is the same as above and is cut off. With zeros for the rest,
  // the rows of material and of unrecorded work have to vanish.
  expect(texts({...noCrews, member}, 0, 0).slice(1)).toEqual([
    'по принятым заказчиком отчётам | 150 ₽ | работы 100 ₽ · свои закупки 50 ₽',
    'ожидает приёмки заказчиком - ещё не долг | 700 ₽',
    'принято, ждёт вашего отчёта - ещё не долг | 23 ₽',
    'принято без отчёта | 18 ₽',
  ]);
});

describe('material on an object', () => {
  test.each([
    [0, 0, null],
    [1, 0, '1 позиция'],
    [3, 12_345, '3 позиции · 123,45 ₽'],
    [11, 0, '11 позиций'],
  ])('%i lines worth %i', (count, value, text) => {
    expect(stockSummary(count, value)?.replaceAll('\u00a0', ' ') ?? null).toBe(text);
  });

  const left = (own: number, customer: number, reserve = {own: 0, customer: 0}) =>
    stockNotes({material_id: 'm', name: 'Кабель', unit: 'м', own, customer}, 40, reserve);

  it('tells whose it is and what a crew holds of it', () => {
    // In binary fractions 0.1 + 0.2 is slightly more than 0.3, so this also checks the rounding of
    // the remainder.
    expect(left(0.1, 0.2)).toEqual([
      'Поступило: 40\u00a0м · Остаток: 0,3\u00a0м',
      'Из остатка: своё 0,1\u00a0м, заказчика 0,2\u00a0м',
    ]);
    expect(left(0, 5)[1]).toBe('Материал заказчика');
    expect(left(-5, 0)[1]).toBe('Свой материал');
    expect(left(10, 0, {own: 3, customer: 1})[2]).toBe(
      'из них у бригады 4\u00a0м - свободно 6\u00a0м',
    );
    // The crew holds more than is left, 3 against 2, and the free amount stops at 0 instead of
    // showing −1.
    expect(left(2, 0, {own: 3, customer: 0})[2]).toBe(
      'из них у бригады 3\u00a0м - свободно 0\u00a0м',
    );
  });
});
