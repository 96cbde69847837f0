/*
 * Pins how recorded work, sent reports and cash turn into the margin and the debt of an object,
 * and how a month and a customer's whole due are summed. Sums are whole kopecks. Most cases share
 * the cash list and the March report below, and those that need another report spread a changed
 * copy of it, so a change to either fixture moves the expected sums of several tests.
 */
import {describe, expect, it, test} from 'vitest';
import {
  billedBreakdown,
  brigadeObjectFinance,
  debtAfterWork,
  monthSummary,
  objectFinance,
  objectFinanceBilled,
  wholeDue,
} from './object-finance';
import type {BilledReport, CashFlow} from './object-finance';

const cash: CashFlow[] = [
  {kind: 'in', category: 'customer_payment', amount: 3000},
  {kind: 'in', category: 'other', amount: 70},
  {kind: 'out', category: 'consumables', amount: 200},
  {kind: 'out', category: 'fuel', amount: 50},
];

/**
 * Its lines hold 4000 of recorded work, while the bill leaves 5000 - 1200 = 3800 for work: the
 * first is compared with the books, the second counts as revenue.
 */
const march: BilledReport = {
  id: 'march',
  from: '2025-03-01',
  to: '2025-03-31',
  sentAt: '2025-04-05T09:00:00.000Z',
  totalBilled: 5000,
  material: 1200,
  work: {amount: 4000, lines: 3},
};

test('an object earns its work, less material and labor; only customer payments are received', () => {
  expect(objectFinance([1000, 4000], [600, 150], cash, 400)).toEqual({
    earned: 5000,
    material: 750,
    labor: 400,
    margin: 3850,
    received: 3000,
    debt: 2000,
  });
  // With no work, the whole payment of 3000 less 1000 earned is an advance, hence below zero.
  expect(objectFinance([1000], [], cash).debt).toBe(-2000);
});

describe('billed work', () => {
  // The limit is 100 kopecks plus one for each of the three lines: 102 beyond the 4000 is dropped
  // as rounding, 103 is kept whole.
  it.each([
    ['all of it', [4000], 0],
    ['more than there is now', [3600], 0],
    ['entered again in parts', [3600, 400], 0],
    ['all but what rounding makes', [4000, 102], 0],
    ['a part', [4000, 103], 103],
    ['none of other days', [4000], 700, 700],
  ])('is what the lines hold: %s', (_, totals, notReported, inApril = 0) => {
    const works = totals.map(total => ({total, date: '2025-03-31'}));
    // One day past the period, so no report covers it and even a small sum would count in full;
    // the default of 0 adds nothing.
    const later = {total: inApril, date: '2025-04-01'};
    expect(billedBreakdown([...works, later], [march])).toEqual({
      work: 3800,
      material: 1200,
      notReported,
      unrecorded: 0,
    });
  });

  it('counts the report sent later when periods share a day', () => {
    const older = {...march, id: 'older', from: '2025-02-10', to: '2025-03-01', totalBilled: 900};
    const january = {...older, id: 'january', from: '2025-01-01', to: '2025-02-10', material: null};
    const reports = [
      {...january, sentAt: '2025-02-11T00:00:00.000Z'},
      {...older, sentAt: '2025-03-02T00:00:00.000Z'},
      march,
    ];
    // The middle report gives way to March, and so no longer stands in the way of January.
    const work = {total: 50, date: '2025-02-20'};
    // The work of 20 February lies only in the period of the report that gave way, so it counts as
    // not reported.
    expect(billedBreakdown([work], reports)).toEqual({
      work: 3800 + 900,
      material: 1200,
      notReported: 50,
      unrecorded: 0,
    });
    expect(objectFinanceBilled([work], reports, [], []).billed).toBe(5950);
  });
});

describe('finance of a billed object', () => {
  const outputs = [
    {total: 4000, date: '2025-03-10'},
    {total: 600, date: '2025-04-02'},
  ];

  it('takes unreported work into the margin but not into the debt', () => {
    // Billed is 3800 + 1200 + 600 = 5600, less 900 and 100 for the margin; the debt is 5000 -
    // 3000, without the 600.
    const finance = objectFinanceBilled(outputs, [march], [900], cash, 100);
    expect(finance).toEqual({
      earned: 4600,
      material: 900,
      labor: 100,
      received: 3000,
      billed: 5600,
      billedParts: {work: 3800, material: 1200, notReported: 600, unrecorded: 0},
      unbilled: 600,
      margin: 4600,
      debt: 2000,
    });
    // The labor given here enters the margin alone, 5600 - 250 - 100; the labor field is carried
    // over from the finance passed in.
    expect(brigadeObjectFinance(finance, 250, 100)).toEqual({
      ...finance,
      material: 250,
      margin: 5250,
    });
  });

  it('earns nothing by billed work that is gone from the books, and is owed it till the next version', () => {
    // The 500 comes off revenue, 5600 - 500, but the debt still follows the 5000 that was sent.
    const finance = objectFinanceBilled(outputs, [{...march, unrecorded: 500}], [900], cash);
    expect(finance).toMatchObject({billed: 5100, margin: 4200, debt: 2000});
  });

  it('without a report owes nothing, and has an advance only beyond the work that is done', () => {
    const without = {earned: 4600, billed: 4600, unbilled: 4600};
    expect(objectFinanceBilled(outputs, [], [], cash)).toMatchObject({...without, debt: 0});
    const paid = {kind: 'in', category: 'customer_payment', amount: 2000} as const;
    // Now 5000 is received against 4600 of unbilled work, so only the 400 beyond it is an advance.
    expect(objectFinanceBilled(outputs, [], [], [...cash, paid]).debt).toBe(-400);
  });
});

test.each([
  ['a debt', 300, 500, 300],
  ['payments for a part of the work', -300, 500, 0],
  ['payments for more than the work', -700, 500, -200],
  ['a bill paid in whole rubles', 99, 0, 0],
  ['a ruble', 100, 0, 100],
  ['a bill paid with the next ruble', -98, 0, 0],
])('%s leaves %d with %d unbilled at %d', (_, debt, unbilled, left) => {
  expect(debtAfterWork(debt, unbilled)).toBe(left);
});

test.each([
  ['items', 0, 4000],
  ['monthly_sum', 200, 3800],
] as const)('a month with consumables by %s', (mode, consumables, margin) => {
  // Cash out stays 250 in both modes; only the monthly sum takes the 200 of consumables off the
  // margin.
  expect(monthSummary([5000], [600], cash, mode, 400)).toEqual({
    earned: 5000,
    material: 600,
    consumables,
    labor: 400,
    margin,
    cashIn: 3070,
    cashOut: 250,
  });
});

// The added 700 rubles are waived only where nothing was sent and the payment is within 100 rubles
// of the work.
test.each([
  ['who has paid ahead', 0, 3_000_00, 2_700_00],
  ['who was sent a bill before', 5_000_00, 7_000_00, 7_700_00],
  ['but not who has paid for the work on the spot', 0, 2_000_00, 2_000_00],
])('a customer owes the material, too, %s', (_, sent, received, due) => {
  expect(wholeDue({sent, work: 2_000_00, added: 700_00, received})).toBe(due);
});
