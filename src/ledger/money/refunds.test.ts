/*
 * Checks how money going back to a customer is told apart from ordinary expenses, how it is taken
 * off his payments, and when an incoming payment looks mistyped. Every test opens its own books,
 * so no state passes from one to another, but within a test the order of bookings matters because
 * the same question is often asked again after the next one. Recognition (`refundsAmong`,
 * `wentOut`, `returnedBefore`, `owedInstead`) is checked by return values, the booking of a refund
 * by the cash operations and the debt left afterwards. Sums are whole kopecks, so `18_900_00` is
 * 18 900 ₽.
 */
import {expect, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {applyAuditFix} from '#/assistant/audit/audit-fixes';
import {reportPayments} from '#/ledger/bills/billing';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {enqueueJob} from '#/ledger/jobs/jobs';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {unbilledExpenses} from '#/reports/lines/expenses';
import {openBilledBooks} from '../../../tests/books/billed-books';
import type {CashInput} from './cash';
import {createCashOp, listCashOps} from './cash';
import {
  owedInstead,
  refundsAmong,
  returnedBefore,
  returnToCustomer,
  takeAsRefund,
  wentOut,
} from './refunds';

/**
 * The amount is exactly what `openOverpaid` leaves paid ahead, 20 900 − 2 000 = 18 900 ₽, and the
 * date lies after the payment. Cases that spread this object and change one field depend on both
 * facts.
 */
const EXPENSE = {kind: 'out', category: 'other', amount: 18_900_00, op_date: '2026-03-12'} as const;

/** The customer has paid 20 900 ₽ on 10.03, and a corrected bill says 2 000 ₽. */
function openOverpaid() {
  // The fixed clock falls on the same day as the `op_date` of `EXPENSE`.
  const books = openBilledBooks('2026-03-12T09:00:00.000Z');
  const {db, object, work, report, payment} = books;
  const site = object('Дача', {customer_name: 'Ирина Павловна'});
  // Books work and a bill of the same total, so a bill made here leaves no unbilled work behind.
  // It returns what `report` gives, which the later tests use as the key into `reportPayments`.
  const bill = (from: string, to: string, total: number) => {
    work(site, from, total);
    return report(site, [from, to], {total_billed: total, sent_at: `${to}T16:00:00.000Z`});
  };
  bill('2026-03-05', '2026-03-09', 2_000_00);
  payment(site, 20_900_00);
  // `debt` is a function so that it reads the books afresh at each call. It gives roubles, and a
  // negative number means paid ahead: −18 900 at the start.
  return {...books, site, bill, debt: () => getObjectFinance(db, site).debt / 100};
}

// Each row changes `EXPENSE` and says whether it still counts as a refund. Without a telling note
// the amount decides: against 18 900 ₽ paid ahead, 18 850, 18 000 and 19 000 pass, while 17 000
// does not. Fuel is held to a closer match, so 18 850 fails there. A note can carry a small part
// such as 800 ₽, but the same Russian word means both change and the handing over of a finished
// job, hence the near-identical notes with opposite answers. Even with a note, the date must not
// precede the payment, nor the sum exceed what he paid.
test.each<[string, Partial<CashInput>, boolean]>([
  ['all of it', {}, true],
  ['all but a rest of round sums', {amount: 18_850_00}, true],
  ['all of it, in round figures', {amount: 18_000_00}, true],
  ['a little more than it, in round figures', {amount: 19_000_00}, true],
  ['most of it', {amount: 17_000_00}, false],
  ['a small part', {amount: 500_00}, false],
  ['more than that', {amount: 20_900_00}, false],
  ['all of it, left as fuel', {category: 'fuel'}, true],
  ['fuel', {category: 'fuel', amount: 18_850_00}, false],
  ['tools', {category: 'tools'}, false],
  ['money that came in', {kind: 'in'}, false],
  ['before he had paid', {op_date: '2026-03-09'}, false],
  ['of no object', {object_id: null}, false],
  ['his change', {amount: 800_00, note: 'Сдачу восемьсот ей отдала'}, true],
  ['his change, by its name alone', {amount: 800_00, note: 'сдача'}, true],
  ['his change, with whom it went to', {amount: 800_00, note: 'сдача Ирине'}, true],
  ['the handing over', {amount: 800_00, note: 'Сдача объекта Ирине'}, false],
  ['a part, by its note', {amount: 5_000_00, note: 'вернула заказчику часть задатка'}, true],
  ['a whole payment, by its note', {amount: 20_900_00, note: 'вернул из аванса'}, true],
  [
    'a lamp that she took back, left as fuel',
    {category: 'fuel', amount: 1_200_00, note: 'вернул Ирине за люстру'},
    true,
  ],
  ['a part, told without her name', {amount: 1_000_00, note: 'я ей вернул'}, true],
  ['a part that came back from her', {amount: 1_000_00, note: 'ей вернули'}, false],
  ['a debt to somebody else', {amount: 1_200_00, note: 'вернул Олегу за люстру'}, false],
  ['an advance that a shop gave back', {amount: 800_00, note: 'Вернули аванс за плитку'}, false],
  ['change before he had paid', {op_date: '2026-03-09', note: 'отдал сдачу'}, false],
  ['change of more than he had paid', {amount: 21_000_00, note: 'отдал сдачу'}, false],
  ['what the handing over has cost', {amount: 800_00, note: 'Уборка на сдачу объекта'}, false],
  ['cleaning before that', {amount: 800_00, note: 'Отдал за уборку перед сдачей'}, false],
  ['cleaning for that', {amount: 800_00, note: 'Отдал за уборку на сдачу объекта'}, false],
  ['change that a shop gave', {amount: 800_00, note: 'Перчатки, сдачу вернули'}, false],
])('an expense looks like a refund of what was paid ahead: %s', (_, change, expected) => {
  // The operation is only passed in, not stored, so the answer rests on the books as
  // `openOverpaid` left them.
  const {db, site} = openOverpaid();
  const op = {...EXPENSE, object_id: site, ...change};
  expect(refundsAmong(db, [op])).toEqual(expected ? [op] : []);
});

// For fuel the match may be exact, in whole roubles or in tens: 1 869,40 gives 1 869, 1 870 and 1
// 860. Rounding to hundreds is too coarse, so 1 900 fails, and so do 1 865 and 1 868,90, which no
// such rounding yields.
test.each([
  [1_869_40, true],
  [1_869_00, true],
  [1_870_00, true],
  [1_860_00, true],
  [1_865_00, false],
  [1_868_90, false],
  [1_900_00, false],
])('of 1 869,40 ₽ paid ahead, %d kopecks left as fuel look like a refund: %s', (amount, isIt) => {
  const {db, site, bill} = openOverpaid();
  // Brings the sum paid ahead down to 18 900 − 17 030,60 = 1 869,40 ₽.
  bill('2026-03-10', '2026-03-11', 17_030_60);
  const op = {...EXPENSE, category: 'fuel', object_id: site, amount} as const;
  expect(refundsAmong(db, [op])).toEqual(isIt ? [op] : []);
});

test.each([
  ['сдача', true],
  ['Сдача Юлии с семи тысяч', true],
  ['Отдал Юле сдачу', true],
  ['Сдача квартиры Юле', false],
  ['Уборка на сдачу', false],
])('no customer pays for what went back to him: «%s» is that: %s', (note, isBack) => {
  // The expense below is 100 ₽, far from the 18 900 ₽ paid ahead, so only the note can mark it as
  // a refund. Such an expense must drop out of the unbilled ones, or the customer would be charged
  // for his own money.
  const {db, site, deps} = openOverpaid();
  createCashOp(db, {...EXPENSE, amount: 100_00, object_id: site, note}, deps);
  const march = {from: '2026-03-01', to: '2026-03-31'};
  expect(unbilledExpenses(db, site, march, [])).toHaveLength(isBack ? 0 : 1);
});

test('the delivery on a receipt, for which the customer has paid ahead, is no refund', () => {
  const {db, deps, site, material} = openOverpaid();
  const found = () => auditFindings(db).filter(({kind}) => kind === 'refund_as_expense');
  const delivery = {...EXPENSE, object_id: site, note: 'Доставка'};
  const items = [{material_id: material(), qty: 1, price: 500_00}];
  const {op_date: doc_date} = EXPENSE;
  // The delivery has the amount, date and object of a perfect refund; what keeps it from being
  // reported is that it is booked as part of a purchase. The same input stored on its own
  // afterwards is reported, which proves that the purchase makes the difference.
  createManualPurchase(db, {doc_date, object_id: site, items, expenses: [delivery]}, deps);
  expect(found()).toEqual([]);
  createCashOp(db, delivery, deps);
  expect(found()).toHaveLength(1);
});

test('who is quits and gets some of it back has a lower price, and owes none of it', () => {
  const {db, site, bill} = openOverpaid();
  // The second bill uses up the rest: 2 000 + 18 900 = 20 900 ₽. With nothing paid ahead, even a
  // note that names the customer does not make a refund.
  bill('2026-03-10', '2026-03-11', 18_900_00);
  const op = {...EXPENSE, object_id: site, amount: 500_00, note: 'вернул Ирине, розетка искрила'};
  expect(refundsAmong(db, [op])).toEqual([]);
});

test('later work at the price of its room takes nothing off what was paid ahead', () => {
  const {db, site, work, report} = openOverpaid();
  const price = {kind: 'extra', name: 'Под ключ', zone: 'Спальня', price_fact: 0} as const;
  const bill = {total_billed: 1_000_00, sent_at: '2026-03-10T16:00:00.000Z'};
  report(site, ['2026-03-10', '2026-03-10'], bill, [{...price, qty: 1, price: 1_000_00}]);
  // Work in a room that already has its overall price must not count as owed. Paid ahead is 20 900
  // − 2 000 − 1 000 = 17 900 ₽; if these 5 000 ₽ counted, it would be 12 900 and the operation
  // below would no longer match.
  work(site, '2026-03-11', 5_000_00, {note: 'Спальня'});
  const op = {...EXPENSE, object_id: site, amount: 17_900_00};
  expect(refundsAmong(db, [op])).toEqual([op]);
  // Nor once the bill of its day has left it out.
  const done = {kind: 'work', name: 'Откосы', zone: 'Спальня', qty_billed: 0} as const;
  const later = {total_billed: 0, sent_at: '2026-03-14T16:00:00.000Z'};
  report(site, ['2026-03-11', '2026-03-14'], later, [{...done, qty: 1, price: 5_000_00}]);
  expect(refundsAmong(db, [op])).toEqual([op]);
});

test('a deposit that comes back is known by what was paid for it', () => {
  const {db, deps, site} = openOverpaid();
  const back = {...EXPENSE, kind: 'in', amount: 10_000_00, object_id: site} as const;
  createCashOp(db, {...EXPENSE, object_id: site}, deps);
  // The outgoing operation stored so far is 18 900 ₽, so an incoming 10 000 ₽ finds no
  // counterpart. Once 10 000 ₽ has gone out it does, but not for a date before that outgoing
  // operation.
  expect(wentOut(db, back)).toBe(false);
  createCashOp(db, {...back, kind: 'out'}, deps);
  expect(wentOut(db, back)).toBe(true);
  expect(wentOut(db, {...back, op_date: '2026-03-11'})).toBe(false);
});

// `paid` is the total paid so far, and the last column is the sum suggested instead, or null when
// the payment raises no doubt. With 12 000 paid of 20 000 ₽, 8 000 is owed: 80 000, 80 and 8 ₽ are
// all read as slips for it. An overpayment of 38 000 passes, 45 000 does not unless the note calls
// it an advance, and 80 000 is doubted even then because it is exactly tenfold.
test.each<[string, paid: number, Partial<CashInput>, owed: number | null]>([
  ['ten times what he owes', 12_000_00, {amount: 80_000_00}, 8_000_00],
  ['eight, of thousands', 12_000_00, {amount: 8_00}, 8_000_00],
  ['a hundredth of what he owes', 12_000_00, {amount: 80_00}, 8_000_00],
  ['a hundredth of that, rounded off', 11_700_00, {amount: 80_00}, 8_300_00],
  ['a part of it', 12_000_00, {amount: 500_00}, null],
  ['what he owes', 12_000_00, {amount: 8_000_00}, null],
  ['some more, for work to come', 12_000_00, {amount: 38_000_00}, null],
  ['less than all his bills, though he owes little', 19_000_00, {amount: 18_000_00}, null],
  ['a digit too many of the rest', 18_201_75, {amount: 18_000_00}, 1_798_25],
  ['the rest with two digits swapped', 18_201_75, {amount: 1_978_25}, 1_798_25],
  ['ahead, owing nothing', 20_000_00, {amount: 80_000_00}, null],
  ['no payment', 12_000_00, {amount: 80_000_00, category: 'other'}, null],
  ['several times that, for work to come', 12_000_00, {amount: 45_000_00}, 8_000_00],
  ['the same as an advance', 12_000_00, {amount: 45_000_00, note: 'Аванс за этаж'}, null],
  ['ten times that as an advance', 12_000_00, {amount: 80_000_00, note: 'Аванс'}, 8_000_00],
])('a customer of a bill of 20 000 ₽ pays %s', (_, paid, change, owed) => {
  const {db, site, bill, payment, object} = openOverpaid();
  const house = object();
  bill('2026-03-10', '2026-03-11', 18_000_00);
  // The fixture has already paid 20 900 ₽, so a negative payment corrects the total to `paid`: for
  // 12 000 it books −8 900 ₽.
  payment(site, paid - 20_900_00);
  const op = {kind: 'in', category: 'customer_payment', op_date: '2026-03-12'} as const;
  const input = {...op, amount: 0, object_id: site, ...change};
  expect(owedInstead(db, input)).toBe(owed);
  expect(owedInstead(db, {...input, object_id: house})).toBeNull();
  // With the same operation given as the third argument too, the answer is null for every row,
  // including those doubted above.
  expect(owedInstead(db, input, input)).toBeNull();
});

test('a slip in a payment is told by what the bills ask for, or by the work where there is none', () => {
  const {db, site, bill, payment, work} = openOverpaid();
  const slip = {kind: 'in', category: 'customer_payment', op_date: '2026-03-12'} as const;
  const owed = () => owedInstead(db, {...slip, object_id: site, amount: 500_000_00});
  // Leaves 2 000 ₽ paid, exactly the first bill, so that the 900 ₽ of work is all that is owed.
  // Once the next bill exists, its 18 000 ₽ is suggested, without the unbilled 900 or the later 40
  // 000.
  payment(site, -18_900_00);
  work(site, '2026-03-12', 900_00);
  expect(owed()).toBe(900_00);
  bill('2026-03-10', '2026-03-11', 18_000_00);
  expect(owed()).toBe(18_000_00);
  work(site, '2026-03-12', 40_000_00);
  const tenfold = {...slip, object_id: site, amount: 180_000_00};
  expect(owedInstead(db, tenfold)).toBe(18_000_00);
});

test('who also pays for material, or for a day that has yet to be booked, is doubted by neither', () => {
  const {db, deps, object, work, material, buy} = openBilledBooks();
  const [object_id, cable] = [object(), material()];
  const op = {kind: 'in', category: 'customer_payment', op_date: '2026-03-12', object_id} as const;
  const owed = (amount: number) => owedInstead(db, {...op, amount});
  work(object_id, '2026-03-10', 3_500_00);
  expect(owed(20_000_00)).toBe(3_500_00);
  // 100 × 165 ₽ of cable makes 16 500, and with 3 500 of work he owes 20 000 ₽. The same payment
  // that was doubted before is now exact, and 200 000 is its tenfold.
  buy(cable, 100, 165_00);
  createManualWriteoff(db, {material_id: cable, qty: 100, object_id}, deps);
  expect([20_000_00, 200_000_00].map(owed)).toEqual([null, 20_000_00]);
  const context = {kind: 'voice_output', object_id, ctx: {}} as const;
  // A queued job for this object may still bring work, so 190 000 ₽ passes. 35 000 is still
  // doubted: it is ten times the 3 500 ₽ of work.
  enqueueJob(db, {payload_uri: null, context}, deps);
  expect([190_000_00, 35_000_00].map(owed)).toEqual([null, 20_000_00]);
});

test('who pays the rest of the work and its parts, without a bill, has made no slip', () => {
  const {db, deps, object, work, material, buy, payment} = openBilledBooks();
  const [object_id, shower] = [object(), material()];
  work(object_id, '2026-03-10', 1_200_00);
  buy(shower, 1, 898_89);
  createManualWriteoff(db, {material_id: shower, qty: 1, object_id}, deps);
  // Leaves 1 200 + 898,89 − 1 100 = 998,89 ₽ to pay. Rounding up to 1 040 is accepted, while 10
  // 000 is close enough to ten times the rest to be doubted.
  payment(object_id, 1_100_00);
  const op = {kind: 'in', category: 'customer_payment', op_date: '2026-03-12', object_id} as const;
  const owed = [998_89, 1_040_00, 10_000_00].map(amount => owedInstead(db, {...op, amount}));
  expect(owed).toEqual([null, null, 998_89]);
});

test('so is a digit too many in the sum of one of several bills, and the whole of one that is paid in part', () => {
  const {db, work, report, payment, object} = openOverpaid();
  const object_id = object();
  for (const [day, total_billed] of [
    ['2026-03-10', 28_000_00],
    ['2026-03-11', 14_000_00],
  ] as const) {
    report(object_id, [day, day], {total_billed, sent_at: `${day}T16:00:00.000Z`});
  }
  // Unbilled work beside the two bills. The 280 000 ₽ below is ten times the first bill, yet the
  // suggestion is what both bills ask for, 42 000, without these 19 000.
  work(object_id, '2026-03-12', 19_000_00);
  const op = {kind: 'in', category: 'customer_payment', op_date: '2026-03-12', object_id} as const;
  expect(owedInstead(db, {...op, amount: 280_000_00})).toBe(42_000_00);
  expect(owedInstead(db, {...op, amount: 100_000_00})).toBeNull();
  expect(owedInstead(db, {...op, amount: 28_000_00})).toBeNull();
  // Here the stored 2 800 ₽ is corrected to 28 000, and the old values go in as the third
  // argument. Paying one whole bill is then no slip.
  const slip = {...op, amount: 2_800_00};
  payment(object_id, slip.amount);
  expect(owedInstead(db, {...op, amount: 28_000_00}, slip)).toBeNull();
  // Brings the total paid to 20 000 ₽, which leaves 8 000 of the first bill and 14 000 of the
  // second. Either rest is accepted, but the full 28 000 is doubted in favour of the 22 000 still
  // owed.
  payment(object_id, 20_000_00 - slip.amount);
  const bills = [28_000_00, 14_000_00, 8_000_00];
  expect(bills.map(amount => owedInstead(db, {...op, amount}))).toEqual([22_000_00, null, null]);
  // The first one rounded up leaves little of the second paid.
  payment(object_id, 8_040_50);
  // 28 040,50 ₽ is paid by now, so only 40,50 has reached the second bill. Its full 14 000 must
  // pass although 13 959,50 is owed.
  expect(owedInstead(db, {...op, amount: 14_000_00})).toBeNull();
});

test('who pays all that he owes to the rouble has made no slip, though one of his bills is a tenth of it', () => {
  const {db, report, object} = openOverpaid();
  const object_id = object();
  for (const [day, total_billed] of [
    ['2026-03-10', 1_094_08],
    ['2026-03-11', 10_256_06],
  ] as const) {
    report(object_id, [day, day], {total_billed, sent_at: `${day}T16:00:00.000Z`});
  }
  const op = {kind: 'in', category: 'customer_payment', op_date: '2026-03-12', object_id} as const;
  // The bills add up to 11 350,14 ₽. Paying 11 350 is right to the rouble and must win over its
  // nearness to ten times 1 094,08; 10 940 really is that tenfold and is doubted.
  const owed = [11_350_00, 10_940_00].map(amount => owedInstead(db, {...op, amount}));
  expect(owed).toEqual([null, 11_350_14]);
});

test('money given back is no advance any more, and the payment tells of it', () => {
  const {db, deps, site, debt} = openOverpaid();
  const refund = {...EXPENSE, object_id: site, note: 'отдал сыну'};
  expect(debt()).toBe(-18_900);
  // The refund is not kept as an operation of its own: the payment shrinks from 20 900 to 2 000 ₽
  // and its note records the sum, the day and the refund's own note. The expected text needs the
  // non-breaking spaces.
  db.transaction(tx => returnToCustomer(tx, refund, deps));
  expect(debt()).toBe(0);
  const told = listCashOps(db).map(({kind, amount, note}) => [kind, amount, note]);
  const note = 'возвращено 18\u00a0900\u00a0₽ 12.03.2026, отдал сыну';
  expect(told).toEqual([['in', 2_000_00, note]]);
});

test('what was given back once is known when it is entered again', () => {
  const {db, deps, site} = openOverpaid();
  const refund = {...EXPENSE, object_id: site, note: 'сдачу отдал'};
  const known = (changed = {}) => returnedBefore(db, {...refund, ...changed})?.amount;
  expect(known()).toBeUndefined();
  db.transaction(tx => returnToCustomer(tx, refund, deps));
  // What comes back is the reduced payment, hence 2 000 ₽ and not the 18 900 returned. Amount and
  // date have to agree, but the note may differ.
  expect(known({note: null})).toBe(2_000_00);
  expect([{amount: 100_00}, {op_date: '2026-03-13'}].map(known)).toEqual([undefined, undefined]);
});

test('it takes as many payments as it needs', () => {
  const {db, deps, object, payment} = openOverpaid();
  const site = object();
  for (const amount of [1_000_00, 5_000_00, 3_000_00]) payment(site, amount);
  // The three payments make 9 000 ₽ and are used up entirely, so they leave the list. The 50 ₽
  // they cannot cover stays as an outgoing operation, so no money is lost.
  db.transaction(tx => returnToCustomer(tx, {...EXPENSE, object_id: site, amount: 9_050_00}, deps));
  const left = listCashOps(db, {objectId: site}).map(({kind, amount}) => [kind, amount]);
  expect(left).toEqual([['out', 50_00]]);
});

test('it lowers what was paid ahead, and leaves the larger payment of a bill before it', () => {
  const {db, deps, object} = openOverpaid();
  const site = object();
  const paid = {kind: 'in', category: 'customer_payment', object_id: site} as const;
  createCashOp(db, {...paid, amount: 5_000_00, op_date: '2026-03-11'}, deps);
  createCashOp(db, {...paid, amount: 34_646_50, op_date: '2026-02-14'}, deps);
  const refund = {...EXPENSE, object_id: site, amount: 3_750_00};
  // The 3 750 ₽ comes off the payment of 11.03, leaving 1 250, although the one from February is
  // larger.
  db.transaction(tx => returnToCustomer(tx, refund, deps));
  const left = listCashOps(db, {objectId: site}).map(({op_date, amount}) => [op_date, amount]);
  expect(left).toEqual([
    ['2026-03-11', 1_250_00],
    ['2026-02-14', 34_646_50],
  ]);
});

test('a refund found later leaves what he has paid since', () => {
  const {db, deps, site} = openOverpaid();
  const expense = createCashOp(db, {...EXPENSE, object_id: site}, deps);
  const next = {kind: 'in', category: 'customer_payment', op_date: '2026-05-04'} as const;
  createCashOp(db, {...next, amount: 100_000_00, object_id: site}, deps);
  // The expense is dated 12.03, so it is taken from the payment of 10.03 and not from the newer
  // one of May. The expense itself disappears from the list, which would otherwise count the money
  // twice.
  takeAsRefund(db, expense, deps);
  const left = listCashOps(db).map(({op_date, amount, note}) => [op_date, amount, !!note]);
  expect(left).toEqual([
    ['2026-05-04', 100_000_00, false],
    ['2026-03-10', 2_000_00, true],
  ]);
});

test('the data check finds a refund that was entered as an expense, also after the next bill', () => {
  const {db, deps, site, bill, debt} = openOverpaid();
  createCashOp(db, {...EXPENSE, object_id: site}, deps);
  const found = () => auditFindings(db).filter(({kind}) => kind === 'refund_as_expense');
  expect(found()).toHaveLength(1);
  const next = bill('2026-03-13', '2026-03-14', 18_000_00);
  // While the refund stands as an expense, 20 900 ₽ seems to cover both bills, 2 000 + 18 000, and
  // the new one shows as paid. The fix cuts the payment to 2 000 ₽, so the whole 18 000 is owed
  // again. The refund has to be found even though only 900 ₽ now appears to be paid ahead.
  expect(reportPayments(db, site).get(next)?.status).toBe('paid');
  const [finding] = found();
  applyAuditFix(db, finding!.fix!, deps);
  expect([debt(), reportPayments(db, site).get(next)?.status]).toEqual([18_000, 'sent']);
  expect(found()).toEqual([]);
});

test('of what was given back in round figures only the rest stays paid ahead', () => {
  const {db, deps, site, bill, debt} = openOverpaid();
  const refund = {...EXPENSE, amount: 18_500_00, object_id: site};
  db.transaction(tx => returnToCustomer(tx, refund, deps));
  // 20 900 − 18 500 leaves a payment of 2 400 ₽, 400 more than the first bill. The next bill uses
  // that rest, so 17 600 is owed and its status stays `sent` despite the part already covered.
  expect(debt()).toBe(-400);
  const next = bill('2026-03-13', '2026-03-14', 18_000_00);
  expect([debt(), reportPayments(db, site).get(next)?.status]).toEqual([17_600, 'sent']);
});
