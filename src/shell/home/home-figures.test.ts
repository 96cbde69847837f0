/*
 * Checks the figures of home against small books whose sums can be followed by hand, and against a
 * full reading of the same books. The first tests fix the month, the material still to be billed
 * and the comparison with the month before. A property test then builds random histories and
 * expects the quick figures, once the loose ends are added, to equal the complete ones. The last
 * two check the wording and tone of the grid and of the margin's parts.
 */
import fc from 'fast-check';
import {expect, it, test} from 'vitest';
import {OBJECT_STATUSES} from '#/domain';
import type {HomeMoney} from '#/ledger/money/home-money';
import {getHomeMoney, objectBalances} from '#/ledger/money/home-money';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {
  homeCells,
  marginParts,
  readHomeFigures,
  readLooseEnds,
  withLooseEnds,
} from './home-figures';

/**
 * Formatted amounts hold no-break spaces, which would not equal the plain spaces in the expected
 * texts.
 */
const plain = (text: string) => text.replaceAll('\u00a0', ' ');

/**
 * Starts from the figures of empty books, so a test names only the amounts it is about and the
 * rest stay zero.
 */
function money(values: Partial<HomeMoney>): HomeMoney {
  const {db} = openBilledBooks();
  return {...readHomeFigures(db, new Date(2026, 2, 10)).money, ...values};
}

it('reads the month, the one before and the objects in work', () => {
  const {db, object, work, report, payment} = openBilledBooks();
  const [done, house] = [object('Баня', {status: 'done'}), object('Дом')];
  work(done, '2025-12-20', 100_000);
  work(house, '2026-01-10', 150_000);
  const sent = {total_billed: 100_000, sent_at: '2025-12-31T10:00:00.000Z'};
  report(done, ['2025-12-01', '2025-12-31'], sent);
  payment(house, 170_000);

  // Months count from 0 in a JavaScript `Date`, so this is 15 January.
  const figures = readHomeFigures(db, new Date(2026, 0, 15));
  // January earned 150_000 against 100_000 in December, hence 50 % more, told in mid-month because
  // December is already surpassed. The house paid 170_000 for work of 150_000, which leaves a debt
  // of -20_000 and an advance of 20_000.
  expect(figures).toMatchObject({
    month: 'январь 2026',
    comparison: '+50\u00a0% к декабрю',
    overdue: true,
    objects: [{id: house, name: 'Дом', margin: 150_000, debt: -20_000}],
    money: {revenue: 150_000, margin: 150_000, owed: 100_000, advances: 20_000, unbilled: 150_000},
  });
  // The finished object is missing from `objects` but keeps its balance, and its 100_000 make up
  // all that is owed.
  expect(figures.balances.get(done)).toEqual({
    ...{debt: 100_000, unbilled: 0, added: 0, due: 100_000, received: 0},
  });
});

it('knows the material of the month on the objects in work that no report charges yet', () => {
  const {db, deps, object, material, buy, report} = openBilledBooks();
  const [cable, site, done] = [material(), object(), object('Баня', {status: 'done'})];
  buy(cable, 100, 92_00);
  const spend = (object_id: string, qty: number, for_date: string) =>
    createManualWriteoff(db, {material_id: cable, qty, object_id, for_date}, deps);
  const waits = (day = new Date(2026, 2, 20)) => readLooseEnds(db, day).materialToBill;
  spend(site, 10, '2026-03-10');
  spend(done, 5, '2026-03-10');
  // 10 units at 92_00 make 920_00; the 5 on the finished object are left out.
  expect(waits()).toBe(920_00);
  report(site, ['2026-03-01', '2026-03-15'], {sent_at: deps.now()});
  // The sent report covers 1 to 15 March, and so the write-off of the 10th.
  expect(waits()).toBe(0);
  spend(site, 1, '2026-03-16');
  // The 16th lies a day past the report's period, so that one unit waits.
  expect(waits()).toBe(92_00);
  // In April the unit left over from March no longer counts, as the amount is that of the current
  // month.
  expect(waits(new Date(2026, 3, 1))).toBe(0);
  spend(site, 2, '2026-04-01');
  expect(waits(new Date(2026, 3, 1))).toBe(184_00);
});

// On the 9th, 20_000 against June's 100_000 is not compared, for the month may still catch up,
// while 120_000 is already ahead. On the 31st the month is complete, so falling 80 % short is told
// as well.
test.each([
  [9, 20_000, null],
  [9, 120_000, '+20\u00a0% к июню'],
  [31, 20_000, '\u221280\u00a0% к июню'],
])(
  'on July %d, with %d earned, a month is compared only with what it can be',
  (day, earned, told) => {
    const {db, object, work} = openBilledBooks();
    const house = object();
    work(house, '2026-06-20', 100_000);
    work(house, '2026-07-02', earned);
    expect(readHomeFigures(db, new Date(2026, 6, day)).comparison).toBe(told);
  },
);

it('comes to the money of the whole books with the loose ends, whichever objects are in work', () => {
  // Days from 10 to 28 have two digits and exist in March, so the dates can be joined as text and
  // compared as text.
  const day = fc.integer({min: 10, max: 28}).map(date => `2026-03-${date}`);
  const moment = day.map(date => `${date}T12:00:00.000Z`);
  const site = fc.nat({max: 2});
  const amount = fc.nat({max: 100_000});
  // Three objects of any status, with work and reports spread over them; a report without a time
  // of sending stays a draft.
  const history = fc.record({
    statuses: fc.array(fc.constantFrom(...OBJECT_STATUSES), {minLength: 3, maxLength: 3}),
    works: fc.array(fc.tuple(site, day, amount, moment), {maxLength: 12}),
    reports: fc.array(fc.tuple(site, day, day, amount, fc.option(moment)), {maxLength: 6}),
  });
  fc.assert(
    fc.property(history, ({statuses, works, reports}) => {
      // Fresh books for each history, or the entries of one run would add to the sums of the next.
      const {db, object, work, report} = openBilledBooks();
      const sites = statuses.map(status => object('Дом', {status}));
      for (const [at, date, total, created_at] of works) {
        work(sites[at]!, date, total, {created_at});
      }
      for (const [at, a, b, total_billed, sent_at] of reports) {
        // The two days are drawn independently, so they are put in order to make a valid period.
        report(sites[at]!, a < b ? [a, b] : [b, a], {total_billed, sent_at});
      }
      const now = new Date(2026, 2, 30);
      // The shortcut under test: unbilled work of the objects in work first, that of the others
      // added after. Both readings must see the same moment to agree on the month.
      const figures = withLooseEnds(readHomeFigures(db, now), readLooseEnds(db, now));
      expect(figures.money).toEqual(getHomeMoney(db, {from: '2026-03-01', to: '2026-03-31'}));
      expect(figures.balances).toEqual(objectBalances(db));
    }),
    {numRuns: 40},
  );
});

// Material and consumables are summed before formatting: 5_000 and 2_500 kopecks give −75 ₽. The
// share is rounded, so 5_100 of 20_000, which is 25.5 %, shows as 26 %, and without revenue it
// shows as 0 %.
test.each([
  [{}, false, ['0 ₽', 'материал списан · 0 %: 0 ₽', 'заказчики должны: 0 ₽']],
  [
    {material: 5_000, consumables: 2_500, owed: 100, advances: 2_000, openAdvances: 2_000},
    true,
    [
      '0 ₽',
      'материал списан · 0 %: −75 ₽ minus',
      'заказчики должны · есть просрочка: 1 ₽ minus',
      'мы должны (аванс): −20 ₽ minus',
    ],
  ],
  [
    {revenue: 20_000, material: 5_100, owed: 100},
    false,
    ['200 ₽ plus', 'материал списан · 26 %: −51 ₽ minus', 'заказчики должны: 1 ₽ plus'],
  ],
])('the grid of %o', (values, overdue, shown) => {
  // A neutral tone adds no word, so expected texts without a tone at the end stand for neutral
  // cells.
  const cells = homeCells(money(values), overdue, () => {}).map(({label, value, tone}) =>
    plain([`${label}: ${value}`, tone === 'neutral' ? [] : tone].flat().join(' ')),
  );
  expect(cells).toEqual([`выручка: ${shown[0]}`, ...shown.slice(1)]);
});

// Work and material stay in the list at zero, while other parts need an amount. A `billedExtra` of
// -100 turns into a discount of 1 ₽: the minus moves from the value to the label.
test.each([
  [{}, ['работы за месяц (по факту): 0 ₽', '− материал (закупочная цена списанного): 0 ₽']],
  [
    {earned: 500, billedExtra: -100, brigadePending: 300, brigadeToReport: 400, labor: 200},
    [
      'работы за месяц (по факту): 5 ₽',
      '− скидки и правки по отчётам: 1 ₽',
      'бригады: ожидает приёмки владельцем - ещё не долг: 3 ₽',
      'бригады: принято, ждёт вашего отчёта - ещё не долг: 4 ₽',
      '− материал (закупочная цена списанного): 0 ₽',
      '− бригадам (труд, по принятым записям): 2 ₽',
    ],
  ],
])('the margin of %o is made of its parts', (values, shown) => {
  const parts = marginParts(money(values)).map(({label, value}) => plain(`${label}: ${value}`));
  expect(parts).toEqual(shown);
});
