/*
 * Runs the money side of a flat price on real books: a customer pays more or less than the list,
 * one press turns that sum into the price of the open work, and later corrections must keep bill,
 * debt and margin in step. The tests open fresh books through openVisits, play a story of visits
 * and payments, ask paidBeyond or one of its relatives for an offer, and book it. They then
 * compare the object's finances with sums worked out by hand. Order matters throughout: an offer
 * keeps the difference it was made with, so the books must stand as they did then when it is
 * booked.
 */
import {expect, it} from 'vitest';
import type {Database} from '#/db/database';
import {rehearse} from '#/db/immediately';
import type {Period} from '#/domain';
import {extraLine} from '#/domain';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {reportPayments} from '#/ledger/bills/billing';
import {createCashOp, updateCashOp, listCashOps} from '#/ledger/money/cash';
import {
  agreedSumNote,
  paidOnDayBeside,
  sentReportWarning,
} from '#/ledger/bills/sent-report-warning';
import {returnToCustomer} from '#/ledger/money/refunds';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {setObjectStatus} from '#/ledger/objects/objects';
import {EMPTY_DRAFT, saveManualDraft} from '#/ledger/output/output-drafts';
import {asSaved, deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import {paidBeyondBills} from '#/reports/editor/extras';
import {startLines} from '#/reports/lines/draft-lines';
import {neverBilled} from '#/reports/lines/never-billed';
import {changedReports} from '#/reports/lines/report-changes';
import {createReport, liveReport, sentPeriods} from '#/reports/records/records';
import {openReportBooks} from '../../../tests/books/report-books';
import {changeWork, enterWork, owedByWordWarning} from './owed-by-word';
import {
  bookPaidWork,
  changePaid,
  changePayment,
  deletePayment,
  paidBeyond,
  paidBeyondAfter,
  dropGoneWork,
  lowerPaidPrice,
} from './price-for-all';
import {acceptVerbally, saveSentReport} from './sent-reports';

/**
 * TODAY is the day right after MAY, while APRIL lies weeks before. Several cases rest on this:
 * money that comes on TODAY for a MAY visit counts as paid the day after, not at the door.
 */
const [APRIL, MAY, TODAY] = ['2026-04-09', '2026-05-20', '2026-05-21'];

type Books = ReturnType<typeof openVisits>;

/** Mixers at 1 200 ₽ in the list, each with a hose for 250 ₽ from the van. */
function openVisits() {
  // The clock starts on the afternoon of TODAY, so visits in April and May are entered after the
  // fact. Tests that correct something later move it on with deps.at.
  const books = openReportBooks(`${TODAY}T15:00:00.000Z`);
  const {db, deps, site, priced, work, material, buy} = books;
  const tap = priced('Смеситель', 1_200_00);
  const hose = material({name: 'Подводка', unit: 'шт'});
  buy(hose, 10, 250_00);
  const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
  const pay = (op_date: string, amount: number) =>
    createCashOp(db, {...payment, op_date, amount}, deps);
  return {
    ...{...books, tap, hose, pay},
    // One visit comes to 1 450 ₽ by the list: 1 200 for the mixer and 250 for the hose. Sums below
    // are to be read against that figure. The payment's id is returned for later corrections; with
    // nothing paid there is no payment, and the result is an empty string.
    visit: (day: string, paid: number) => {
      work(tap, 1, day, {writeoffs: [{material_id: hose, qty: 1}]});
      return paid > 0 ? pay(day, paid) : '';
    },
    // Goes through changePayment and deletePayment rather than through the cash book alone,
    // because these also move the price that was made of the payment. Without a date the payment
    // is put on APRIL, whatever day it had before.
    correct: (id: string, amount: number, op_date = APRIL) => {
      if (amount === 0) return deletePayment(db, id, deps);
      const change = (tx: Database) =>
        void updateCashOp(tx, id, {...payment, op_date, amount}, deps);
      changePayment(db, id, change, deps);
    },
    // Stands for someone who opened the report and left it unsent. With a sum it also gets a line
    // of its own, which makes the draft's total differ from what the recorded work comes to.
    draft: (more = 0) => {
      const extras = more > 0 ? [extraLine('Выезд', 'усл', 1, more)] : [];
      createReport(db, site, days => [...startLines(db, site, days), ...extras], deps);
    },
    // Bills the period at list prices, with no price for everything in it. The choice of sender
    // decides what may happen later: a bill accepted by word of mouth can be raised or lowered to
    // fit the money, while one saved as sent is left as it is.
    bill: (send: typeof acceptVerbally | typeof saveSentReport, period: Period) => {
      const lines = startLines(db, site, period);
      send(db, {objectId: site, period, lines, format: 'pdf'}, deps);
    },
    // Asks without closing the object, so small differences and money that came a day later are
    // passed over. Tests about closing call paidBeyond themselves with true as the last argument.
    beyond: () => paidBeyond(db, site, neverBilled(db, site, TODAY), TODAY),
  };
}

/**
 * Presses the first offer, which is the likeliest one. It throws where nothing is offered, so a
 * story that should lead to an offer can't pass by accident.
 */
const settle = ({db, deps, beyond}: Books) => beyond()!.settle[0]!.book(db, deps);

/**
 * Resends the record as it was saved with nothing but the day changed. It goes through changeWork,
 * so that a bill made of the work can follow it to the new day.
 */
function redate({db, deps}: Books, id: string, work_date: string): void {
  const input = {...asSaved(getOutputForEdit(db, id)!), work_date};
  changeWork(db, id, tx => void updateOutput(tx, id, input, deps), deps);
}

// The last two columns are the paid bills expected after the press and what is still open by the
// list. For an earlier visit paid 1 000 ₽ with a second one unpaid, the first is billed at 1 000
// and the second stays open at 1 450.
it.each<[string, (books: Books) => void, label: string, bills: number[], due: number]>([
  ['for a visit', b => b.visit(APRIL, 3_500_00), 'Это цена за всё', [3_500_00], 0],
  [
    'for a visit whose draft was looked at',
    b => (b.visit(APRIL, 3_500_00), b.draft()),
    'Это цена за всё',
    [3_500_00],
    0,
  ],
  [
    'once its work was accepted by word of mouth',
    b => (b.visit(APRIL, 3_500_00), b.bill(acceptVerbally, {from: APRIL, to: APRIL})),
    'Это цена за всё',
    [3_500_00],
    0,
  ],
  [
    'for the second visit, too',
    b => {
      // The first visit is billed at exactly its list price before the second takes place. The
      // second payment, 2 800 ₽ for work worth 1 450, must therefore become a bill of its own and
      // leave the first at 1 450.
      b.visit(APRIL, 1_450_00);
      b.bill(acceptVerbally, {from: APRIL, to: APRIL});
      b.visit(MAY, 2_800_00);
    },
    'Это цена за всё',
    [1_450_00, 2_800_00],
    0,
  ],
  [
    'with a second job of the day that was paid apart',
    b => {
      // The 2 000 ₽ are settled before the socket is entered. The day must still end with one bill
      // of 2 800, which is 2 000 for everything plus 800 paid apart.
      b.visit(TODAY, 2_000_00);
      b.beyond()!.settle[0]!.book(b.db, b.deps);
      b.work(b.priced('Розетка', 800_00), 1, TODAY);
      b.pay(TODAY, 800_00);
    },
    'Это цена за всё',
    [2_800_00],
    0,
  ],
  [
    'for work that was entered without a price',
    b => (b.work(b.priced('Замена крана', 0), 2, APRIL), b.pay(APRIL, 3_000_00)),
    'Это цена за всё',
    [3_000_00],
    0,
  ],
  ['below the list, too', b => b.visit(APRIL, 1_000_00), 'Это цена за всё', [1_000_00], 0],
  [
    'for an earlier visit below the list',
    b => (b.visit(APRIL, 1_000_00), b.visit(MAY, 0)),
    'Провести отдельно',
    [1_000_00],
    1_450_00,
  ],
  [
    'for an earlier visit, and nothing yet for the last one',
    b => (b.visit(APRIL, 3_500_00), b.draft(), b.visit(MAY, 0)),
    'Провести отдельно',
    [3_500_00],
    1_450_00,
  ],
])('makes what was paid the price for everything in one press: %s', (_, happens, ...right) => {
  const [label, bills, due] = right;
  const books = openVisits();
  const {db, deps, site} = books;
  happens(books);
  const drafts = () =>
    [...reportPayments(db, site).values()].filter(({status}) => status === 'draft').length;
  // Counted before the press, since a draft that was begun has to survive when just the earlier
  // visit is billed.
  const begun = drafts();
  const [settling] = books.beyond()!.settle;
  expect(settling!.label).toBe(label);
  settling!.book(db, deps);
  const settled = [...reportPayments(db, site).values()].filter(({status}) => status === 'paid');
  expect(settled.map(({billed}) => billed)).toEqual(bills);
  const {debt, unbilled} = getObjectFinance(db, site);
  const never = neverBilled(db, site, TODAY);
  // Debt must be nil in each case, as the bill is made to equal the money. Whatever is left shows
  // up as unbilled work and as the gap between due and received, not as a debt.
  expect([debt, unbilled > 0, never.due - never.received]).toEqual([0, due > 0, due]);
  expect(books.beyond()).toBeNull();
  // Where all is settled the draft is used up by the bill. Where a later visit stays open, the
  // same number of drafts remains as before.
  expect(drafts()).toBe(due > 0 ? begun : 0);
});

// Each story starts from 2 000 ₽ paid for work worth 1 450, so 550 of the price lie beyond the
// list. Without a fourth value the price is expected to equal the money. A payment that wasn't
// made is the exception: the 550 go, and 1 450 is still owed.
it.each<[string, (books: Books, payment: string) => void, paid: number, due?: number]>([
  ['its payment was mistyped', (b, id) => b.correct(id, 1_600_00), 1_600_00],
  ['its payment was below the list', (b, id) => b.correct(id, 1_200_00), 1_200_00],
  [
    'its payment stands under the day before',
    (b, id) => {
      // The payment now lies before the first day of the bill. The second correction must still
      // find that bill, which works because lastVerbal falls back to the first one when none
      // begins by the payment's day.
      b.correct(id, 2_000_00, '2026-04-08');
      b.correct(listCashOps(b.db, {objectId: b.site})[0]!.id, 1_700_00);
    },
    1_700_00,
  ],
  ['its payment wasn’t made', (b, id) => b.correct(id, 0), 0, 1_450_00],
  [
    'some was given back',
    ({db, deps, site}) => {
      const refund = {kind: 'out', category: 'other', object_id: site, op_date: TODAY} as const;
      const giveBack = (tx: Database) =>
        returnToCustomer(tx, {...refund, amount: 300_00, note: 'Вернул'}, deps);
      changePaid(db, refund, giveBack, deps);
    },
    1_700_00,
  ],
  [
    'material is written off late',
    ({db, deps, site, hose}) => {
      // Four more hoses add 1 000 ₽ of cost to work that has a price already. The price stays at 2
      // 000, so the margin bears it.
      const used = {material_id: hose, qty: 4, object_id: site, for_date: APRIL};
      createManualWriteoff(db, used, deps);
    },
    2_000_00,
  ],
  ['more was done', ({work, priced}) => work(priced('Розетка', 800_00), 1, APRIL), 2_000_00],
  [
    'less was done',
    ({db, deps, site, work, priced}) => {
      work(priced('Розетка', 350_00), 1, APRIL);
      for (const {id} of listOutputs(db, site).slice(1)) deleteOutput(db, id, deps);
    },
    2_000_00,
  ],
])('the price for everything stays what was paid, whatever is put right: %s', (...story) => {
  const [, change, paid, due = paid] = story;
  const books = openVisits();
  const {db, deps, site} = books;
  const payment = books.visit(APRIL, 2_000_00);
  books.beyond()!.settle[0]!.book(db, deps);
  deps.at(`${TODAY}T16:00:00.000Z`);
  change(books, payment);
  // Material is read back rather than fixed, because some stories add hoses. The margin then has
  // to be the price less whatever was used.
  const {material} = getObjectFinance(db, site);
  expect(getObjectFinance(db, site)).toMatchObject({
    ...{margin: due - material, debt: due - paid, unbilled: 0},
  });
  // No report may be listed as changed: the bill has taken in the correction and doesn't wait to
  // be sent anew.
  expect(changedReports(db, site)).toEqual([]);
  expect(paidBeyondBills(db, site)).toBe(paid - due);
  expect(neverBilled(db, site, TODAY).due).toBe(due);
});

// The third value gives new days for the records in the order of listOutputs, and the last one the
// period that the bill must then cover. If one of two records moves from May to April, the bill
// stretches over both days.
it.each<[string, (books: Books) => void, right: string[], bill: Period]>([
  ['a day earlier', b => b.visit(MAY, 2_000_00), [APRIL], {from: APRIL, to: APRIL}],
  ['a day later', b => b.visit(APRIL, 2_000_00), [MAY], {from: MAY, to: MAY}],
  [
    'in two records',
    b => (b.visit(MAY, 2_000_00), b.work(b.priced('Розетка', 300_00), 1, MAY)),
    ['2026-05-19', '2026-05-19'],
    {from: '2026-05-19', to: '2026-05-19'},
  ],
  [
    'one of two records',
    b => (b.visit(MAY, 2_000_00), b.work(b.priced('Розетка', 300_00), 1, MAY)),
    [APRIL],
    {from: APRIL, to: MAY},
  ],
])(
  'the price for everything goes with its work to the right day: %s',
  (_, happens, right, bill) => {
    const books = openVisits();
    const {db, deps, site} = books;
    happens(books);
    settle(books);
    const before = getObjectFinance(db, site);
    // Read once before any day changes, because the list may come in another order after the first
    // move and the days would then go to the wrong records.
    const records = listOutputs(db, site);
    right.forEach((day, i) => {
      deps.at(`${TODAY}T16:0${i}:00.000Z`);
      redate(books, records[i]!.id, day);
    });
    expect(sentPeriods(db, site)).toMatchObject([bill]);
    // Moving work to another day must not touch a single figure, so the whole result is compared
    // and not just the debt.
    expect(getObjectFinance(db, site)).toEqual(before);
    expect(changedReports(db, site)).toEqual([]);
    expect(books.beyond()).toBeNull();
    // Who is called again pays for that, too.
    books.work(books.priced('Кран', 700_00), 1, TODAY);
    expect(getObjectFinance(db, site).unbilled).toBe(700_00);
  },
);

// Work entered anew takes over the price if it is the same job on a day near the old one. Another
// job at the same 1 200 ₽ doesn't, nor does the same job three days later: the bill then stays on
// MAY and the new work is unbilled.
it.each<[string, day: string, isOther: boolean, isTaken: boolean]>([
  ['for the day before', '2026-05-19', false, true],
  ['after it', TODAY, false, true],
  ['as another job', '2026-05-19', true, false],
  ['as a later one', '2026-05-23', false, false],
])('goes to work that is deleted and entered anew: %s', (_, work_date, isOther, isTaken) => {
  const books = openVisits();
  const {db, deps, site, visit, priced, tap} = books;
  visit(MAY, 2_000_00);
  settle(books);
  const before = getObjectFinance(db, site);
  deps.at(`${TODAY}T18:00:00.000Z`);
  const [{id} = {id: ''}] = listOutputs(db, site);
  changeWork(db, id, tx => deleteOutput(tx, id, deps), deps);
  deps.at('2026-05-23T18:00:00.000Z');
  const items = [{object_work_id: isOther ? priced('Кран', 1_200_00) : tap, qty: 1}];
  // The hose isn't entered again. The bill must nevertheless keep its full sum where the work
  // takes it over, since the price was for everything.
  enterWork(db, {object_id: site, work_date, items, writeoffs: []}, deps);
  const day = isTaken ? work_date : MAY;
  expect(sentPeriods(db, site)).toMatchObject([{from: day, to: day}]);
  const {billed, debt, unbilled} = getObjectFinance(db, site);
  expect({billed, debt, unbilled}).toEqual({
    billed: before.billed,
    debt: 0,
    unbilled: isTaken ? 0 : 1_200_00,
  });
  // A bill whose work hasn't come back is reported as changed, because it still names what the
  // books no longer have.
  expect(changedReports(db, site)).toHaveLength(isTaken ? 0 : 1);
});

it('takes no work along that has yet to be paid', () => {
  const books = openVisits();
  const {db, site} = books;
  books.visit(APRIL, 2_000_00);
  settle(books);
  const [paid] = listOutputs(db, site);
  books.visit(MAY, 0);
  // The paid work moves to a day that already has an unpaid visit. If the bill followed it to MAY,
  // it would cover that visit too and its 1 450 ₽ would never be asked for.
  redate(books, paid!.id, MAY);
  expect(sentPeriods(db, site)).toMatchObject([{from: APRIL, to: APRIL}]);
});

// A refund of 300 ₽ counts as a lower price if the customer owed next to nothing before it and
// again after it. Paid 1 200 of 1 450 still passes as quits, 900 of 1 450 doesn't. With no work
// nothing was received, so there is nothing to take the refund from.
it.each<[string, (books: Books) => void, isLower: boolean]>([
  ['no bill', b => b.visit(APRIL, 1_200_00), true],
  [
    'a bill by word of mouth',
    b => (b.visit(APRIL, 1_450_00), b.bill(acceptVerbally, {from: APRIL, to: APRIL})),
    true,
  ],
  ['a price for everything', b => (b.visit(APRIL, 2_000_00), settle(b)), true],
  [
    'a bill that he holds',
    b => (b.visit(APRIL, 1_450_00), b.bill(saveSentReport, {from: APRIL, to: APRIL})),
    false,
  ],
  ['a part yet to be paid', b => b.visit(APRIL, 900_00), false],
  ['no work at all', () => {}, false],
])('who was quits and gets some of it back had a lower price: with %s', (_, happens, isLower) => {
  const books = openVisits();
  const {db, deps, site} = books;
  happens(books);
  const figures = () => {
    const {margin, received, debt} = getObjectFinance(db, site);
    return {margin, received, debt};
  };
  const before = figures();
  deps.at(`${TODAY}T16:00:00.000Z`);
  const refund = {kind: 'out', category: 'other', object_id: site, op_date: TODAY} as const;
  const lower = (tx: Database) => lowerPaidPrice(tx, {...refund, amount: 300_00}, deps);
  // The rehearsal gives the answer and leaves the books untouched, which the next check confirms.
  // A caller can thus learn whether the refund lowers the price before anything is booked.
  expect(rehearse(db, lower)).toBe(isLower);
  expect(figures()).toEqual(before);
  if (!isLower) return;
  lower(db);
  const {margin, received} = before;
  expect(figures()).toEqual({margin: margin - 300_00, received: received - 300_00, debt: 0});
  expect(books.beyond()).toBeNull();
});

// Taking back a payment removes at most the part agreed beyond the list. Above it, 700 + 1 200 = 1
// 900 is 450 over 1 450, so the price falls to 1 450 and 750 is owed. Below it, 700 + 600 = 1 300
// has nothing beyond the list, so the price stays and 600 is owed.
it.each([
  ['above the list', 1_200_00, 1_450_00],
  ['below the list', 600_00, 1_300_00],
])('the second half of a price for everything is owed if it wasn’t paid: %s', (_, half, due) => {
  const books = openVisits();
  const {db, deps, site, pay} = books;
  books.visit(APRIL, 700_00);
  const second = pay(MAY, half);
  books.beyond()!.settle[0]!.book(db, deps);
  expect(getObjectFinance(db, site).debt).toBe(0);
  deletePayment(db, second, deps);
  expect(getObjectFinance(db, site).debt).toBe(due - 700_00);
});

// Three cases in which the sum is named but no press is offered. In the second, the draft already
// comes to 1 450 + 2 050 = 3 500 ₽, so raising it by the 2 050 paid beyond the records would count
// them twice. In the third, there is no work to name on a bill.
it.each<[string, (books: Books) => void]>([
  [
    'in a bill that the customer holds',
    b => (b.visit(APRIL, 3_500_00), b.bill(saveSentReport, {from: APRIL, to: APRIL})),
  ],
  ['in a draft that brings it to its price', b => (b.visit(APRIL, 3_500_00), b.draft(2_050_00))],
  ['without any work', b => (b.pay(APRIL, 3_500_00), b.draft())],
])('only names what was paid beyond what is recorded: %s', (_, happens) => {
  const books = openVisits();
  happens(books);
  expect(books.beyond()).toMatchObject({text: expect.stringContaining('добавьте их') as unknown});
  expect(books.beyond()?.settle).toEqual([]);
});

// The exact list price is asked about as well: its 250 ₽ of material would otherwise look like a
// loss, since parts become revenue through a bill.
it.each([1_600_00, 1_450_00, 4_000_00])(
  'asks whether the %i paid for a finished object are its price',
  paid => {
    const {db, deps, site, pay, visit} = openVisits();
    visit(APRIL, 0);
    // The payment is made in a rehearsal and undone. The offer remembers the difference but not
    // the money, so the test has to pay for real before it books.
    const after = () => paidBeyondAfter(db, site, () => pay(MAY, paid), TODAY);
    expect(after()).toBeNull();
    setObjectStatus(db, site, 'done', deps);
    const {settle} = after()!;
    pay(MAY, paid);
    settle[0]!.book(db, deps);
    expect(getObjectFinance(db, site)).toMatchObject({debt: 0, unbilled: 0, margin: paid - 250_00});
  },
);

// The object is still active, but its last bill has a price for everything, and that is enough to
// ask. The first bill was 450 ₽ below the list, and the 450 paid later just fill that gap.
// Anything more would be taken for work to come.
it('asks whether the rest that is paid later belongs to the price for everything', () => {
  const {db, deps, site, pay, visit, beyond} = openVisits();
  visit(APRIL, 1_000_00);
  beyond()!.settle[0]!.book(db, deps);
  const {settle} = paidBeyondAfter(db, site, () => pay(MAY, 450_00), TODAY)!;
  pay(MAY, 450_00);
  settle[0]!.book(db, deps);
  expect(getObjectFinance(db, site)).toMatchObject({debt: 0, unbilled: 0, margin: 1_200_00});
});

// A sum that came the next day may be a part or the whole, so nothing is asked until closing. Then
// the offer to owe the rest comes first, because the customer didn't pay on the spot.
it('asks before the object is closed whether what came the day after is the price for everything', () => {
  const {db, site, pay, visit, beyond} = openVisits();
  visit(MAY, 0);
  pay(TODAY, 1_000_00);
  expect(beyond()).toBeNull();
  const {settle} = paidBeyond(db, site, neverBilled(db, site, TODAY), TODAY, true)!;
  expect(settle.map(({label}) => label)).toEqual(['Остальное доплатит', 'Это цена за всё']);
});

it('leaves the rest of a first stage open with that of the second', () => {
  const {db, deps, site, visit, beyond} = openVisits();
  visit(APRIL, 1_300_00);
  visit(MAY, 0);
  const {text, settle} = beyond()!;
  expect(text).toMatch(/на 150\s₽ меньше/);
  expect(settle.map(({label}) => label)).toEqual(['Провести отдельно', 'Остальное доплатит']);
  // The second offer bills both stages at the list: 2 × 1 450 − 1 300 = 1 600 ₽ of debt.
  settle[1]!.book(db, deps);
  expect(getObjectFinance(db, site)).toMatchObject({debt: 1_600_00, unbilled: 0});
});

// Closing the object lifts the doubt whether the money is for work to come, so 4 000 ₽ from the
// day after become part of the price, together with anything paid at the door.
it.each([0, 500_00])(
  'takes what came later for the price for everything once the object is closed: %i paid at the door',
  atDoor => {
    const books = openVisits();
    const {db, deps, site, pay, visit} = books;
    visit(MAY, atDoor);
    pay(TODAY, 4_000_00);
    const {settle} = paidBeyond(db, site, neverBilled(db, site, TODAY), TODAY, true)!;
    settle[0]!.book(db, deps);
    const margin = atDoor + 4_000_00 - 250_00;
    expect(getObjectFinance(db, site)).toMatchObject({debt: 0, unbilled: 0, margin});
    expect(books.beyond()).toBeNull();
  },
);

it('has earned the price of a visit on its day, and leaves that of closing open for another one', () => {
  const {db, site, visit, beyond, deps} = openVisits();
  visit(APRIL, 2_000_00);
  beyond()!.settle[0]!.book(db, deps);
  // The bill ends on the day of the visit although it is made weeks later. If it ran up to TODAY,
  // the new visit would fall into its period and pass for paid.
  expect(sentPeriods(db, site)).toMatchObject([{from: APRIL, to: APRIL}]);
  visit(TODAY, 0);
  const {due, received} = neverBilled(db, site, TODAY);
  expect(due - received).toBe(1_450_00);
});

it('tells to send a bill of what will be paid later where the customer gets them', () => {
  const {db, deps, site, pay, visit, bill} = openVisits();
  visit(APRIL, 1_450_00);
  bill(saveSentReport, {from: APRIL, to: APRIL});
  deps.at(`${TODAY}T16:00:00.000Z`);
  visit(MAY, 0);
  pay(TODAY, 1_000_00);
  const {text, settle} = paidBeyond(db, site, neverBilled(db, site, TODAY), TODAY, true)!;
  // A debt by word of mouth isn't offered here, because payLater gives it up as soon as one bill
  // in force was sent in another form. The text advises sending a report instead.
  expect(settle.map(({label}) => label)).toEqual(['Это цена за всё']);
  expect(text).toMatch(/нажмите «Это цена за всё»\. Если остальное отдаст потом, отправьте отчёт/);
});

it('takes money for no price while the work that it is for isn’t entered yet', () => {
  const {db, deps, site, pay, visit, beyond} = openVisits();
  visit(APRIL, 2_000_00);
  beyond()!.settle[0]!.book(db, deps);
  const payAgain = () => pay(TODAY, 1_800_00);
  // The new 1 800 ₽ came after the last work, when nothing was owed, so they are kept for a visit
  // not entered yet. Once it is, the margin is 2 000 + 1 800 less two hoses, 3 300.
  expect(paidBeyondAfter(db, site, payAgain, TODAY)).toBeNull();
  payAgain();
  visit(TODAY, 0);
  beyond()!.settle[0]!.book(db, deps);
  expect(getObjectFinance(db, site)).toMatchObject({debt: 0, unbilled: 0, margin: 3_300_00});
});

it('bills what the customer will pay later beside what he has paid', () => {
  const {db, deps, site, visit, beyond} = openVisits();
  visit(APRIL, 1_000_00);
  // Looked up by its label because it isn't the first offer: whoever pays on the day of the work
  // most likely paid the agreed price.
  const owed = beyond()!.settle.find(({label}) => label === 'Остальное доплатит');
  owed!.book(db, deps);
  expect(getObjectFinance(db, site)).toMatchObject({debt: 450_00, unbilled: 0});
  // He has pressed it by mistake, or the customer won't pay after all.
  expect(beyond()!.settle.map(({label}) => label)).toEqual(['Это цена за всё']);
  beyond()!.settle[0]!.book(db, deps);
  expect(getObjectFinance(db, site)).toMatchObject({debt: 0, unbilled: 0});
});

// Both orders must end with no bill. With the work gone first, the bill is still covered by the
// payment and dropGoneWork leaves it; deletePayment then runs the same check and removes it. With
// the payment gone first, the bill stays as a debt until the work goes too.
it.each([true, false])(
  'goes with the visit that was entered on the wrong object: work first %s',
  isWorkFirst => {
    const {db, deps, site, visit, beyond} = openVisits();
    const payment = visit(APRIL, 1_000_00);
    beyond()!.settle[0]!.book(db, deps);
    const steps = [
      () => {
        for (const {id} of listOutputs(db, site)) deleteOutput(db, id, deps);
        dropGoneWork(db, site, deps);
      },
      () => deletePayment(db, payment, deps),
    ];
    for (const step of isWorkFirst ? steps : steps.reverse()) step();
    expect(getObjectFinance(db, site)).toMatchObject({debt: 0, margin: 0});
    expect(reportPayments(db, site).size).toBe(0);
  },
);

// After the April work is deleted its bill is still fully paid, and the 8 000 ₽ owed belong to the
// boiler. That debt doesn't match the missing work, so the April bill must wait for the work to be
// entered again.
it('stays with its payment where its work is to be entered anew, whatever else is owed', () => {
  const {db, deps, site, visit, beyond, bill, work, priced} = openVisits();
  visit(APRIL, 2_000_00);
  beyond()!.settle[0]!.book(db, deps);
  const later = {from: '2026-05-30', to: '2026-05-30'};
  deps.at(`${later.to}T15:00:00.000Z`);
  work(priced('Бойлер', 8_000_00), 1, later.to);
  bill(saveSentReport, later);
  const {id} = listOutputs(db, site).find(({work_date}) => work_date === APRIL)!;
  deleteOutput(db, id, deps);
  expect(dropGoneWork(db, site, deps)).toBe(false);
  expect(getObjectFinance(db, site).debt).toBe(8_000_00);
});

// The boiler's unpaid 8 000 ₽ must not keep the April bill from following its payment. changePaid
// therefore looks at whether that bill itself is paid and ignores what is owed in total.
it.each([
  ['mistyped', 1_600_00, 1_600_00],
  ['not made', 0, 1_450_00],
])('follows its payment, whatever is owed for later work: %s', (_, paid, price) => {
  const {db, deps, site, visit, beyond, bill, work, priced, correct} = openVisits();
  const payment = visit(APRIL, 2_000_00);
  beyond()!.settle[0]!.book(db, deps);
  const later = {from: '2026-05-30', to: '2026-05-30'};
  deps.at(`${later.to}T15:00:00.000Z`);
  work(priced('Бойлер', 8_000_00), 1, later.to);
  bill(saveSentReport, later);
  correct(payment, paid);
  const [first, last] = sentPeriods(db, site).map(({id}) => liveReport(db, id).total_billed);
  expect([first, last, getObjectFinance(db, site).debt]).toEqual([
    price,
    8_000_00,
    price - paid + 8_000_00,
  ]);
});

// An unpaid 800 ₽ is a real debt as long as its work exists, so the first call changes nothing.
// Once the socket is deleted, what is owed equals what is gone, and the bill goes down by it.
it('leaves a debt to which the customer has agreed, whatever is put right', () => {
  const {db, deps, site, visit, work, priced, bill} = openVisits();
  visit(APRIL, 1_450_00);
  const extra = work(priced('Розетка', 800_00), 1, APRIL);
  bill(acceptVerbally, {from: APRIL, to: APRIL});
  work(priced('Кран', 300_00), 1, MAY);
  expect(dropGoneWork(db, site, deps)).toBe(false);
  expect(getObjectFinance(db, site).debt).toBe(800_00);
  deleteOutput(db, extra, deps);
  expect(dropGoneWork(db, site, deps)).toBe(true);
  expect(getObjectFinance(db, site)).toMatchObject({debt: 0, billed: 1_750_00});
});

it('says that work which is entered later is part of the price for everything', () => {
  const {db, deps, site, visit, beyond, buy, hose} = openVisits();
  visit(TODAY, 2_000_00);
  expect(agreedSumNote(db, site, TODAY)).toBeNull();
  beyond()!.settle[0]!.book(db, deps);
  expect(agreedSumNote(db, site, TODAY)).toContain('цена за всё, и эта работа в неё войдёт');
  expect(sentReportWarning(db, site, TODAY)).toContain('не изменится, пока вы не уберёте все');
  expect(sentReportWarning(db, site, TODAY, buy(hose, 1, 250_00, site))).toBeNull();
});

it('asks of which day work is that is the first one beside a price for everything', () => {
  const {db, deps, site, visit, beyond} = openVisits();
  const doubt = (day = TODAY) => paidOnDayBeside(db, site, day);
  visit(MAY, 2_000_00);
  expect(doubt()).toBeNull();
  beyond()!.settle[0]!.book(db, deps);
  // Just the neighbouring days raise the question. The bill's own day fits, and a distance of two
  // days is no slip of the date.
  expect([doubt('2026-05-18'), doubt(MAY), doubt('2026-05-22')]).toEqual([null, null, null]);
  expect(doubt('2026-05-19')).toContain('Если это сделано 20.05.2026, исправьте дату');
  expect(doubt()).toContain('Указано 21.05.2026. Если это сделано 20.05.2026, исправьте дату');
  // With work on that day already, the new entry is no longer the first one there, so the question
  // falls away.
  visit(TODAY, 0);
  expect(doubt()).toBeNull();
});

// With the payment gone, the price above the list falls back to 1 450 ₽ while the one below it
// stays at 1 000. The warning must tell the two apart, because correcting the work has a different
// effect on each.
it.each([
  ['above the list', 2_000_00, 1_450_00, 'откройте отчёт и отправьте новую версию'],
  ['below the list', 1_000_00, 1_000_00, 'цена за всё не изменится'],
])('says that a bill without a paper goes with its unpaid work: %s', (_, paid, due, other) => {
  const {db, deps, site, visit, beyond} = openVisits();
  const payment = visit(TODAY, paid);
  beyond()!.settle[0]!.book(db, deps);
  const [work] = listOutputs(db, site);
  expect(owedByWordWarning(db, work!.id)).toBeNull();
  deletePayment(db, payment, deps);
  expect(getObjectFinance(db, site).debt).toBe(due);
  const warning = owedByWordWarning(db, work!.id);
  expect(warning).toContain('отчёт и долг уменьшатся сами');
  expect(warning).toContain(other);
  for (const {id} of listOutputs(db, site)) deleteOutput(db, id, deps);
  dropGoneWork(db, site, deps);
  expect(getObjectFinance(db, site).debt).toBe(0);
});

const goOut = ({db, deps, site}: Books) => setObjectStatus(db, site, 'done', deps);

// Here the money comes first and the work is entered a day later on a closed object. The payment
// alone must offer nothing; the offer has to come from booking the work.
it.each<[string, (books: Books) => void, paid: number]>([
  ['on a new object', () => {}, 1_700_00],
  ['below the list', () => {}, 1_300_00],
  ['just what is recorded, parts and all', () => {}, 1_450_00],
  [
    'where an earlier visit has a price for everything',
    b => (b.visit(APRIL, 2_000_00), b.beyond()!.settle[0]!.book(b.db, b.deps)),
    1_700_00,
  ],
  ['where an earlier visit has no bill', b => b.visit('2026-05-15', 1_450_00), 1_700_00],
])('asks about work that is entered after its payment: %s', (_, before, paid) => {
  const books = openVisits();
  const {db, deps, site, pay, visit, beyond} = books;
  before(books);
  goOut(books);
  const earlier = getObjectFinance(db, site);
  expect(paidBeyondAfter(db, site, () => pay(MAY, paid), TODAY)).toBeNull();
  pay(MAY, paid);
  // Nor does it go to the earlier visit.
  expect(beyond()!.settle).toEqual([]);
  // Compares how far the customer was ahead with what the new work used up. For 1 300 ₽ he goes
  // from 1 300 ahead to 150 behind, so the work took 1 450, and 1 300 is a believable price for
  // it.
  bookPaidWork(db, site, () => visit(TODAY, 0), TODAY)!.settle[0]!.book(db, deps);
  const received = earlier.received + paid;
  expect(getObjectFinance(db, site)).toMatchObject({received, debt: 0, unbilled: 0});
  expect(neverBilled(db, site, TODAY).due).toBe(received);
});

it('leaves the price of an earlier visit as it is when a later payment is taken back', () => {
  const {db, deps, site, pay, visit, beyond} = openVisits();
  visit(APRIL, 1_000_00);
  // Settled as of APRIL, so that this bill is closed before the later visit exists and the two
  // can't merge.
  paidBeyond(db, site, neverBilled(db, site, APRIL), APRIL)!.settle[0]!.book(db, deps);
  const payment = pay(MAY, 1_700_00);
  visit(MAY, 0);
  beyond()!.settle[0]!.book(db, deps);
  // The payment's date leads to the May bill, which falls from 1 700 to 1 450 ₽ and stays owed.
  // The April one keeps its 1 000, paid in full.
  deletePayment(db, payment, deps);
  const bills = [...reportPayments(db, site).values()].map(({billed, paid}) => [billed, paid]);
  expect(bills).toEqual([
    [1_000_00, 1_000_00],
    [1_450_00, 0],
  ]);
});

it('asks nothing about work that is yet to be paid for, or goes on', () => {
  const books = openVisits();
  const {db, site, visit, pay} = books;
  const work = () => bookPaidWork(db, site, () => visit(TODAY, 0), TODAY);
  pay(MAY, 3_000_00);
  // On an active object the question would be premature, even with 3 000 ₽ in hand, as more work
  // may follow.
  expect(work()).toBeNull();
  goOut(books);
  work();
  // Two visits have used up 2 900 of the 3 000 ₽ by now. The 100 left over can't be the price of a
  // third one, so nothing is asked.
  expect(work()).toBeNull();
});

it('asks nothing of a payment while work that it may be for waits to be booked', () => {
  const books = openVisits();
  const {db, deps, site, pay, visit} = books;
  visit(APRIL, 1_000_00);
  goOut(books);
  // Each call rehearses its own payment, so the sums don't add up from one check to the next. With
  // 800 ₽ the customer is 350 beyond the list, and 800 is more than twice that, so it counts as
  // the rest being rounded up. With 1 000 he is 550 beyond, which suggests another job.
  const after = (paid = 800_00) => paidBeyondAfter(db, site, () => pay(MAY, paid), TODAY);
  expect(after()).not.toBeNull();
  // More than twice the rest that he owes is for a job of today, too.
  expect(after(1_000_00)).toBeNull();
  // A draft of work still to be booked could account for the money, so the offer is held back
  // until it is dealt with.
  saveManualDraft(db, site, {...EMPTY_DRAFT, note: 'Бойлер'}, deps);
  expect(after()).toBeNull();
});

it.each([true, false])(
  'a second visit that was entered on the wrong object leaves the first one as it was: work first %s',
  isWorkFirst => {
    const books = openVisits();
    const {db, deps, site, visit, pay, beyond} = books;
    visit(APRIL, 1_450_00);
    goOut(books);
    visit('2026-04-12', 0);
    // The newest record comes first in the list, so this is the visit of 12 April and not the
    // right one.
    const [wrong] = listOutputs(db, site);
    const payment = pay('2026-04-12', 1_700_00);
    beyond()!.settle[0]!.book(db, deps);
    // 1 450 for the first visit and 1 700 for the second. Taking the wrong one back, in either
    // order, must return the total to 1 450 without leaving a debt or an advance.
    expect(getObjectFinance(db, site)).toMatchObject({billed: 3_150_00, debt: 0});
    const steps = [
      () => (deleteOutput(db, wrong!.id, deps), dropGoneWork(db, site, deps)),
      () => deletePayment(db, payment, deps),
    ];
    for (const step of isWorkFirst ? steps : steps.reverse()) step();
    expect(getObjectFinance(db, site)).toMatchObject({billed: 1_450_00, debt: 0, unbilled: 0});
    expect(changedReports(db, site)).toEqual([]);
  },
);

// Paid 500 for 440 ₽ of work without material: 60 beyond is too little to raise while the object
// is open, yet at closing it would stay as an advance that nobody will use up.
it('is offered for a sum that was rounded up at the door once the object is closed', () => {
  const books = openVisits();
  const {db, site, work, priced, pay, deps} = books;
  work(priced('Розетка', 440_00), 1, MAY);
  pay(MAY, 500_00);
  expect(books.beyond()).toBeNull();
  const [price] = paidBeyond(db, site, neverBilled(db, site, TODAY), TODAY, true)!.settle;
  price!.book(db, deps);
  expect(getObjectFinance(db, site)).toMatchObject({billed: 500_00, margin: 500_00, debt: 0});
});
