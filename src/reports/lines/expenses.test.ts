/*
 * Plays through what happens to cash expenses and payments before and after reports go out, and
 * checks two answers: what the next report offers to charge, and what a report that exists should
 * ask for now. openExpenses gives a test books of its own with short helpers, and the test moves
 * the clock with deps.at between steps. The order matters, because an expense entered before a
 * bill went out is treated otherwise than a late one. The stories further down run the same steps
 * twice, with and without the source_id of the stored lines.
 */
import {describe, expect, it} from 'vitest';
import {reportLines} from '#/db/schema/records';
import type {Period} from '#/domain';
import {extraLine, FOR_ALL} from '#/domain';
import type {CashInput} from '#/ledger/money/cash';
import {createCashOp, deleteCashOp, getCashOp, updateCashOp} from '#/ledger/money/cash';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {createReport, liveReport} from '#/reports/records/records';
import {deletePayment} from '#/reports/sending/price-for-all';
import {saveSentReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {startLines} from './draft-lines';
import {chargedExpenseWarning, unbilledExpenses} from './expenses';
import {billedAnew, changedReports, linesAnew} from './report-changes';

/**
 * Begins on the day after MARCH ends, so it stands for the next report. An expense of March that
 * turns up in its offer has therefore come late or was left over.
 */
const APRIL = {from: '2026-04-01', to: '2026-04-07'};

/**
 * Opens new books and adds helpers that take rubles and multiply by 100, as the books count in
 * kopecks. Unless told otherwise an operation is of 10 March and of this site, so it falls within
 * MARCH.
 */
function openExpenses() {
  const books = openReportBooks();
  const {db, deps, site} = books;
  const op = {kind: 'out', category: 'other', op_date: '2026-03-10', object_id: site} as const;
  const payment = {...op, kind: 'in', category: 'customer_payment'} as const;
  const charge = (name: string, sum: number) => extraLine(name, 'усл', 1, sum * 100);
  return {
    ...books,
    charge,
    // `input` is spread last, so it can replace the category, the day or the object. The id that
    // comes back is what the tests later correct or delete by.
    spend: (note: string, rubles: number, input: Partial<CashInput> = {}) =>
      createCashOp(db, {...op, note, amount: rubles * 100, ...input}, deps),
    // Starts from the defaults, not from what is stored: an expense of another day must be given
    // its op_date again, or the correction also moves it to 10 March. It returns the id to use
    // from then on, which the stories write back before they correct once more.
    correct: (id: string, note: string, rubles: number, input: Partial<CashInput> = {}) =>
      updateCashOp(db, id, {...op, note, amount: rubles * 100, ...input}, deps),
    // A second call for the same period sends a new version of that report; the tests of new
    // versions rely on this.
    bill: (lines: ReturnType<typeof charge>[], period: Period = MARCH) =>
      saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps),
    pay: (rubles: number, op_date: string = op.op_date) =>
      createCashOp(db, {...payment, op_date, amount: rubles * 100}, deps),
    // Unlike `correct`, this spreads the stored operation first, so what isn't named stays as it
    // was. An amount given here is in kopecks, while `pay` takes rubles.
    correctPayment: (id: string, input: Partial<CashInput>) =>
      void updateCashOp(db, id, {...getCashOp(db, id), ...input}, deps),
    /** What is offered with one press each. */
    unbilled: (period: Period, ...lines: ReturnType<typeof charge>[]) =>
      unbilledExpenses(db, site, period, lines).map(charges =>
        charges.map(({name, amount}) => `${name} ${amount / 100}`).join(', '),
      ),
  };
}

it('offers what was spent for the customer, and all else with one press', () => {
  const {spend, unbilled, charge, object} = openExpenses();
  spend('Доставка по городу', 1200);
  spend('контейнер под мусор', 2500);
  spend('контейнер под мусор', 1500);
  spend('доставка дверей', 900, {category: 'fuel'});
  spend('аренда штробореза', 700, {category: 'tools'});
  spend('Заправка', 3000, {category: 'fuel'});
  spend('', 300);
  spend('Руслану за день', 2500);
  spend('Вернул за лишнее', 500);
  spend('Доставка', 700, {object_id: object('Дача')});
  // The expected offers, one string for each press. The two containers share a note and become one
  // charge of 2500 + 1500 = 4000. The blank note and the helper's pay go together into the last
  // offer. The refuelling, the money given back and the delivery for the other object appear
  // nowhere.
  const [city, waste, doors, drill, rest] = [
    ...['Доставка по городу 1200', 'Контейнер под мусор 4000', 'Доставка дверей 900'],
    ...['Аренда штробореза 700', 'Прочие расходы 300, Руслану за день 2500'],
  ];
  expect(unbilled(MARCH)).toEqual([city, waste, doors, drill, rest]);
  // A general «Доставка» stands for both deliveries, though its 2000 is less than their 1200 + 900
  // = 2100. The next line shows that a name as exact as «Доставка дверей» leaves the one around
  // the city on offer.
  expect(unbilled(MARCH, charge('Доставка', 2000))).toEqual([waste, drill, rest]);
  expect(unbilled(MARCH, charge('Доставка дверей', 900))).toEqual([city, waste, drill, rest]);
  // The names share just one word, yet removing rubbish counts as the containers for it.
  expect(unbilled(MARCH, charge('Вывоз мусора', 4000))).toEqual([city, doors, drill, rest]);
  // One of both containers was charged when only that had come.
  expect(unbilled(MARCH, charge('Контейнер под мусор', 1500))).toContain(
    'Контейнер под мусор 2500',
  );
});

it('offers no more of a helper’s pay than was charged before, but each delivery', () => {
  const {deps, spend, unbilled, charge, bill} = openExpenses();
  for (const note of ['Мише', 'Коле', 'Доставка', '']) spend(note, 3000);
  // Of the four expenses of March the bill charges Коля alone; the other three are passed over.
  bill([charge('Коля, помощник', 3000)]);
  deps.at('2026-04-06T09:00:00.000Z');
  const notes = ['Миша за два дня', 'Коля', 'Доставка', '', 'Замок на дверь'];
  for (const note of notes) spend(note, 6000, {op_date: '2026-04-05'});
  // Миша is missing because his pay was passed over in March, while Коля was charged then and is
  // offered again. The delivery and the blank note were passed over as well, but new ones are
  // still offered.
  expect(unbilled(APRIL)).toEqual([
    'Доставка 6000',
    'Коля 6000, Прочие расходы 6000, Замок на дверь 6000',
  ]);
  // One that was forgotten in March has been in no report.
  spend('Пете', 3000);
  expect(unbilled(APRIL).at(-1)).toContain('Пете 3000');
});

it('offers what was told in a sentence as a bill says it, once', () => {
  const {spend, unbilled, charge} = openExpenses();
  const told = 'За парковку у Леонида заплатил';
  spend(told, 300);
  expect(unbilled(MARCH)).toEqual(['Парковка 300']);
  // The expense counts as charged under the short name that is offered and also under the sentence
  // as it was told.
  for (const name of ['Парковка', told]) expect(unbilled(MARCH, charge(name, 300))).toEqual([]);
});

it('leads to the comment of one expense that the customer would read', () => {
  const {db, site, spend} = openExpenses();
  const cleaning = spend('За уборку две тысячи отдал', 2000);
  for (const note of ['За парковку отдал', 'Обед', 'Обед']) spend(note, 300);
  const offered = unbilledExpenses(db, site, MARCH, []).flat();
  // commentOf is set just for the cleaning, where one expense would show its raw sentence to the
  // customer. The parking already has a short name, and «Обед» is made of two expenses, so there
  // is no one comment to lead to.
  expect(offered.map(({name, commentOf}) => [name, commentOf])).toEqual([
    ['Парковка', undefined],
    ['За уборку две тысячи отдал', cleaning],
    ['Обед', undefined],
  ]);
});

it('offers what was spent before the first bill begins, until a bill has passed over it', () => {
  const {deps, spend, correct, unbilled, charge, bill} = openExpenses();
  const parking = spend('Стоянка', 150, {op_date: '2026-02-27'});
  expect(unbilled(MARCH)).toEqual(['Стоянка 150']);
  bill([charge('Выезд', 900)]);
  // The March bill went out without the 150 for parking. That counts as a decision not to charge
  // it, so the next report doesn't bring it up.
  expect(unbilled(APRIL)).toEqual([]);
  deps.at('2026-04-06T09:00:00.000Z');
  spend('Доставка манипулятор', 6000);
  expect(unbilled(APRIL)).toEqual(['Доставка манипулятор 6000']);
  deps.at('2026-04-06T09:10:00.000Z');
  // It isn't lost once an earlier bill goes out anew.
  bill([charge('Выезд', 900)]);
  expect(unbilled(APRIL)).toEqual(['Доставка манипулятор 6000']);
  deps.at('2026-04-06T09:30:00.000Z');
  const corrected = correct(parking, 'Парковка', 450, {op_date: '2026-02-27'});
  // The 150 that the bill passed over stays settled and just the increase is new: 450 − 150 = 300.
  // Once the sum is back at 150 below, nothing is left to offer.
  expect(unbilled(APRIL)).toEqual(['Доставка манипулятор 6000', 'Парковка 300']);
  deps.at('2026-04-06T10:00:00.000Z');
  correct(corrected, 'Парковка', 150, {op_date: '2026-02-27'});
  expect(unbilled(APRIL)).toEqual(['Доставка манипулятор 6000']);
});

it('offers an expense that was another object’s when the last report was begun', () => {
  const {deps, site, object, spend, correct, unbilled, charge, bill} = openExpenses();
  const taxi = spend('Такси', 420, {object_id: object('Дача')});
  deps.at('2026-04-06T09:10:00.000Z');
  bill([charge('Выезд', 900)]);
  deps.at('2026-04-07T09:10:00.000Z');
  // Sum, note and day stay the same. The change of object alone makes the expense new to this
  // site, although it was entered before the bill went out.
  correct(taxi, 'Такси', 420, {object_id: site});
  expect(unbilled(APRIL)).toEqual(['Такси 420']);
});

it('offers an expense that had no object when the last report went out, and was corrected before and after', () => {
  const {deps, site, spend, correct, unbilled, charge, bill} = openExpenses();
  const nowhere = {object_id: null};
  const first = spend('Доставка', 700, nowhere);
  deps.at('2026-04-05T09:10:00.000Z');
  // Corrected while it still has no object, so the history holds a version from before the bill
  // that was not of this site either.
  const delivery = correct(first, 'Доставка', 900, nowhere);
  deps.at('2026-04-06T09:10:00.000Z');
  bill([charge('Выезд', 900)]);
  deps.at('2026-04-07T09:10:00.000Z');
  const given = correct(delivery, 'Доставка', 900, {object_id: site});
  expect(unbilled(APRIL)).toEqual(['Доставка 900']);
  deps.at('2026-04-07T09:20:00.000Z');
  const dearer = correct(given, 'Доставка', 950);
  // The whole 950 and not the 50 by which it grew, because no report of this site has charged or
  // passed over the earlier 900.
  expect(unbilled(APRIL)).toEqual(['Доставка 950']);
  bill([charge('Доставка', 950)], APRIL);
  deps.at('2026-04-08T09:10:00.000Z');
  // Saved once more as it was.
  correct(dearer, 'Доставка', 950);
  expect(unbilled({from: '2026-04-08', to: '2026-04-14'})).toEqual([]);
});

it('offers nothing again that was charged while its report was a draft, or entered anew since', () => {
  const {db, deps, site, spend, unbilled, charge, bill} = openExpenses();
  const delivery = spend('Доставка', 800);
  const lines = [charge('Доставка', 800), charge('Такси', 500)];
  createReport(db, site, () => lines, deps, MARCH);
  deps.at('2026-04-06T09:10:00.000Z');
  // 300 + 200 make up the 500 for the taxi that the draft already has. They count as charged,
  // although they were entered after the draft was created.
  for (const taxi of [300, 200]) spend('Такси', taxi);
  deps.at('2026-04-06T09:20:00.000Z');
  bill(lines);
  deps.at('2026-04-07T09:10:00.000Z');
  deleteCashOp(db, delivery, deps);
  deps.at('2026-04-07T09:20:00.000Z');
  // Takes the place of the deleted delivery: same sum, and the small first letter makes no
  // difference. So the bill keeps its total and the next report offers nothing. The taxi for 1900
  // further down is offered whole, since the 500 is used up by the first two.
  spend('доставка', 800);
  expect(unbilled(APRIL)).toEqual([]);
  expect(changedReports(db, site)).toEqual([]);
  spend('Такси', 1900);
  expect(unbilled(APRIL)).toEqual(['Такси 1900']);
});

// The draft is created while the books have 5000 and charges none of it; the correction comes
// before it is sent. With 500 nothing is left to offer, and with 6000 just the part beyond what
// was passed over: 6000 − 5000 = 1000.
it.each([
  ['less', 500, []],
  ['more', 6000, ['Вывоз мусора 1000']],
])(
  'offers no expense that a bill has passed over because it was corrected to %s meanwhile',
  (_, now, offered) => {
    const {db, deps, site, spend, correct, unbilled, charge, bill} = openExpenses();
    const waste = spend('Вывоз мусора', 5000);
    deps.at('2026-04-05T09:10:00.000Z');
    createReport(db, site, () => [charge('Выезд', 900)], deps, MARCH);
    deps.at('2026-04-05T09:20:00.000Z');
    correct(waste, 'Вывоз мусора', now);
    deps.at('2026-04-05T09:30:00.000Z');
    bill([charge('Выезд', 900)]);
    expect(unbilled(APRIL)).toEqual(offered);
  },
);

it('offers an expense again that was brought back after a new version had gone out without it', () => {
  const {db, deps, spend, unbilled, charge, bill} = openExpenses();
  const waste = spend('Вывоз мусора', 1800);
  deps.at('2026-04-06T09:00:00.000Z');
  bill([charge('Выезд', 900), charge('Вывоз мусора', 1800)]);
  deps.at('2026-04-07T09:00:00.000Z');
  deletePayment(db, waste, deps);
  deps.at('2026-04-07T10:00:00.000Z');
  // The new version leaves the waste out because it was in the trash at that time, not because he
  // chose to pass over it. That is why it is offered in full after it has been restored.
  bill([charge('Выезд', 900)]);
  deps.at('2026-04-07T11:00:00.000Z');
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  expect(unbilled(APRIL)).toEqual(['Вывоз мусора 1800']);
});

it('offers a late expense whole beside one that was charged with a markup', () => {
  const {deps, spend, unbilled, charge, bill} = openExpenses();
  spend('Доставка', 800);
  deps.at('2026-04-06T09:00:00.000Z');
  bill([charge('Доставка', 1200)]);
  deps.at('2026-04-06T10:00:00.000Z');
  spend('Доставка', 700);
  // The markup of 1200 − 800 = 400 must not pay for a part of the late delivery. Comparing plain
  // totals would give 800 + 700 − 1200 = 300 here.
  expect(unbilled(APRIL)).toEqual(['Доставка 700']);
});

it('has a bill follow an expense that it charges when that becomes less or was another object’s', () => {
  const {db, deps, site, object, spend, correct, charge, bill} = openExpenses();
  const waste = spend('вывоз мусора', 2000);
  const drill = spend('Аренда перфоратора', 1200);
  // Before any bill there is nothing to warn of; the same call gives a text once the bill has gone
  // out.
  expect(chargedExpenseWarning(db, getCashOp(db, waste))).toBeNull();
  deps.at('2026-04-06T09:00:00.000Z');
  // With a markup of his own.
  const lines = [charge('Вывоз мусора', 2400), charge('Аренда перфоратора', 1200)];
  bill(lines);
  expect(chargedExpenseWarning(db, getCashOp(db, waste))).toMatch(
    /^Расход выставлен заказчику в отчёте за /,
  );
  const now = () => changedReports(db, site).map(({inReport, now}) => [inReport, now]);
  expect(now()).toEqual([]);
  deps.at('2026-04-07T09:00:00.000Z');
  correct(waste, 'вывоз мусора', 1500);
  // The markup is kept as a ratio: 2400 was 1.2 times 2000, so a cost of 1500 is charged at 1800.
  // With the 1200 for the drill that makes 3000.
  expect(now()).toEqual([[3600_00, 3000_00]]);
  deps.at('2026-04-07T10:00:00.000Z');
  correct(drill, 'Аренда перфоратора', 1200, {object_id: object('Дача')});
  // The drill now belongs to the other object, so its 1200 falls away and the 1800 for the waste
  // is left.
  expect(now()).toEqual([[3600_00, 1800_00]]);
});

// The last column is the total in rubles that the bill should ask for after the change. At 65 000
// nothing has changed, and the test then expects no changed report. When the payment drops to 44
// 000 the rounding follows what was paid: 20 000 + 44 000 = 64 000.
it.each<[string, (books: ReturnType<typeof openExpenses>, payment: string) => void, now: number]>([
  ['deleted', ({db, deps}, id) => deleteCashOp(db, id, deps), 60_000],
  ['lowered', ({correctPayment}, id) => correctPayment(id, {amount: 44_000_00}), 64_000],
  [
    'moved, though the customer has paid for later work since',
    ({correctPayment, object, pay}, id) => {
      // Paid after the days of the bill. It must not stand in for the payment that is moved away,
      // so the total still falls to the 60 000 of the work.
      pay(50_000, '2026-04-07');
      correctPayment(id, {object_id: object('Дача')});
    },
    60_000,
  ],
  [
    'deleted and entered anew',
    ({db, deps, pay}, id) => (deleteCashOp(db, id, deps), void pay(45_000)),
    65_000,
  ],
  ['given another comment', ({correctPayment}, id) => correctPayment(id, {note: 'Игорь'}), 65_000],
])('has a bill follow the payment by which it was rounded up: %s', (_, change, now) => {
  const books = openExpenses();
  const {db, deps, site, priced, work, pay} = books;
  work(priced('Укладка плитки', 60_000_00), 1);
  pay(20_000);
  const payment = pay(45_000);
  deps.at('2026-04-06T09:00:00.000Z');
  // The work is 60 000 and the line for everything adds 5 000, which gives just the 20 000 + 45
  // 000 that were paid. This match is what ties the rounding to the payments.
  books.bill([...startLines(db, site, MARCH), books.charge(FOR_ALL, 5_000)]);
  expect(changedReports(db, site)).toEqual([]);
  deps.at('2026-04-07T09:00:00.000Z');
  change(books, payment);
  const changed = changedReports(db, site).map(one => [one.inReport, one.now]);
  expect(changed).toEqual(now === 65_000 ? [] : [[65_000_00, now * 100]]);
});

it('leaves a bill as it is that he has rounded up himself when an advance on it was less', () => {
  const {db, deps, site, priced, work, pay, correctPayment, bill, charge} = openExpenses();
  work(priced('Укладка плитки', 59_650_00), 1);
  const advance = pay(20_000);
  deps.at('2026-04-06T09:00:00.000Z');
  // 59 650 + 350 = 60 000 is a round sum but not what was paid, as the advance was 20 000. So the
  // 350 doesn't depend on the advance and stays when that is lowered.
  bill([...startLines(db, site, MARCH), charge(FOR_ALL, 350)]);
  deps.at('2026-04-07T09:00:00.000Z');
  correctPayment(advance, {amount: 15_000_00});
  expect(changedReports(db, site)).toEqual([]);
});

it('lowers the price for everything in a draft, too', () => {
  const {db, deps, site, priced, work, pay, charge} = openExpenses();
  work(priced('Укладка плитки', 60_000_00), 1);
  const payment = pay(65_000);
  const linesOf = (days: Period) => [...startLines(db, site, days), charge(FOR_ALL, 5_000)];
  const draft = createReport(db, site, linesOf, deps, MARCH);
  // A function, because the draft has to be read and summed again after the payment is deleted:
  // first 60 000 + 5 000, then the work alone.
  const billed = () => billedAnew(db, liveReport(db, draft));
  expect(billed()).toBe(65_000_00);
  deps.at('2026-04-07T09:00:00.000Z');
  deleteCashOp(db, payment, deps);
  expect(billed()).toBe(60_000_00);
});

describe('when a late parking went out with the next bill', () => {
  const LATER = {from: '2026-04-08', to: '2026-04-14'};

  // Sets up two bills with one name in both. March charges three parkings, 3 × 300 = 900. One of 4
  // March is entered an hour after that bill and goes out in April with that week's own: 300 + 250
  // = 550. A further 400 is in no bill, and the tests start with no report changed.
  function openParking() {
    const books = openExpenses();
    const {db, deps, site, spend, unbilled, charge, bill} = books;
    const [mistaken, ...others] = [3, 4, 5].map(day =>
      spend('Парковка', 300, {op_date: `2026-03-0${day}`}),
    );
    deps.at('2026-04-06T09:00:00.000Z');
    bill([charge('Парковка', 900)]);
    deps.at('2026-04-06T10:00:00.000Z');
    const late = spend('Парковка', 300, {op_date: '2026-03-04'});
    deps.at('2026-04-07T09:00:00.000Z');
    spend('Парковка', 250, {op_date: '2026-04-07'});
    expect(unbilled(APRIL)).toEqual(['Парковка 550']);
    bill([charge('Парковка', 550)], APRIL);
    deps.at('2026-04-08T09:00:00.000Z');
    spend('Парковка', 400, {op_date: '2026-04-08'});
    const changed = () => changedReports(db, site).map(one => [one.inReport, one.now]);
    expect(changed()).toEqual([]);
    return {...books, mistaken: mistaken!, others, late, changed};
  }

  it('lowers the first bill by one that is deleted from it, until that is entered anew', () => {
    const {db, deps, spend, correct, unbilled, changed, mistaken} = openParking();
    const corrected = correct(mistaken, 'Парковка', 30, {op_date: '2026-03-03'});
    // The bill loses what the expense lost: 900 − (300 − 30) = 630. Deleting the remaining 30 then
    // brings it to 600.
    expect(changed()).toEqual([[900_00, 630_00]]);
    deps.at('2026-04-08T09:30:00.000Z');
    deleteCashOp(db, corrected, deps);
    expect(changed()).toEqual([[900_00, 600_00]]);
    deps.at('2026-04-08T10:00:00.000Z');
    // Fills the gap in the March bill although its day is another one, the 5th instead of the 3rd.
    // So it isn't offered to the later report, which has just the 400 of its own.
    spend('Парковка', 300, {op_date: '2026-03-05'});
    expect(changed()).toEqual([]);
    expect(unbilled(LATER)).toEqual(['Парковка 400']);
  });

  it('lowers the next bill by the late one', () => {
    const {db, deps, changed, late, others} = openParking();
    const warningOf = (id: string) => chargedExpenseWarning(db, getCashOp(db, id));
    // This parking and the late one have the same name, sum and day. They differ in when they were
    // entered, and that decides which report the warning names.
    expect(warningOf(others[0]!)).toContain('в отчёте за 01.03.2026 - 31.03.2026');
    expect(warningOf(late)).toContain('в отчёте за 01.04.2026 - 07.04.2026');
    deps.at('2026-04-08T09:30:00.000Z');
    deleteCashOp(db, late, deps);
    // Just the April bill gives way, 550 − 300 = 250; the March bill keeps its 900.
    expect(changed()).toEqual([[550_00, 250_00]]);
  });
});

// `now` is what the bill of the corrected expense should ask for, with the 900 for the visit in
// it. For the late one 900 + 1000 becomes 900 + 100 = 1000, and for the first one 900 + 3000
// becomes 900 + 300 = 1200. The other bill must not appear in the list.
it.each<[string, first: number, late: number, corrected: 'first' | 'late', now: number]>([
  ['the late one', 300, 1000, 'late', 1000],
  ['the first one', 3000, 250, 'first', 1200],
])('lowers only the bill of %s when that had a digit too many', (_, first, late, which, now) => {
  const {db, deps, site, spend, correct, charge, bill} = openExpenses();
  const ids = {first: spend('Парковка', first), late: ''};
  deps.at('2026-04-06T09:00:00.000Z');
  bill([charge('Выезд', 900), charge('Парковка', first)]);
  deps.at('2026-04-06T10:00:00.000Z');
  ids.late = spend('Парковка', late);
  deps.at('2026-04-07T09:00:00.000Z');
  bill([charge('Выезд', 900), charge('Парковка', late)], APRIL);
  deps.at('2026-04-08T09:00:00.000Z');
  const sum = {first, late}[which];
  correct(ids[which], 'Парковка', sum / 10);
  expect(changedReports(db, site).map(one => [one.inReport, one.now])).toEqual([
    [(900 + sum) * 100, now * 100],
  ]);
});

it('takes what an expense became less off the line that was added when it became more', () => {
  const {db, deps, site, spend, correct, charge, bill} = openExpenses();
  const parking = spend('Парковка', 450);
  deps.at('2026-04-06T09:00:00.000Z');
  const id = bill([charge('Парковка', 350), charge('Парковка', 100)]);
  deps.at('2026-04-07T09:00:00.000Z');
  correct(parking, 'Парковка', 380);
  expect(changedReports(db, site)).toMatchObject([{now: 380_00}]);
  // The loss of 450 − 380 = 70 comes off the second line, 100 − 70 = 30, and isn't spread over
  // both. The first line keeps the price that it had.
  expect(linesAnew(db, liveReport(db, id)).map(line => line.price_billed)).toEqual([350_00, 30_00]);
});

it('offers only what was spent anew after an expense was deleted from a bill', () => {
  const {db, deps, site, spend, unbilled, charge, bill} = openExpenses();
  const mistaken = spend('Парковка', 300);
  deps.at('2026-04-06T09:00:00.000Z');
  bill([charge('Парковка', 300)]);
  deps.at('2026-04-06T10:00:00.000Z');
  deleteCashOp(db, mistaken, deps);
  spend('Парковка', 300);
  spend('Парковка', 250, {op_date: '2026-04-02'});
  expect(changedReports(db, site)).toEqual([]);
  // The 300 entered anew stands in for the deleted one, which leaves the bill unchanged, so the
  // 250 is all that is new.
  expect(unbilled(APRIL)).toEqual(['Парковка 250']);
});

type Books = ReturnType<typeof openExpenses>;

/** Each step on a day of its own; then what the bills should ask for, and what the next draft offers. */
interface Story {
  /**
   * `ids` is one object for the whole story, through which a step hands an expense's id to later
   * steps. What a step returns is ignored. The sums in `changed` are in rubles, and a field left
   * out means that nothing is expected there.
   */
  steps: ((books: Books, ids: Record<string, string>) => void)[];
  changed?: [inReport: number, now: number][];
  offered?: string[];
}

/**
 * First day of the period whose offer is checked at the end. The last story also moves its parking
 * to this day, so that it would be offered if the March bill weren't taken into account.
 */
const LATE = '2026-04-08';

/**
 * In the first story the April bill has just the late 1200, so deleting that leaves 0 while March
 * keeps its 1500. In the second, March charges 1800 and April the 500 by which the rental rose to
 * 2300. Back at 1800 the 500 comes off April, 900 + 500 = 1400 to 900. The third does the same
 * after a new version of the March bill, which must not draw the loss to itself.
 */
const STORIES: Record<string, Story> = {
  'lowers only the bill that charges a late rental, though the earlier one had a new version': {
    steps: [
      ({spend}) => spend('Аренда штробореза', 1500),
      ({bill, charge}) => bill([charge('Выезд', 900), charge('Аренда штробореза', 1500)]),
      ({spend}, ids) => (ids.late = spend('Аренда штробореза', 1200)),
      ({bill, charge}) => bill([charge('Выезд', 800), charge('Аренда штробореза', 1500)]),
      ({bill, charge}) => bill([charge('Аренда штробореза', 1200)], APRIL),
      ({db, deps}, ids) => deleteCashOp(db, ids.late!, deps),
    ],
    changed: [[1200, 0]],
  },
  'takes back the difference that the next bill has charged': {
    steps: [
      ({spend}, ids) => (ids.rental = spend('Аренда перфоратора', 1800)),
      ({bill, charge}) => bill([charge('Аренда перфоратора', 1800)]),
      ({correct}, ids) => (ids.rental = correct(ids.rental!, 'Аренда перфоратора', 2300)),
      ({unbilled}) => expect(unbilled(APRIL)).toEqual(['Аренда перфоратора 500']),
      ({bill, charge}) => bill([charge('Выезд', 900), charge('Аренда перфоратора', 500)], APRIL),
      ({correct}, ids) => correct(ids.rental!, 'Аренда перфоратора', 1800),
    ],
    changed: [[1400, 900]],
  },
  'takes it back from that bill also where the first one had a new version in between': {
    steps: [
      ({spend}, ids) => (ids.rental = spend('Аренда перфоратора', 1800)),
      ({bill, charge}) => bill([charge('Выезд', 900), charge('Аренда перфоратора', 1800)]),
      ({correct}, ids) => (ids.rental = correct(ids.rental!, 'Аренда перфоратора', 2300)),
      ({bill, charge}) => bill([charge('Выезд', 800), charge('Аренда перфоратора', 1800)]),
      ({bill, charge}) => bill([charge('Аренда перфоратора', 500)], APRIL),
      ({correct}, ids) => correct(ids.rental!, 'Аренда перфоратора', 1800),
    ],
    changed: [[500, 0]],
  },
  'offers nothing again that was charged, once its day is corrected to a later one': {
    steps: [
      ({spend}, ids) => (ids.parking = spend('Парковка', 300)),
      ({bill, charge}) => bill([charge('Парковка', 300)]),
      ({correct}, ids) => correct(ids.parking!, 'Парковка', 300, {op_date: LATE}),
    ],
  },
};

// The second run must reach the same sums and offers without source_id. It is cleared after each
// step and not once at the end, because later steps already read the bills that earlier ones
// stored.
describe.each([
  ['with what they charge', false],
  ['as older versions did', true],
])('when bills were stored %s', (_, isOlder) => {
  it.each(Object.entries(STORIES))('%s', (_, {steps, changed = [], offered = []}) => {
    const books = openExpenses();
    const {db, deps, site, unbilled} = books;
    const ids = {};
    for (const [i, step] of steps.entries()) {
      // The first step falls on 3 April and a sixth on the 8th. The day is put together with one
      // digit, so a story can have up to seven steps; an eighth would give no valid date.
      deps.at(`2026-04-0${i + 3}T09:00:00.000Z`);
      step(books, ids);
      if (isOlder) db.update(reportLines).set({source_id: null}).run();
    }
    const now = changedReports(db, site).map(one => [one.inReport / 100, one.now / 100]);
    expect(now).toEqual(changed);
    expect(unbilled({from: LATE, to: '2026-04-14'})).toEqual(offered);
  });
});

it('offers a late expense whole though a new version charges the first one with a markup', () => {
  const {deps, spend, unbilled, charge, bill} = openExpenses();
  spend('Доставка', 800);
  deps.at('2026-04-06T09:00:00.000Z');
  bill([charge('Выезд', 900), charge('Доставка', 1200)]);
  deps.at('2026-04-06T10:00:00.000Z');
  spend('Доставка', 700);
  deps.at('2026-04-06T11:00:00.000Z');
  // This version goes out when the 700 is already in the books, but its 1200 is the same as
  // before. It still stands for the 800 with its markup, so the late delivery isn't taken as
  // charged or passed over.
  bill([charge('Выезд', 800), charge('Доставка', 1200)]);
  expect(unbilled(APRIL)).toEqual(['Доставка 700']);
});
