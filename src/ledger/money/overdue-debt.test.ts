/*
 * Checks from which day a debt counts as overdue and which sum is told for it. Each case opens its
 * own books, enters bills and payments in kopecks, and asks overdueDebt or overdueDebts about a
 * moment given by hand, so no result depends on the clock. The limits are held from both sides: a
 * day or a kopeck less must turn the answer.
 */
import {describe, expect, it, test} from 'vitest';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {getObjectsFinance} from '#/ledger/objects/object-finance';
import {objectBalances} from './home-money';
import {inAllNote, overdueDebt, overdueDebts} from './overdue-debt';

const plain = (text: string | null) => text?.replaceAll('\u00a0', ' ');

const FIRST_REPORT = '2026-03-01T09:00:00.000Z';

// The day turns at 21:00 UTC here: the bill of 1 March is 13 days old at 20:59 on the 14th and 14
// days old a minute later. Both bills come to 50,000, so 40,001 paid leaves 9,999, which isn't
// worth reminding of, while 10,000 is.
test.each([
  ['never paid, 13 days after the first report', '2026-03-14T20:59:00.000Z', {}, false],
  ['never paid, 14 days after the first report', '2026-03-14T21:00:00.000Z', {}, true],
  ['14 days after the last payment', '2026-03-24T09:00:00.000Z', {paid: 10_000}, true],
  ['13 days after the last payment', '2026-03-23T09:00:00.000Z', {paid: 10_000}, false],
  ['paid in full long ago', '2026-06-01T09:00:00.000Z', {paid: 50_000}, false],
  ['paid in round sums', '2026-06-01T09:00:00.000Z', {paid: 40_001}, false],
  ['a hundred roubles short', '2026-06-01T09:00:00.000Z', {paid: 40_000}, true],
])('a debt is overdue: %s', (_, now, {paid}: {paid?: number}, expected) => {
  const {db, object, report, payment} = openBilledBooks();
  const [other, indebted] = [object(), object()];
  const [first, second] = [FIRST_REPORT, '2026-03-05T09:00:00.000Z'];
  // The later bill is entered first, so age has to come from the time of sending and not from the
  // order of entry.
  report(indebted, ['2026-02-01', '2026-02-28'], {sent_at: second, total_billed: 30_000});
  report(indebted, ['2026-01-01', '2026-01-31'], {sent_at: first, total_billed: 20_000});
  if (paid) payment(indebted, paid);

  const at = new Date(now);
  expect(overdueDebt(db, at, indebted)).toBe(expected);
  expect(overdueDebt(db, at)).toBe(expected);
  expect(overdueDebt(db, at, other)).toBe(false);
});

// With 23,461.00 paid the balance is 38,963.79, with 23,460.00 it is 38,964.79. Both are within a
// rouble of the second bill, so the figure of that bill is told and not the balance.
test.each([
  ['more', 23_461_00],
  ['less', 23_460_00],
])(
  'a debt is told as its bill asks it where the one before was paid with kopecks %s',
  (_, paid) => {
    const {db, object, report, payment} = openBilledBooks();
    const site = object();
    report(site, ['2026-01-01', '2026-01-31'], {sent_at: FIRST_REPORT, total_billed: 23_460_95});
    report(site, ['2026-02-01', '2026-02-28'], {sent_at: FIRST_REPORT, total_billed: 38_963_84});
    payment(site, paid);
    const debts = overdueDebts(db, new Date('2026-06-01'), getObjectsFinance(db, [site]));
    expect(debts).toMatchObject([{debt: 38_963_84, amount: 38_963_84}]);
  },
);

describe('a debt is as old as the bill that made it', () => {
  const [FEBRUARY, MARCH, APRIL] = [2, 3, 4].map((month): [string, string] => {
    return [`2026-0${month}-01`, `2026-0${month}-28`];
  });
  const sentAt = (day: string) => ({sent_at: `${day}T09:00:00.000Z`, total_billed: 50_000});

  it.each<[string, (books: ReturnType<typeof openBilledBooks>, site: string) => void, string]>([
    [
      'an advance came long before it',
      ({report, payment}, site) => {
        // Counted from this payment alone, the debt would be overdue as soon as the bill went out.
        payment(site, 10_000);
        report(site, MARCH!, sentAt('2026-04-01'));
      },
      '2026-04-15',
    ],
    [
      'earlier bills are paid',
      ({report, payment}, site) => {
        report(site, FEBRUARY!, sentAt('2026-03-01'));
        report(site, MARCH!, sentAt('2026-04-01'));
        // Tied to no bill, the payment settles the older one, so the days run from the bill of 1
        // April.
        payment(site, 50_000);
      },
      '2026-04-15',
    ],
    [
      'an earlier bill was paid but for the rest of a round sum',
      ({report, payment}, site) => {
        // Of 50,000 this leaves 7,900, too little to keep the February bill open and make the debt
        // a month older.
        payment(site, 42_100, report(site, FEBRUARY!, sentAt('2026-03-01')));
        report(site, MARCH!, sentAt('2026-04-01'));
      },
      '2026-04-15',
    ],
    [
      'a later bill is paid',
      ({report, payment}, site) => {
        report(site, MARCH!, sentAt('2026-04-01'));
        // The payment is tied to the April bill, so it must not settle March first.
        payment(site, 50_000, report(site, APRIL!, sentAt('2026-05-01')));
      },
      '2026-04-15',
    ],
    [
      'it has taken the place of an older one for the same days',
      ({report}, site) => {
        report(site, MARCH!, sentAt('2026-03-28'));
        // Counted from the replaced report of 28 March, the debt would be overdue on 11 April
        // already.
        report(site, MARCH!, sentAt('2026-04-01'));
      },
      '2026-04-15',
    ],
  ])('when %s', (_, happens, overdueFrom) => {
    const books = openBilledBooks();
    const site = books.object();
    happens(books, site);
    const isOverdue = (day: string) => overdueDebt(books.db, new Date(`${day}T09:00:00Z`), site);
    const dayBefore = new Date(Date.parse(overdueFrom) - 86_400_000).toISOString().slice(0, 10);
    expect([isOverdue(dayBefore), isOverdue(overdueFrom)]).toEqual([false, true]);
  });

  it('unless the owner of crew objects has paid as much ahead on another one', () => {
    const {db, object, crewObject, report, payment} = openBilledBooks();
    const accepted = {...sentAt('2026-03-01'), accepted_at: '2026-03-01T09:00:00.000Z'};
    const [site, other] = [crewObject(), crewObject()];
    report(site, FEBRUARY!, accepted);
    const owed = () => overdueDebts(db, new Date('2026-04-15'), objectBalances(db));
    // The site owes 50,000 and 30,000 is ahead on the other object, so 20,000 is owed in all, and
    // the smaller of the two figures is told.
    payment(other, 30_000);
    expect(owed()).toMatchObject([{objectId: site, debt: 20_000}]);
    payment(other, 20_000);
    expect(owed()).toEqual([]);
    expect(overdueDebt(db, new Date('2026-04-15'), site)).toBe(false);
    const notes = () => [site, other].map(id => plain(inAllNote(id, objectBalances(db))));
    expect(notes()).toEqual(Array(2).fill('долг по всем его объектам: 0 ₽'));
    payment(other, 10_000);
    expect(notes()).toEqual(Array(2).fill('аванс по всем его объектам: 100 ₽'));
    expect(inAllNote(object(), objectBalances(db))).toBeNull();
  });

  it('or as its acceptance by the owner of a crew object', () => {
    const {db, crewObject, report} = openBilledBooks();
    // Sent on 1 March but accepted on 1 April: the 14 days run from the acceptance, otherwise 14
    // April would be overdue too.
    const accepted = {...sentAt('2026-03-01'), accepted_at: '2026-04-01T09:00:00.000Z'};
    report(crewObject(), FEBRUARY!, accepted);
    const isOverdue = (day: string) => overdueDebt(db, new Date(`${day}T09:00:00Z`));
    expect([isOverdue('2026-04-14'), isOverdue('2026-04-15')]).toEqual([false, true]);
  });
});
