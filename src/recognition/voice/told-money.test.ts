/*
 * Money and purchases that were told in a dictation are held here against what the books and the
 * waiting receipts have, mostly through toldMoney. A test usually writes payments, purchases or
 * read jobs through the ledger's own functions, parses an answer shaped like the model's, and then
 * looks at which record an entry points to. That is `entered` for the thing itself, `like`, `last`
 * or `corrects` for one that resembles it or is to be changed, and `waiting` for a job. The last
 * argument carries the draft's state, so an entry may also vanish from the result once it is
 * settled. Order counts: `deps.at` moves the clock between steps, and sums are in kopecks, so
 * 20_000_00 is twenty thousand roubles.
 */
import {expect, test} from 'vitest';
import {teamPayouts} from '#/db/schema/team';
import {dayFrom} from '#/domain';
import {openJobReceipt} from '#/entry/receipt/open-receipt';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {addReadJob, discardJob, enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {deletePayoutCash, writePayoutCash} from '#/ledger/money/payout-cash';
import {returnToCustomer} from '#/ledger/money/refunds';
import {setObjectStatus} from '#/ledger/objects/objects';
import type {ToldSum} from '#/ledger/jobs/voice-output-result';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {buildBrigadeMap, saveBrigadeMap} from '#/ledger/crews/brigade-map';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {openBooks} from '../../../tests/books/books';
import {openToldDays} from '../../../tests/books/told-days';
import {receiptItem, RECEIPT, RECEIPT_JOB} from '../../../tests/server/receipts';
import {boughtApart} from './bought-days';
import {siteOfMoney} from './other-object';
import type {ToldEntry} from './told-money';
import {billPaid, formOf, noteOf, toldMoney} from './told-money';

/**
 * Other dates here are chosen by their distance from this one: '2026-03-09' is the day before,
 * '2026-03-13' lies ahead. Moving it alone would change which records count as near, so the dates
 * in the tables have to move with it.
 */
const DAY = '2026-03-10';
/**
 * For tests in which the telling needs no object with a customer of its own. The crew tests write
 * the same id 'site' out by hand in the crew's map and in the payout, so it has to be changed in
 * all of them together.
 */
const ON_SITE = {day: DAY, objectId: 'site'};

/** What the model answers, beside so many works. */
function answered(told: object, works = 0) {
  // The works are empty objects, so the schema has to fill in all that they lack, or parse would
  // throw. Just their number matters: it tells an answer with work from one without.
  const items = Array.from({length: works}, () => ({}));
  const answer = {transcript: '', items, writeoffs: [], buys: [], warnings: []};
  // What was told is spread last and so replaces the empty defaults, as `items` does in the test
  // of repeated pay. `paid` and `bought` have no default here on purpose: leaving one out is
  // another case than an empty list.
  return VoiceOutputResultSchema.parse({...answer, ...told});
}

// The last column lists the words of the entries that remain. An empty list of payments gives
// none, but no list at all gives one entry with empty words, as long as there is no work beside
// it. With one work the same answer gives nothing.
test.each([
  ['was told with work', {paid: ['Ольга дала 20 тысяч']}, 1, ['Ольга дала 20 тысяч']],
  ['was not told', {paid: []}, 0, []],
  ['may have been told alone', {}, 0, ['']],
  ['is unlikely beside work', {}, 1, []],
])('a payment that %s', (_, told, works, left) => {
  const {db} = openBooks();
  const found = toldMoney(db, answered(told, works), 'paid', ON_SITE, {});
  expect(found.map(({words}) => words)).toEqual(left);
});

// Two told payments have the same sum, so one record in the books may settle just one of them. The
// third is an expense, which must not be settled by money that came in, though 3000 roubles did
// come in on that day.
test('of two payments each is known by its sum', () => {
  const {db, deps, object, material, buy} = openBooks();
  const garage = object();
  const paid = [
    {words: 'Ирина дала 50 тысяч', sum: 50_000_00},
    {words: 'Олег тоже 50', sum: 50_000_00},
    {words: 'за мусор отдала 3', sum: 3000_00, is_expense: true},
  ];
  // Three outcomes are told apart by the object id: undefined is an entry without a record, null
  // is one whose record has no object, and a length below three means that an entry was dropped.
  // Comparing for truth alone would mix up the first two.
  const left = (changed = {}) =>
    toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: garage}, changed).map(
      one => one.entered?.object_id,
    );
  expect(left()).toEqual([undefined, undefined, undefined]);
  const payment = {kind: 'in', category: 'customer_payment', object_id: garage} as const;
  // Another customer's, of the week.
  createCashOp(db, {...payment, amount: 50_000_00, op_date: '2026-03-06'}, deps);
  // The sum and the object are right here, but the payment is four days old, and he named no day.
  // It stays unmatched.
  expect(left()).toEqual([undefined, undefined, undefined]);
  createCashOp(db, {...payment, amount: 50_000_00, op_date: '2026-03-09'}, deps);
  createCashOp(db, {...payment, amount: 3000_00, op_date: DAY}, deps);
  // Even the day before is too early for a payment without a named day. The 3000 that came in on
  // the very day doesn't match the third entry either, since that one is an expense.
  expect(left()).toEqual([undefined, undefined, undefined]);
  createCashOp(db, {...payment, amount: 50_000_00, op_date: DAY}, deps);
  // One payment of 50 000 on the day settles the first entry and is used up by it. The second has
  // the same sum and still waits for a record of its own.
  expect(left()).toEqual([garage, undefined, undefined]);
  const rubbish = {kind: 'out', category: 'other', note: 'мусор'} as const;
  createCashOp(db, {...rubbish, amount: 3000_00, op_date: DAY}, deps);
  // The expense was entered without an object, hence null: it is matched, unlike the second entry,
  // which is still undefined.
  expect(left()).toEqual([garage, undefined, null]);
  // He has gone to enter it, and came back without; then he typed another sum.
  const since = {wentToEnter: {'paid 1': '2026-01-01T00:00:00.000Z'}};
  buy(material(), 1, 700_00);
  // Having gone to enter the second payment isn't enough to drop it. A purchase for 700 was booked
  // in the meantime, and that is no payment.
  expect(left(since)).toEqual([garage, undefined, null]);
  createCashOp(db, {...payment, amount: 45_000_00, op_date: DAY, note: 'Олег тоже 50'}, deps);
  // The record has 45 000 instead of the told 50 000, but its note repeats his words. So the entry
  // counts as done and leaves the list, which shrinks from three to two.
  expect(left(since)).toEqual([garage, null]);
});

// Both payments have the same sum, so the sum alone can't tell which customer has paid. The notes
// repeat the told words, and both entries are marked as gone to be entered, so each one disappears
// once its own record is there.
test('the money of a customer with two objects is told until all of it is entered', () => {
  const {db, deps, object} = openBooks();
  // The first object of this customer isn't used by name, but it has to exist: with it he has two,
  // and the payment may then stand on either.
  const [, dacha] = ['Садовая 3', 'Дача'].map(name => object(name, {customer_name: 'Палыч'}));
  const other = object('Садовая 21', {customer_name: 'Лена'});
  const wentToEnter = {'paid 0': '2026-01-01T00:00:00.000Z', 'paid 1': '2026-01-01T00:00:00.000Z'};
  const left = (...paid: ToldSum[]) =>
    toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: other}, {wentToEnter}).map(
      ({sum}) => sum,
    );
  const pay = (object_id: string, amount: number, note: string) =>
    createCashOp(
      db,
      {kind: 'in', category: 'customer_payment', object_id, amount, note, op_date: DAY},
      deps,
    );
  const hers = {words: 'Лена пять дала', sum: 5000_00, payer: 'Лена'};
  const his = {words: 'и Палыч пять', sum: 5000_00, payer: 'Палыч'};
  pay(other, 5000_00, hers.words);
  expect(left(hers, his)).toEqual([5000_00]);
  pay(dacha!, 5000_00, his.words);
  // The payment was written on the customer's second object, while the telling belongs to another
  // customer's. It settles his entry all the same, as the payer decides here and not the place of
  // the telling.
  expect(left(hers, his)).toEqual([]);
});

// The sum is worked out from the books, as he said none: 30 000.50 was billed and 10 000 is paid,
// which leaves 20 000.50. With a second open bill the same words no longer say which one is meant,
// and the result is null.
test('a bill that was paid names the sum that was left of it, if no other is open', () => {
  const {db, deps, object, report} = openBilledBooks();
  const id = object('Садовая 3', {customer_name: 'Палыч'});
  const dacha = object('Дача', {customer_name: 'Палыч'});
  const bill = (day: string, total_billed: number) =>
    report(id, [day, day], {sent_at: `${day}T18:00:00.000Z`, total_billed});
  bill('2026-03-02', 30_000_50);
  const payment = {kind: 'in', category: 'customer_payment', op_date: DAY} as const;
  createCashOp(db, {...payment, object_id: id, amount: 10_000_00}, deps);
  const paid = (is_bill: boolean) => billPaid(db, {words: 'Катя оплатила счёт', is_bill}, id);
  // Both calls have the same words about a bill. Just the flag `is_bill` differs, and without it
  // no sum is derived.
  expect([true, false].map(paid)).toEqual([20_000_50, null]);
  const told = {words: 'Палыч за отчёт рассчитался', payer: 'Палыч', is_bill: true};
  // The telling starts from the object that has no bill. Since both belong to the payer, the open
  // bill leads to the other one.
  expect(siteOfMoney(db, 'paid', told, {id: dacha})?.id).toBe(id);
  bill('2026-03-06', 5000_00);
  expect(paid(true)).toBeNull();
});

// Both bills together are 30 000.50 + 5000 = 35 000.50, and that is the answer where he says that
// all is paid. An ordinal picks one bill, «не всё» denies it, and «всё-таки» and «всё же» merely
// contain the word, so these must give null rather than a guess.
test.each([
  ['Палыч всё отдал', 35_000_50],
  ['Палыч вчера за все рассчитался', 35_000_50],
  ['Палыч за все отчёты отдал', 35_000_50],
  ['Палыч рассчитался', null],
  ['Палыч отдал за второй отчёт', null],
  ['Палыч за первый отчёт всё отдал', null],
  ['Палыч второй отчёт оплатил, всё', null],
  ['Палыч всё-таки отдал', null],
  ['Палыч всё же заплатил', null],
  ['Палыч отдал не всё', null],
])('of two open bills «%s» pays %s', (words, sum) => {
  const {db, object, report} = openBilledBooks();
  const id = object('Садовая 3', {customer_name: 'Палыч'});
  const bill = (site: string, day: string, total_billed: number) =>
    report(site, [day, day], {sent_at: `${day}T18:00:00.000Z`, total_billed});
  bill(id, '2026-03-02', 30_000_50);
  bill(id, '2026-03-06', 5000_00);
  // An open bill of another customer. If it were counted, the sum would be 42 000.50 instead of 35
  // 000.50.
  bill(object('Гараж', {customer_name: 'Олег'}), '2026-03-06', 7000_00);
  // Without a payer the bills are those of the object's customer; with one they are looked up by
  // his name. Both ways have to agree as long as the name leads to the same objects.
  const paid = (payer?: string) => billPaid(db, {words, payer, is_bill: true}, id);
  expect([paid(), paid('Палыч')]).toEqual([sum, sum]);
  // Nobody knows whether he means those, too.
  bill(object('Дача Палыча'), '2026-03-07', 8000_00);
  // The new object has the payer's name in its own name but isn't entered under him. That makes
  // the named payer ambiguous and gives null, while the call without a payer keeps its sum.
  expect([paid(), paid('Палыч')]).toEqual([sum, null]);
  bill(object('Баня', {customer_name: 'Палыч'}), '2026-03-07', 8000_00);
  // This object is entered under the same customer, so its open bill makes the sum uncertain even
  // where no payer was named.
  expect(paid()).toBeNull();
});

// Money that goes to a crew is settled by a payout to that very crew, not by any expense of the
// same sum and day. The steps add one condition at a time: the expense, then a payout row for
// somebody else, then the right member.
test('money for a crew is known for a payout to it', () => {
  const {db, deps} = openBooks();
  const ashot = {id: 'crew', name: 'Ашот', objects: ['site']};
  saveBrigadeMap(db, buildBrigadeMap([ashot]), deps);
  const paid = [
    {words: 'дал Ашоту пять тысяч аванс', sum: 5000_00, is_expense: true},
    {words: 'Ашот из второй квартиры перевёл 50', sum: 50_000_00},
    {words: 'за мусор отдала 3', sum: 3000_00, is_expense: true},
  ];
  const told = toldMoney(db, answered({paid}), 'paid', ON_SITE, {});
  // The first line names the crew in another case and is an expense, so the crew is found. The
  // second names it too, but there the money came in, and the third names no crew.
  expect(told.map(({crew}) => crew)).toEqual(['crew', undefined, undefined]);
  // Which has lowered no debt.
  const expense = {kind: 'out', category: 'other', amount: 5000_00, op_date: DAY} as const;
  const cash_op_id = createCashOp(db, expense, deps);
  const known = () => toldMoney(db, answered({paid}), 'paid', ON_SITE, {})[0]!.entered?.id;
  expect(known()).toBeUndefined();
  const payout = {id: 'p', space: 's', object_id: 'site', amount: 5000_00, pay_date: DAY};
  const times = {created_at: deps.now(), updated_at: deps.now()};
  // This row ties the cash operation to a member, here on purpose to the wrong one. It is written
  // straight into the table, so it must carry the id of the expense that was made above.
  db.insert(teamPayouts)
    .values({...payout, member_id: 'other', cash_op_id, ...times})
    .run();
  expect(known()).toBeUndefined();
  // Its form has no words of his.
  const paidWhat = {words: 'отдал Ашоту его долю', is_expense: true};
  // This telling has no sum, so nothing but the crew and the time can connect it with a payout.
  // The mark lies well in the past so that the payout counts as made since.
  const wentToEnter = {'paid 0': '2026-01-01T00:00:00.000Z'};
  const isLeft = () =>
    toldMoney(db, answered({paid: [paidWhat]}), 'paid', ON_SITE, {wentToEnter}).length > 0;
  expect(isLeft()).toBe(true);
  // The update has no condition and changes every row of the table. That is fine while the test
  // has put in one payout; with a second one it would need a filter.
  db.update(teamPayouts).set({member_id: 'crew'}).run();
  expect(known()).toBe(cash_op_id);
  expect(isLeft()).toBe(false);
  // Cancelled, as with a wrong sum, it is still to be paid.
  deletePayoutCash(db, cash_op_id, deps.now());
  // Once the payout's cash is cancelled, the entry is back in the list. So a settled entry isn't
  // settled for good: it depends on the payout still being there.
  expect(isLeft()).toBe(true);
});

// Money that comes back from a crew is entered by lowering its payout, not as a payment. Here 5000
// less the returned 2000 leaves 3000, and the note carries his words.
test('pay that a crew gave back is told until its payout says so', () => {
  const {db, deps} = openBooks();
  const payout = {kind: 'out', category: 'brigade_payout', op_date: DAY, amount: 5000_00} as const;
  const cash = {...payout, id: deps.newId(), object_id: null, report_id: null};
  writePayoutCash(db, {...cash, note: 'Бригада «Ашот»'}, deps.now());
  const paid = [{words: 'Ашот вернул лишнее', sum: 2000_00}];
  const wentToEnter = {'paid 0': deps.now()};
  const left = () => toldMoney(db, answered({paid}), 'paid', ON_SITE, {wentToEnter});
  // The whole payout is already in the books at this point. It must not close the entry, since
  // nothing in it tells of the return.
  expect(left()).toHaveLength(1);
  // The id stays that of the first payout, so this is the same operation with a lower amount. Both
  // the note with his words and the later time of writing differ from before.
  const lowered = {...cash, amount: 3000_00, note: 'Бригада «Ашот»: Ашот вернул лишнее'};
  writePayoutCash(db, lowered, '2030-01-01T00:00:00.000Z');
  expect(left()).toEqual([]);
});

// Here all 5000 came back, so no lowered payout remains that could bear his words. The sign that
// it was entered is the cancelled payout, which has to be tied to the crew by its row.
test('pay that a crew gave back whole is told until its payout is cancelled', () => {
  const {db, deps} = openBooks();
  saveBrigadeMap(db, buildBrigadeMap([{id: 'crew', name: 'Ашот', objects: ['site']}]), deps);
  const payout = {kind: 'out', category: 'brigade_payout', op_date: DAY, amount: 5000_00} as const;
  const cash = {...payout, id: deps.newId(), object_id: null, report_id: null, note: ''};
  writePayoutCash(db, cash, deps.now());
  const row = {id: 'p', space: 's', member_id: 'crew', object_id: 'site', cash_op_id: cash.id};
  const times = {pay_date: DAY, created_at: deps.now(), updated_at: deps.now()};
  db.insert(teamPayouts)
    .values({...row, amount: 5000_00, ...times})
    .run();
  const paid = [{words: 'Ашот вернул аванс', sum: 5000_00}];
  const wentToEnter = {'paid 0': deps.now()};
  const left = () => toldMoney(db, answered({paid}), 'paid', ON_SITE, {wentToEnter});
  expect(left()).toHaveLength(1);
  // The time of the cancellation lies after the mark in `wentToEnter`. One from before he went
  // there would say nothing about this telling.
  deletePayoutCash(db, cash.id, '2030-01-01T00:00:00.000Z');
  expect(left()).toEqual([]);
});

// The three rows are a part of the payment, 1160 of 20 000, then the whole of it, and the whole
// again where he named no sum. The money goes out, so it is told as an expense, yet what settles
// it is a return on the customer's object.
test.each([
  ['a part of his payment', 20_000_00, 'Лене сдачу отдал, тысячу сто шестьдесят', 1160_00],
  ['all of it', 1160_00, 'Лене сдачу отдал, тысячу сто шестьдесят', 1160_00],
  ['all of it, without a sum', 1160_00, 'Лене аванс вернул', null],
])('what went back to a customer is told until it is taken off, as %s', (_, amount, words, sum) => {
  const {db, deps, object} = openBooks();
  const object_id = object('Садовая', {customer_name: 'Елена'});
  const payment = {kind: 'in', category: 'customer_payment', amount, op_date: DAY} as const;
  createCashOp(db, {...payment, object_id}, deps);
  const change = {words, sum, is_expense: true};
  const wentToEnter = {'paid 0': deps.now()};
  const left = () => toldMoney(db, answered({paid: [change]}), 'paid', ON_SITE, {wentToEnter});
  // The clock moves on after the mark was set, so that the return below is later than his going
  // there. The payment itself is older and must leave the entry open, which the next line checks.
  deps.at('2026-03-10T18:00:00.000Z');
  expect(left()).toHaveLength(1);
  const given = {kind: 'out', category: 'other', amount: 1160_00, op_date: DAY} as const;
  returnToCustomer(db, {...given, object_id, note: noteOf(change)}, deps);
  expect(left()).toEqual([]);
});

// A named day decides both where the payment is searched and the date that the entry gets. The 6th
// finds it, while the 5th doesn't, though it is just a day off.
test('a payment is looked for on the day that he names, and entered there', () => {
  const {db, deps, object} = openBooks();
  const objectId = object();
  const payment = {kind: 'in', category: 'customer_payment', amount: 10_000_00} as const;
  createCashOp(db, {...payment, object_id: objectId, op_date: '2026-03-06'}, deps);
  const told = ['2026-03-06', '2026-03-05', '2026-03-13', null].map(day => {
    const paid = [{words: 'отдал десять', sum: 10_000_00, day}];
    // Yesterday's helper got as much, though it is told with yesterday's work.
    const answer = answered({paid, work_date: '2026-03-08'}, 1);
    const [entry] = toldMoney(db, answer, 'paid', {day: DAY, objectId}, {});
    // The date is checked along with the match because an unmatched entry is still to be entered,
    // and then its date is what counts.
    return [entry!.date, entry!.entered !== undefined];
  });
  // The day ahead, the 13th, falls back to the day of the telling, not to the day of the work.
  // Without any day the date of the work, the 8th, is taken, and the payment of the 6th doesn't
  // match that.
  expect(told).toEqual([
    ['2026-03-06', true],
    ['2026-03-05', false],
    // Misread: he has paid already.
    [DAY, false],
    ['2026-03-08', false],
  ]);
});

// The work was done on 25 February, but told on 10 March. A payment by the object's own customer
// takes the day of that work; one by another customer has nothing to do with it and takes the day
// of the telling.
test('money of another customer is none of the day of the work that it is told with', () => {
  const {db, object} = openBooks();
  const [objectId] = ['Ольга', 'Иван'].map(customer_name => object(customer_name, {customer_name}));
  const paid = ['Иван', 'Ольга'].map(payer => ({words: `${payer} отдал`, sum: 10_000_00, payer}));
  const answer = answered({paid, work_date: '2026-02-25'}, 1);
  const told = toldMoney(db, answer, 'paid', {day: DAY, objectId: objectId!}, {});
  expect(told.map(({date}) => date)).toEqual([DAY, '2026-02-25']);
});

// He put this payment off, so it may be entered with a later date. The next day is accepted, three
// months later isn't, and a record that belongs to a newer telling of the same sum isn't taken for
// this one.
test.each<[string, string, Partial<ToldSum>, boolean]>([
  ['on the next day', '2026-03-11', {}, true],
  ['as another one that he has told of', '2026-03-13', {sum: 20_000_00}, false],
  ['months later', '2026-06-10', {}, false],
])('a payment that was put off is known where it was entered %s', (_, op_date, later, isKnown) => {
  const {db, deps, object} = openBooks();
  const [objectId, other] = ['Олег', 'Марина'].map(customer_name => object('', {customer_name}));
  const payment = {kind: 'in', category: 'customer_payment', op_date} as const;
  deps.at(`${op_date}T17:00:00.000Z`);
  const pay = (object_id = objectId, {sum = 20_000_00, words}: Partial<ToldSum> = {}) =>
    createCashOp(db, {...payment, object_id, amount: sum!, note: words}, deps);
  // Another customer has paid as much on that later day. The first check below would fail if the
  // sum and the date were enough.
  pay(other);
  const told = {words: 'Олег дал двадцать', sum: 20_000_00};
  const at = {day: DAY, objectId: objectId!};
  // `paidLater` lists the words of the payments that were put off. It defaults to this one here
  // and is emptied at the end to show that the wider search depends on it.
  const known = (paidLater = [told.words]) =>
    toldMoney(db, answered({paid: [told]}), 'paid', at, {paidLater})[0]!;
  expect(known().entered).toBeUndefined();
  const since = {...later, words: 'Олег дал, говорю'};
  const context = {kind: 'voice_output', object_id: objectId!, ctx: {}} as const;
  const paid = later.sum ? [since] : [];
  // In the second row this job holds a newer telling with the same sum, and the payment is then
  // written with that one's words as its note. In the others the job has no payments.
  addReadJob(db, {created_at: deps.now()}, context, answered({paid}), deps);
  const id = pay(objectId, later.sum ? since : {});
  expect(known().entered?.id).toBe(isKnown ? id : undefined);
  // Who has put off none may have paid as much again since.
  expect(known([]).entered).toBeUndefined();
});

// The payer's name leads to no object, so the customer of the telling's object must not stand in
// for her. His 3000 of that day is left alone; 1500, the old sum, on the other object is what she
// corrects.
test('who names a payer that nobody knows corrects no payment of the chosen customer', () => {
  const {db, deps, object} = openBooks();
  const [here, hers] = ['Мира 3', 'Труда 10'].map(name => object(name));
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-09'} as const;
  createCashOp(db, {...payment, amount: 3000_00, object_id: here}, deps);
  const right = {sum: 2000_00, was_sum: 1500_00, day: '2026-03-09', payer: 'Вера'};
  const paid = [{...right, words: 'вчера с Веры не полторы, а две взял'}];
  const corrects = () => {
    const at = {day: DAY, objectId: here!};
    return toldMoney(db, answered({paid}), 'paid', at, {})[0]!.corrects?.id;
  };
  expect(corrects()).toBeUndefined();
  const id = createCashOp(db, {...payment, amount: 1500_00, object_id: hers}, deps);
  expect(corrects()).toBe(id);
});

// Another customer has paid exactly the old sum on the named day, which makes him the tempting
// match. The object's own customer wins with 1800 of that day, though the sum differs; but her 50
// 000 of two days earlier is no candidate, and then there is none at all.
test.each([
  ['what the customer has paid that day', '2026-03-09', 1800_00, 'Вера', true],
  ['it also where the payer has no name', '2026-03-09', 1800_00, 'заказчица', true],
  ['no advance of another day', '2026-03-07', 50_000_00, 'Вера', false],
])('an old sum that another one has paid corrects %s', (_, op_date, amount, payer, isHers) => {
  const {db, deps, object} = openBooks();
  const [hers, his] = ['Вера', 'Игорь'].map(customer_name => object('', {customer_name}));
  const payment = {kind: 'in', category: 'customer_payment'} as const;
  const id = createCashOp(db, {...payment, amount, op_date, object_id: hers}, deps);
  const other = {amount: 1500_00, op_date: '2026-03-09', object_id: his};
  createCashOp(db, {...payment, ...other}, deps);
  const right = {sum: 2000_00, was_sum: 1500_00, day: '2026-03-09', payer};
  const paid = [{...right, words: `вчера ${payer} не полторы, а две дала`}];
  const [found] = toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: hers!}, {});
  expect(found!.corrects?.id).toBe(isHers ? id : undefined);
});

// The entry goes from nothing to `corrects` and then to `entered`. The same old sum a week earlier
// isn't the wrong payment, because he named the day.
test('a payment is corrected until it stands there as it was right', () => {
  const {db, deps, object} = openBooks();
  const house = object();
  const right = {sum: 12_000_00, was_sum: 10_000_00, day: '2026-03-09'};
  const paid = [{...right, words: 'вчера дала не десять'}];
  const known = () => {
    const at = {day: DAY, objectId: house};
    const {entered, corrects} = toldMoney(db, answered({paid}), 'paid', at, {})[0]!;
    return [entered?.id, corrects?.id];
  };
  const payment = {kind: 'in', category: 'customer_payment', object_id: house} as const;
  const entry = {...payment, amount: 10_000_00, op_date: '2026-03-09'};
  // As much as he paid the week before.
  createCashOp(db, {...entry, op_date: '2026-03-02'}, deps);
  expect(known()).toEqual([undefined, undefined]);
  const wrong = createCashOp(db, entry, deps);
  expect(known()).toEqual([undefined, wrong]);
  const mended = updateCashOp(db, wrong, {...entry, amount: 12_000_00}, deps);
  // The id is taken from what updateCashOp returns, not from the wrong payment. The old sum is
  // gone by now, so there is nothing left to correct.
  expect(known()).toEqual([mended, undefined]);
});

// The books hold four records of 20 000: two by this customer, a newer one by somebody else, and
// one for fuel. Without a day his later payment, of 18 February, is taken. A slip in the old sum
// (18 000) or in the day (the 20th) still leads there.
test.each<[string, Partial<ToldSum>, 'his' | 'fuel' | undefined]>([
  ['weeks later', {words: 'не 20, а 25'}, 'his'],
  ['with its day', {words: 'не 20, а 25', day: '2026-02-18'}, 'his'],
  [
    'with an old sum that he has mixed up',
    {words: '', was_sum: 18_000_00, day: '2026-02-18'},
    'his',
  ],
  ['with a day that he has mixed up', {words: 'вчера не 20, а 25', day: '2026-02-20'}, 'his'],
  ['before it is entered', {words: 'вчера не 20, а 25', day: '2026-03-09'}, undefined],
  ['of a customer who has paid no such sum', {words: 'Марина не 20, а 25'}, undefined],
  ['for fuel of that day', {words: 'бензин', is_expense: true, day: '2026-03-04'}, 'fuel'],
  ['for fuel of another day', {words: 'бензин', is_expense: true}, undefined],
])('a payment that is corrected %s leads to the very one, or is new', (_, told, is) => {
  const {db, deps, object} = openBooks();
  const [objectId, other] = ['Ольга', 'Пётр'].map(customer_name => object('', {customer_name}));
  object('Дача', {customer_name: 'Марина'});
  const pay = (op_date: string, object_id = objectId) =>
    createCashOp(
      db,
      {kind: 'in', category: 'customer_payment', amount: 20_000_00, op_date, object_id},
      deps,
    );
  pay('2026-01-20');
  pay('2026-03-08', other);
  const spent = {kind: 'out', category: 'fuel', amount: 20_000_00, op_date: '2026-03-04'} as const;
  // These are the two records that a correction may lead to. In the row for yesterday's payment
  // neither is right: his last one is weeks older than the named day, so the correction stays
  // without a target.
  const ids = {his: pay('2026-02-18'), fuel: createCashOp(db, spent, deps)};
  const paid = [{words: '', sum: 25_000_00, was_sum: 20_000_00, ...told}];
  const at = {day: DAY, objectId: objectId!};
  const [found] = toldMoney(db, answered({paid}), 'paid', at, {});
  // `entered` has to be undefined in every row, since 25 000 stands nowhere. `is && ids[is]` gives
  // undefined where no record is expected.
  expect([found!.entered, found!.corrects?.id]).toEqual([undefined, is && ids[is]]);
});

// Thirty at 16.67 come to 500.10, and the told 500 must still match in spite of those ten kopecks.
// Without a sum the day decides: a purchase of the day before is not enough, one of the same day
// is.
test('a purchase is known by its sum or that of one material, without a sum by its day', () => {
  const {db, material, buy} = openBooks();
  const left = (sum: number | null) =>
    toldMoney(db, answered({bought: [{words: 'краска', sum}]}), 'bought', ON_SITE, {}).filter(
      ({entered}) => !entered,
    ).length;
  buy(material({name: 'Краска'}), 30, 16_67, null, {doc_date: '2026-03-09'});
  expect([left(null), left(500_00), left(3200_00)]).toEqual([1, 0, 1]);
  buy(material({name: 'Краска'}), 1, 640_00, null, {doc_date: DAY});
  expect([left(null), left(3200_00)]).toEqual([0, 1]);
});

// Four at 460 come to the told 1840, and the purchase is dated the day before in both rows. The
// difference is when it was entered: on the day of the telling it is taken for what he tells of,
// while one entered a day earlier merely resembles it.
test.each([
  ['2026-03-09', false],
  [DAY, true],
])('as much as was bought the day before is known if that was entered on %s: %s', (on, isKnown) => {
  const {db, deps, material, buy} = openBooks();
  deps.at(`${on}T15:00:00.000Z`);
  const id = buy(material({name: 'Клей'}), 4, 460_00, null, {doc_date: '2026-03-09'});
  const bought = [{words: 'клея ещё четыре пачки взяла', sum: 1840_00}];
  const [told] = toldMoney(db, answered({bought}), 'bought', ON_SITE, {});
  expect(told).toMatchObject(isKnown ? {entered: {id}} : {like: {id}, entered: undefined});
});

// Both lines were told as bought, but the old sum leads to different records: 9500 to a purchase,
// 700 to a cash operation. The form follows the record that is to be changed, so the second is
// 'paid'.
test('a corrected purchase and a corrected expense have forms of their own', () => {
  const {db, deps, material, buy} = openBooks();
  buy(material({name: 'Кабель'}), 1, 9500_00, null, {doc_date: DAY});
  const gloves = {kind: 'out', category: 'other', note: 'перчатки', op_date: DAY} as const;
  createCashOp(db, {...gloves, amount: 700_00}, deps);
  const forms = [9500_00, 700_00].map(was_sum => {
    const bought = [{words: 'кабель и перчатки', sum: 800_00, was_sum}];
    return formOf(toldMoney(db, answered({bought}), 'bought', ON_SITE, {})[0]!, 'bought');
  });
  expect(forms).toEqual(['bought', 'paid']);
});

// The sum 500 is told twice, but the receipt has one line for it. That line is used up by the
// first telling, so the last one stays open, although the receipt itself is matched several times.
test('one receipt knows each of its lines by its sum, once', () => {
  const {db, deps, material} = openBooks();
  const lines = [['Труба', 1100_00], ['Фитинг', 500_00], ['Кран', 840_00]] as const; // prettier-ignore
  const items = lines.map(([name, price]) => ({material_id: material({name}), qty: 1, price}));
  createManualPurchase(db, {doc_date: DAY, items}, deps);
  const sums = [1100_00, 500_00, 840_00, 500_00];
  const bought = sums.map(sum => ({words: 'труба, фитинги и кран', sum}));
  const told = toldMoney(db, answered({bought}), 'bought', ON_SITE, {});
  expect(told.map(({entered}) => Boolean(entered))).toEqual([true, true, true, false]);
});

// The two named goods come to 1890 + 2300 = 4190. In the last row the sum is right for two lines
// of the receipt, but not for those that he named, which come to 3090, so it isn't known.
test.each([
  ['the sum of both', ['Щит', 'УЗО'], 4190_00, true],
  ['another sum', ['Щит', 'УЗО'], 4000_00, false],
  ['the sum of other goods', ['Щит', 'Клипса'], 4190_00, false],
])('two materials of a receipt are in the books with %s', (_, told, sum, isKnown) => {
  const {db, deps, material} = openBooks();
  const lines = [['Щит', 1890_00], ['УЗО', 2300_00], ['Клипса', 1200_00]] as const; // prettier-ignore
  const cards = new Map(lines.map(([name]) => [name as string, material({name})]));
  const items = lines.map(([name, price]) => ({material_id: cards.get(name)!, qty: 1, price}));
  const id = createManualPurchase(db, {doc_date: DAY, items}, deps);
  const named = told.map(name => {
    return {name, material_match: cards.get(name)!, qty: 1, unit: 'шт', amount: 0};
  });
  const bought = [{words: `${told.join(' и ')} купил`, sum, items: named}];
  const [found] = toldMoney(db, answered({bought}), 'bought', ON_SITE, {});
  expect(found!.entered?.id).toBe(isKnown ? id : undefined);
});

// The payment stands on the first of two objects of one customer. Whoever may be its payer makes
// it the same one; another named customer, or words that move it to the other object, turn it into
// one that is merely alike.
test.each<[string, ToldSum, 'entered' | 'like']>([
  ['him for another object', {words: 'это за кафе, а не за гостиницу', site: 'Кафе'}, 'like'],
  ['the customer of the object', {words: 'хозяин дал двадцать'}, 'entered'],
  ['another customer, who is named', {words: 'Сергеев дал двадцать'}, 'like'],
  ['a customer without an object', {words: 'Марина дала двадцать', payer: 'Марина'}, 'like'],
])('a payment of the same sum and day is the same from %s', (_, told, is) => {
  const {db, deps, object} = openBooks();
  const [hotel, cafe] = ['Гостиница', 'Кафе'].map(name => object(name, {customer_name: 'Волгин'}));
  const dacha = object('Дача', {customer_name: 'Сергеев'});
  const payment = {kind: 'in', category: 'customer_payment', op_date: DAY} as const;
  const op = createCashOp(db, {...payment, amount: 20_000_00, object_id: hotel}, deps);
  const known = (objectId: string) => {
    const paid = [{...told, sum: 20_000_00}];
    const [found] = toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId}, {});
    return {entered: found!.entered?.id, like: found!.like?.id};
  };
  // Both objects of the customer have to give the same answer, whichever the telling belongs to.
  for (const his of [hotel!, cafe!]) expect(known(his)).toMatchObject({[is]: op});
  // Told from another customer's object, it is just alike in all four rows, even where the words
  // name that customer: the payment isn't on his object.
  expect(known(dacha)).toEqual({entered: undefined, like: op});
});

// The words name a customer who isn't the one of the telling's object. The same sum on that object
// is somebody else's, and his own payment on either of his objects is what settles it.
test('a payment by who has several objects is his on any of them, and nobody else’s', () => {
  const {db, deps, object} = openBooks();
  const [hotel] = ['Гостиница', 'Кафе'].map(name => object(name, {customer_name: 'Волгин'}));
  const dacha = object('Дача', {customer_name: 'Сергеев'});
  const paid = [{words: 'Волгин дал двадцать', sum: 20_000_00}];
  const known = () =>
    toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: dacha}, {})[0]!.entered?.id;
  const payment = {kind: 'in', category: 'customer_payment', op_date: DAY} as const;
  createCashOp(db, {...payment, amount: 20_000_00, object_id: dacha}, deps);
  expect(known()).toBeUndefined();
  const his = createCashOp(db, {...payment, amount: 20_000_00, object_id: hotel}, deps);
  expect(known()).toBe(his);
});

// The first name in the words fits the customer of a finished object, while the object of the
// telling has none by that name. The payment on the latter has to be found; sending the search to
// the finished object would miss it.
test('a payment is known on the object of the telling, though a customer of years ago is called like its own', () => {
  const {db, deps, object} = openBooks();
  setObjectStatus(db, object('Баня', {customer_name: 'Ольга Сомова'}), 'done', deps);
  const home = object('Мира 5');
  const payment = {kind: 'in', category: 'customer_payment', op_date: DAY} as const;
  const id = createCashOp(db, {...payment, amount: 20_000_00, object_id: home}, deps);
  const paid = [{words: 'Ольга дала двадцать', sum: 20_000_00}];
  const [told] = toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: home}, {});
  expect(told!.entered?.id).toBe(id);
});

// Two customers have paid the same sum on the same day. A payer who is named leads to his own
// payment, though it stands on his other object.
test('another customer’s payment of that sum is none that he corrects', () => {
  const {db, deps, object} = openBooks();
  const [hers, his] = ['Катя', 'Саша'].map(customer_name => {
    const object_id = object(`Объект ${customer_name}`, {customer_name});
    const payment = {kind: 'in', category: 'customer_payment', object_id} as const;
    return createCashOp(db, {...payment, amount: 25_000_00, op_date: DAY}, deps);
  });
  const object_id = object('Дача', {customer_name: 'Саша'});
  const like = (told: Partial<ToldSum>) => {
    const paid = [{words: '', sum: 25_000_00, ...told}];
    return toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: object_id}, {})[0]!.like
      ?.id;
  };
  expect(like({words: 'Саша перевёл за дачу', payer: 'Саша', site: 'за дачу'})).toBe(his);
  // This rules out the first customer's payment and nothing more: with an unknown payer either the
  // other payment or none would pass.
  expect(like({words: 'перевёл не Саша, а Кирилл', payer: 'Кирилл'})).not.toBe(hers);
});

// The payment was entered in the morning and the telling came in the evening, so it may be about
// that money or about new money. Two at 400 make up the 800, which speaks for a new payment, while
// work for 500 doesn't. As `last` the old one is shown without settling the entry; one from a week
// before isn't shown.
test.each([
  ['for one more job', {is_further: true}, '2026-03-10', 'last'],
  ['for work at that price', {qty: 2, spoken_price: 400_00}, '2026-03-10', 'last'],
  ['beside other work', {qty: 1, spoken_price: 500_00}, '2026-03-10', 'entered'],
  ['as some days before', {qty: 1}, '2026-03-07', 'last'],
  ['as every week', {qty: 1}, '2026-03-03', undefined],
])('as much paid %s, told in the evening: %j, paid on %s, %s', (_, work, op_date, is) => {
  const {db, deps, object} = openBooks();
  const site = object();
  const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
  deps.at(`${DAY}T10:00:00.000Z`);
  createCashOp(db, {...payment, amount: 800_00, op_date}, deps);
  const line = {
    work_name: 'Полка',
    work_match: null,
    unit: 'шт',
    price: 0,
    amount: 0,
    confidence: 1,
  };
  const items = [{...line, qty: 1, ...work}];
  const told = answered({items, paid: [{words: 'заплатила', sum: 800_00}]});
  const at = {day: DAY, objectId: site, toldAt: `${DAY}T17:00:00.000Z`};
  const read = () => toldMoney(db, told, 'paid', at, {}) as [ToldEntry];
  const [{entered, like, last}] = read();
  expect([entered?.date, like, last?.date]).toEqual([
    is === 'entered' ? op_date : undefined,
    undefined,
    is === 'last' ? op_date : undefined,
  ]);
  deps.at(`${DAY}T18:00:00.000Z`);
  createCashOp(db, {...payment, amount: 800_00, op_date: DAY}, deps);
  // A payment that was entered after the telling settles it in every row, whatever the work beside
  // it suggested before.
  expect(read()[0].entered?.date).toBe(DAY);
});

// The payment is two days old and stands on the first customer's object. It is found where the
// words deny that she paid; a plain telling finds nothing. In the third row another one is denied
// and she is the payer, so her older payment of the same sum is left alone.
test.each([
  ['сорок это не Марина дала, а Тимур', 'Тимур', true],
  ['Тимур дал сорок', 'Тимур', false],
  // As much as he has paid before.
  ['сорок дал не Пётр, а Марина', 'Марина', false],
])('«%s», told days later, leads to the payment that is another’s: %s, %s', (words, payer, is) => {
  const {db, deps, object} = openBooks();
  const [hers] = ['Марина', 'Тимур', 'Пётр'].map(customer_name => object('', {customer_name}));
  const payment = {kind: 'in', category: 'customer_payment', object_id: hers!} as const;
  const id = createCashOp(db, {...payment, amount: 40_000_00, op_date: '2026-03-08'}, deps);
  const paid = [{words, payer, sum: 40_000_00}];
  const [told] = toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: hers!}, {});
  expect([told!.entered, told!.like?.id]).toEqual([undefined, is ? id : undefined]);
});

// The payment is four days old, and he named no day. What leads to it is «а не за», which denies
// the object where it stands. With «ещё» it is another payment, so nothing is offered.
test.each([
  ['Лена двадцать отдала за Лесную, а не за Садовую', true],
  ['Лена ещё двадцать отдала за Лесную', false],
])('«%s», told days later, leads to what stands on her other object: %s', (words, is) => {
  const {db, deps, object} = openBooks();
  const [wrong, right] = ['Садовая 5', 'Лесная 3'].map(name =>
    object(name, {customer_name: 'Лена'}),
  );
  const payment = {kind: 'in', category: 'customer_payment', object_id: wrong!} as const;
  const id = createCashOp(db, {...payment, amount: 20_000_00, op_date: '2026-03-06'}, deps);
  const paid = [{words, payer: 'Лена', site: 'за Лесную', sum: 20_000_00}];
  const [told] = toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: right!}, {});
  expect([told!.entered, told!.like?.id]).toEqual([undefined, is ? id : undefined]);
});

// The books get the corrected 7000 straight away and never have the 8000 of the first telling. The
// first must still count as entered, or the customer would seem to have paid twice.
test('a payment whose correction was entered first is entered', () => {
  const {db, deps, house, dictate} = openToldDays();
  const paid = (words: string, sum: number, was_sum: number | null) => ({
    paid: [{words, sum, was_sum, payer: 'Лена', day: DAY}],
  });
  const first = dictate(`${DAY}T17:00:00.000Z`, [], [], paid('Лена восемь дала', 8_000_00, null))();
  const words = 'Лена не восемь, а семь дала';
  dictate(`${dayFrom(DAY, 1)}T17:00:00.000Z`, [], [], paid(words, 7_000_00, 8_000_00))();
  const known = () =>
    toldMoney(db, first.result, 'paid', {day: DAY, objectId: house}, {})[0]!.entered?.id;
  // Both tellings are known by now, but neither is in the books. A later correction alone doesn't
  // settle the first telling.
  expect(known()).toBeUndefined();
  const payment = {kind: 'in', category: 'customer_payment', object_id: house} as const;
  const id = createCashOp(db, {...payment, amount: 7_000_00, op_date: DAY, note: words}, deps);
  expect(known()).toBe(id);
});

// The sum is the same in both tellings, and just the payer changes. The first one is settled
// through the second if that denies the first payer; a plain telling about the other customer is a
// payment of its own.
test.each([
  ['вчера двадцать пять дал не Сергей, а Ольга', true],
  ['Ольга двадцать пять дала', false],
])('a payment is entered where «%s» was told later and entered first: %s', (words, is) => {
  const {db, deps, object, dictate} = openToldDays();
  const [his, hers] = ['Сергей', 'Ольга'].map(customer_name => object('', {customer_name}));
  const sum = 25_000_00;
  const paid = (words: string, payer: string) => ({paid: [{words, sum, payer, day: DAY}]});
  const told = paid('Сергей двадцать пять дал', 'Сергей');
  const first = dictate(`${DAY}T14:00:00.000Z`, [], [], told, his)();
  dictate(`${dayFrom(DAY, 1)}T09:30:00.000Z`, [], [], paid(words, 'Ольга'), hers)();
  const payment = {kind: 'in', category: 'customer_payment', object_id: hers!} as const;
  const id = createCashOp(db, {...payment, amount: sum, op_date: DAY, note: words}, deps);
  const [known] = toldMoney(db, first.result, 'paid', {day: DAY, objectId: his!}, {});
  expect(known!.entered?.id).toBe(is ? id : undefined);
});

// The name may be denied in its short or its full form, and both must lead to the same customer.
// The test goes both ways: the later telling finds the wrong payment, and the first one finds the
// right payment after that.
test.each(['Оля', 'Ольга'])('«не %s дала, а Игорь» is about what Ольга has paid', name => {
  const {db, deps, object, dictate} = openToldDays();
  const [hers, his] = ['Ольга', 'Игорь'].map(customer_name => object('', {customer_name}));
  const sum = 7_000_00;
  const tell = (at: string, words: string, payer: string, site = his) =>
    dictate(at, [], [], {paid: [{words, sum, payer, day: DAY}]}, site)().result;
  const first = tell(`${DAY}T14:00:00.000Z`, 'Оля семь отдала', 'Оля (Ольга)', hers);
  const words = `Вчера семь не ${name} дала, а Игорь`;
  const second = tell(`${dayFrom(DAY, 1)}T09:30:00.000Z`, words, 'Игорь');
  const payment = {kind: 'in', category: 'customer_payment', amount: sum, op_date: DAY} as const;
  const known = (told: typeof first, objectId: string) =>
    toldMoney(db, told, 'paid', {day: DAY, objectId}, {})[0]!;
  const wrong = createCashOp(db, {...payment, object_id: hers!, note: 'Оля семь отдала'}, deps);
  const {like, isMisplaced} = known(second, his!);
  // Being alike isn't enough here. `isMisplaced` says that the record is this very money on the
  // wrong object, so it is to be moved and not entered anew.
  expect([like?.id, isMisplaced]).toEqual([wrong, true]);
  deleteCashOp(db, wrong, deps);
  const right = createCashOp(db, {...payment, object_id: his!, note: words}, deps);
  // The wrong record is gone and the money stands on the other customer's object. The first
  // telling is settled by it, because the second one has replaced it.
  expect(known(first, hers!).entered?.id).toBe(right);
});

// With a single payment of that sum the short name is enough. With two it finds none, while a name
// that is just as it stands in the books does pick its payment. A denied bank says nothing about
// who paid.
test.each<[string, string[], boolean]>([
  ['Три тысячи это не Света дала, а Игорь', ['Светлана Юрьевна'], true],
  ['Три тысячи дал Игорь, а не тётя Света', ['Светлана Юрьевна'], true],
  ['Три тысячи это не Света дала, а Игорь', ['Светлана Юрьевна', 'Пётр'], false],
  ['Три тысячи это не Пётр дал, а Игорь', ['Светлана Юрьевна', 'Пётр'], true],
  ['Игорь три тысячи не на Сбер перевёл, а на Тинькофф', ['Светлана Юрьевна'], false],
  ['Игорь три тысячи дал', ['Светлана Юрьевна'], false],
])('«%s» may be about the same sum of %j: %s', (words, payers, is) => {
  const {db, deps, object} = openBooks();
  const his = object('Гагарина 7', {customer_name: 'Игорь'});
  const payment = {kind: 'in', category: 'customer_payment', amount: 3000_00} as const;
  const ids = payers.map(customer_name => {
    const object_id = object(`У ${customer_name}`, {customer_name});
    return createCashOp(db, {...payment, object_id, op_date: '2026-03-09'}, deps);
  });
  const paid = [{words, payer: 'Игорь', sum: 3000_00}];
  const [told] = toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: his}, {});
  // Where one is expected, it is the payment that was entered last, of the last name in the list.
  // In the row with two names that finds a payment, this shows that the denied one was chosen, not
  // the first.
  expect([told!.like?.id, told!.isMisplaced]).toEqual([is ? ids.at(-1) : undefined, is]);
});

// In all rows the expense of that sum and day is shown as alike, as it stands on another object.
// It is misplaced just where the words deny that customer, by the full or the short name, or that
// object.
test.each([
  ['Восемьсот за мусор это не Светлане, а Игорю', 'у Игоря', true],
  ['Восемьсот за мусор это не Свете, а Игорю', 'у Игоря', true],
  ['Восемьсот за мусор это не на Садовую, а на Гагарина', 'на Гагарина', true],
  ['Восемьсот за мусор отдал', 'на Гагарина', false],
])('«%s» is what was spent for another: %s, %s', (words, site, is) => {
  const {db, deps, object} = openBooks();
  const [hers, his] = [
    object('Садовая 5', {customer_name: 'Светлана Юрьевна'}),
    object('Гагарина 7', {customer_name: 'Игорь'}),
  ];
  const spent = {kind: 'out', category: 'other', amount: 800_00, note: 'мусор'} as const;
  const id = createCashOp(db, {...spent, object_id: hers, op_date: DAY}, deps);
  const paid = [{words, sum: 800_00, is_expense: true}];
  const [told] = toldMoney(db, answered({paid, site}), 'paid', {day: DAY, objectId: his}, {});
  expect([told!.like?.id, told!.isMisplaced]).toEqual([id, is]);
});

// Both mistakes are put right in one sentence. The old sum finds the payment on the wrong object,
// so the entry corrects it and is marked as misplaced as well.
test('a payment is found where its sum and its object were wrong', () => {
  const {db, deps, object} = openBooks();
  const [wrong, right] = ['Садовая 5', 'Лесная 3'].map(name =>
    object(name, {customer_name: 'Лена'}),
  );
  const payment = {kind: 'in', category: 'customer_payment', object_id: wrong!} as const;
  const id = createCashOp(db, {...payment, amount: 20_000_00, op_date: DAY}, deps);
  const words = 'Лена не двадцать, а двадцать пять дала, и за Лесную, а не за Садовую';
  const told = {words, payer: 'Лена', site: 'за Лесную', sum: 25_000_00, was_sum: 20_000_00};
  const [found] = toldMoney(db, answered({paid: [told]}), 'paid', {day: DAY, objectId: right!}, {});
  expect([found!.corrects?.id, found!.isMisplaced]).toEqual([id, true]);
});

// All three are told from the object of the customer who hasn't paid. A new payer makes the
// payment misplaced, with or without a new sum; a new sum alone leaves it where it is, although
// the object of the telling is another.
test.each([
  ['вчера десятку дал не Виктор, а Ольга, и не десять, а двенадцать', 'Ольга', 12_000_00, true],
  ['вчера десятку дал не Виктор, а Ольга', 'Ольга', 10_000_00, true],
  ['вчера Виктор дал не десять, а двенадцать', 'Виктор', 12_000_00, false],
])('«%s» is moved from Виктор, where it stands, to %s, %i: %s', (words, payer, sum, is) => {
  const {db, deps, object} = openBooks();
  const [his, hers] = ['Виктор', 'Ольга'].map(customer_name => object('', {customer_name}));
  const day = '2026-03-09';
  const payment = {kind: 'in', category: 'customer_payment', object_id: his!} as const;
  const id = createCashOp(db, {...payment, amount: 10_000_00, op_date: day}, deps);
  // Where the sum stays 10 000 there is no old one. The payment is then found as alike and not as
  // corrected, so the check below takes either.
  const was_sum = sum === 10_000_00 ? null : 10_000_00;
  const paid = [{words, payer, sum, was_sum, day}];
  const [told] = toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: hers!}, {});
  expect((told!.corrects ?? told!.like)?.id).toBe(id);
  expect(told!.isMisplaced).toBe(is);
});

// The payer and the sum are the same, so just the site tells the halves apart. One is entered; the
// other must not be offered that record as its own in the wrong place.
test('two halves for two objects are no correction of each other', () => {
  const {db, deps, object} = openBooks();
  const [one, other] = ['Садовая 5', 'Лесная 3'].map(name => object(name, {customer_name: 'Лена'}));
  const half = {payer: 'Лена', sum: 20_000_00};
  const paid = [
    {...half, words: 'двадцать за Садовую', site: 'за Садовую'},
    {...half, words: 'двадцать за Лесную', site: 'за Лесную'},
  ];
  const payment = {kind: 'in', category: 'customer_payment', op_date: DAY} as const;
  const entered = {...payment, amount: half.sum, object_id: one!, note: paid[0]!.words};
  const id = createCashOp(db, entered, deps);
  const told = toldMoney(db, answered({paid}), 'paid', {day: DAY, objectId: other!}, {});
  expect(told.map(({entered, like}) => [entered?.id, like])).toEqual([
    [id, undefined],
    [undefined, undefined],
  ]);
});

// The receipt has 10 × 500 = 5000 for glue and 3 × 300 = 900 for silicone, 5900 together. Without
// a sum all the named goods must be on it. With one, the goods and the sum must agree: «белый
// клей» for 900 has the sum of the silicone and so isn't known.
test.each<[string, number | null, boolean]>([
  ['купила клей и силикон', null, true],
  ['взяла мешок клея', null, true],
  ['докупила в Водолее сифон и гибкую подводку', null, false],
  ['купила клей и сифон', null, false],
  ['докупила плитку', null, false],
  ['в Водолее, клей и силикон', 5900_00, true],
  ['белый герметик', 5900_00, false],
  ['силикон девятьсот рублей', 900_00, true],
  ['купила сифон девятьсот рублей', 900_00, false],
  ['белый клей девятьсот рублей', 900_00, false],
])('«%s» is a purchase of glue and silicone: %s kopecks, %s', (words, sum, isKnown) => {
  const {db, deps, material} = openBooks();
  const items = [
    {material_id: material({name: 'Клей плиточный белый'}), qty: 10, price: 500_00},
    {material_id: material({name: 'Силикон'}), qty: 3, price: 300_00},
  ];
  createManualPurchase(db, {doc_date: DAY, items}, deps);
  const bought = [{words, sum}];
  const [{entered, like}] = toldMoney(db, answered({bought}), 'bought', ON_SITE, {}) as [ToldEntry];
  // With a sum that fits but goods that don't, the purchase is still offered as alike. Without a
  // sum there is nothing to be alike in, so both are false.
  expect([Boolean(entered), Boolean(like)]).toEqual([isKnown, sum !== null && !isKnown]);
});

// He calls the plaster by a name that none of the cards has, so the words alone couldn't find it.
// The matched cards do, and all of them must be on the receipt: the bucket isn't. The sum, where
// told, is 2 × 5 × 310 = 3100.
test.each([
  ['пять мешков ротбанда и плёнку', null, true],
  ['пять мешков ротбанда и плёнку', 3100_00, true],
  ['пять мешков ротбанда и ведро', null, false],
])(
  '«%s», told with its cards and the sum %s, is what was bought at noon: %s',
  (words, sum, isKnown) => {
    const {db, deps, material} = openBooks();
    const cards = ['Штукатурка гипсовая', 'Плёнка укрывная', 'Ведро'].map(name => material({name}));
    const bought = cards.slice(0, 2).map(material_id => ({material_id, qty: 5, price: 310_00}));
    createManualPurchase(db, {doc_date: DAY, items: bought}, deps);
    const second = cards[words.endsWith('ведро') ? 2 : 1];
    const items = [cards[0], second].map(material_match => ({name: 'как сказано', material_match}));
    const told = answered({bought: [{words, sum, items}]});
    expect(Boolean(toldMoney(db, told, 'bought', ON_SITE, {})[0]!.entered)).toBe(isKnown);
  },
);

// Both cards are pipes, so the common word must not be enough once he has named the kind. The same
// rule is tried in two states: while the receipt waits as a job, and after it is booked.
test.each([
  ['Труба канализационная 50 мм', false],
  ['Труба ППР 20 мм', true],
])('a told pipe without a price is what the receipt of «%s» has: %s', (name, isIt) => {
  const {db, deps, material, buy} = openBooks();
  const pipes = ['Труба канализационная 50 мм', 'Труба ППР 20 мм'].map(name => material({name}));
  const words = 'трубы полипропиленовой взял десять метров';
  const items = [{name: 'Труба ППР 20 мм', material_match: pipes[1]}];
  const known = () => {
    const told = answered({bought: [{words, items}]});
    const [{entered, waiting}] = toldMoney(db, told, 'bought', ON_SITE, {}) as [ToldEntry];
    return [Boolean(waiting), Boolean(entered)];
  };
  deps.at(`${DAY}T12:00:00.000Z`);
  const id = enqueueJob(db, {payload_uri: 'a.jpg', context: RECEIPT_JOB}, deps);
  takeJob(db, id, 0);
  // `isIt` serves as the index: false takes the first card, the sewer pipe, and true the second,
  // which is the one he told of.
  const material_match = pipes[Number(isIt)]!;
  const line = {...receiptItem({name, qty: 4, price: 150_00}), material_match};
  settleJob(db, id, {status: 'done', result_json: JSON.stringify({...RECEIPT, items: [line]})});
  expect(known()).toEqual([isIt, false]);
  // The job has to go before the purchase is booked, or it would still wait and the entry would
  // have both.
  discardJob(db, id, deps);
  buy(material_match, 4, 150_00, null, {doc_date: DAY});
  expect(known()).toEqual([false, isIt]);
});

// The card in the books differs from the one in the answer. The purchase keeps the text that it
// was read from, and since that equals his words, it is known in spite of the card.
test('a purchase that was read from his words is known though he chose another card', () => {
  const {db, material, buy} = openBooks();
  const [meant, chosen] = ['Труба ППР 20 мм', 'Труба PEX 16'].map(name => material({name}));
  const words = 'трубы взял десять метров';
  const llm_raw = JSON.stringify({...RECEIPT, transcript: words});
  const id = buy(chosen!, 10, 110_00, null, {doc_date: DAY, llm_raw});
  const bought = [{words, items: [{name: 'Труба ППР 20 мм', material_match: meant}]}];
  expect(toldMoney(db, answered({bought}), 'bought', ON_SITE, {})).toMatchObject([{entered: {id}}]);
});

// A receipt that was read but not booked is matched by its sum or by its goods. A told sum that
// differs rules it out even where the goods fit, and so does a day that lies a week back.
test.each<[string, ToldSum, boolean]>([
  ['by its sum', {words: 'взял в Петровиче на две триста', sum: 2300_00}, true],
  ['by its goods', {words: 'взял диф'}, true],
  ['not by another sum', {words: 'взял диф', sum: 900_00}, false],
  ['not a week later', {words: 'взял диф', sum: 2300_00, day: '2026-03-02'}, false],
])('a receipt that waits to be checked is known %s', (_, told, isKnown) => {
  const {db, deps} = openBooks();
  deps.at(`${DAY}T12:00:00.000Z`);
  const id = enqueueJob(db, {payload_uri: 'a.jpg', context: RECEIPT_JOB}, deps);
  takeJob(db, id, 0);
  const items = [receiptItem({name: 'Диф.автомат', qty: 1, price: 2300_00})];
  settleJob(db, id, {status: 'done', result_json: JSON.stringify({...RECEIPT, items})});
  const [entry] = toldMoney(db, answered({bought: [told]}), 'bought', ON_SITE, {});
  expect(entry!.waiting?.id).toBe(isKnown ? id : undefined);
});

// Two lines have the same goods and sum and differ in their words alone, or in the site too.
// Whichever is read first, its job must belong to that line and leave the other open; `first` is
// the index of that line.
test.each([
  ['for two objects', ['на Пушкина', 'на Гоголя'], 1300_00, 0],
  ['for two objects, the second one first', ['на Пушкина', 'на Гоголя'], 1300_00, 1],
  ['for two objects without a sum', ['на Пушкина', 'на Гоголя'], null, 0],
  ['twice for one object', ['на Пушкина', 'на Пушкина'], 1300_00, 0],
  ['twice for one object, the second one first', ['на Пушкина', 'на Пушкина'], 1300_00, 1],
])('as much that was bought %s is two purchases', (_, sites, sum, first) => {
  const {db, deps, object, material} = openBooks();
  const [here, there] = ['Пушкина 22', 'Гоголя 5'].map(name => object(name));
  const pipe = {name: 'Гофра', material_match: material({name: 'Гофра'})};
  const items = [{...pipe, qty: 100, unit: 'м', amount: sum ?? 0}];
  const bought = sites.map((site, at) => ({words: `гофры бухту ${site}, ${at}`, sum, site, items}));
  const told = answered({bought});
  const left = (changed = {}) =>
    toldMoney(db, told, 'bought', {day: DAY, objectId: here!}, changed).map(
      ({words, entered, like, waiting}) => [words, (entered ?? like ?? waiting)?.id],
    );
  const [one, other] = [bought[first]!, bought[1 - first]!];
  const place = {object_id: one.site === sites[0] ? here! : there!, date: DAY};
  const read = boughtApart(db, {created_at: deps.now(), result_json: null}, one, place, deps);
  expect(left()).toContainEqual([one.words, read.id]);
  expect(left()).toContainEqual([other.words, undefined]);
  // The mark is set for the line that was read, by its place in the answer. The other one has none
  // and so has to stay in the list.
  const wentToEnter = {[`bought ${first}`]: deps.now()};
  deps.at('2026-03-10T20:00:00.000Z');
  const lines = [{material_id: pipe.material_match, qty: 100, price: 13_00}];
  const purchase = {doc_date: DAY, object_id: place.object_id, items: lines};
  // The purchase takes over what the job had read, his words included. These tie it to one of the
  // two lines, as 100 × 13 = 1300 fits both equally well.
  createManualPurchase(db, {...purchase, llm_raw: read.result_json}, deps);
  discardJob(db, read.id, deps);
  expect(left({wentToEnter})).toEqual([[other.words, undefined]]);
});

// The earlier telling waits for the first object. The new words for the same goods and sum are
// taken for it when told there, but told on the other object they are a purchase of their own.
test('as much that was told on two objects is two purchases, though the first one waits', () => {
  const {db, deps, object, material} = openBooks();
  const [here, there] = ['Пушкина 22', 'Гоголя 5'].map(name => object(name));
  const pipe = {name: 'Гофра', material_match: material({name: 'Гофра'})};
  const items = [{...pipe, qty: 100, unit: 'м', amount: 1300_00}];
  const first = {words: 'взял бухту гофры', sum: 1300_00, items};
  const telling = {created_at: `${DAY}T08:00:00.000Z`, result_json: null};
  const {id} = boughtApart(db, telling, first, {object_id: here!, date: DAY}, deps);
  const told = answered({bought: [{...first, words: 'ещё бухту гофры взял'}]});
  const waiting = (objectId: string) =>
    toldMoney(db, told, 'bought', {day: DAY, objectId}, {})[0]!.waiting?.id;
  expect([here!, there!].map(waiting)).toEqual([id, undefined]);
});

// He tells the total and not what was paid now, so the books are taken off: 107 000 less 67 000
// leaves 40 000. The entry goes once nothing is left, and it doesn't turn negative when the books
// have more.
test('of a total that a customer has paid only what came since is to be entered', () => {
  const {db, deps, object} = openBooks();
  const id = object();
  const pay = (amount: number, op_date = '2026-03-01') =>
    createCashOp(
      db,
      {kind: 'in', category: 'customer_payment', op_date, object_id: id, amount},
      deps,
    );
  const total = {words: 'всего уже сто семь отдала', sum: 107_000_00, is_total: true};
  const left = (more: Partial<ToldSum> = {}, went = {}) => {
    const told = answered({paid: [{...total, ...more}]});
    return toldMoney(db, told, 'paid', {day: DAY, objectId: id}, went).map(({sum}) => sum);
  };
  expect(left()).toEqual([107_000_00]);
  pay(67_000_00);
  // What she has given since wasn't among it.
  pay(25_000_00, '2026-03-12');
  // The 25 000 is dated two days after the telling and isn't taken off, or just 15 000 would be
  // left.
  expect(left()).toEqual([40_000_00]);
  // An expense is not reduced by what the customer has paid, so it keeps the sum as it was told.
  expect(left({is_expense: true})).toEqual([107_000_00]);
  // It was put off till then.
  expect(left({}, {paidLater: [total.words]})).toEqual([15_000_00]);
  pay(40_000_00);
  expect(left()).toEqual([]);
  // Below the books, nothing is.
  pay(456_00);
  expect(left()).toEqual([]);
});

// The waiting job has the same card, object and day as the purchase, which would be enough for a
// match. But it tells of a change or a return, and if it passed for the purchase, the glue itself
// would be left out.
test.each<[string, Partial<ToldSum>, {is_correction?: boolean; was_qty?: number}]>([
  ['a correction', {}, {is_correction: true, was_qty: 6}],
  ['a return', {is_return: true}, {}],
])("%s that waits isn't the purchase itself, which is told with it", (_, later, line) => {
  const {db, deps, object, material} = openBooks();
  const glue = {
    name: 'Клей',
    material_match: material({name: 'Клей'}),
    qty: 8,
    unit: 'шт',
    amount: 0,
  };
  const place = {object_id: object(), date: DAY};
  const change = {words: 'клея вчера не шесть, а восемь', ...later, items: [{...glue, ...line}]};
  boughtApart(db, {created_at: deps.now(), result_json: null}, change, place, deps);
  const told = answered({bought: [{words: 'клея взял шесть мешков', items: [glue]}]});
  const [bought] = toldMoney(db, told, 'bought', {day: DAY, objectId: place.object_id}, {});
  expect(bought!.waiting).toBeUndefined();
});

// The same goods for the same sum, told a day apart, are two purchases. The first is booked late,
// on the second day, but the words it was read from still tie it to the first telling.
test('as much that was told on the next day is bought again, whether the first waits or was booked late', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [house, glue] = [object(), material({name: 'Клей'})];
  const items = [{name: 'Клей', material_match: glue, qty: 1, unit: 'шт', amount: 500_00}];
  const first = {words: 'взял мешок клея', sum: 500_00, items};
  const telling = {created_at: '2026-03-09T18:00:00.000Z', result_json: null};
  const yesterday = {object_id: house, date: '2026-03-09'};
  const read = boughtApart(db, telling, first, yesterday, deps);
  const told = answered({bought: [{...first, words: 'мешок клея взял'}]});
  const known = (day: string) => {
    const [one] = toldMoney(db, told, 'bought', {day, objectId: house}, {});
    return (one!.waiting ?? one!.entered)?.id;
  };
  expect([yesterday.date, DAY].map(known)).toEqual([read.id, undefined]);
  deps.at(`${DAY}T18:00:00.000Z`);
  const id = buy(glue, 1, 500_00, house, {doc_date: yesterday.date, llm_raw: read.result_json});
  discardJob(db, read.id, deps);
  // Looked at from the day before, the booked purchase has replaced the job. From the next day it
  // stays unknown, although it was entered on that very day.
  expect([yesterday.date, DAY].map(known)).toEqual([id, undefined]);
});

// The purchase stands on another object than the telling, which could make it somebody else's. His
// words are kept with it, and they count for more than the place.
test('a purchase that was read from his words is known wherever it went', () => {
  const {db, object, material, buy} = openBooks();
  const [here, there] = ['Пушкина 22', 'Гоголя 5'].map(name => object(name));
  const words = 'взял бухту гофры';
  const llm_raw = JSON.stringify({...RECEIPT, transcript: words});
  const id = buy(material({name: 'Гофра'}), 100, 13_00, there, {doc_date: DAY, llm_raw});
  const told = answered({bought: [{words, sum: 1300_00}]});
  const at = {day: DAY, objectId: here!};
  expect(toldMoney(db, told, 'bought', at, {})).toMatchObject([{entered: {id}}]);
});

// The purchase stands on the first object. A site that he names for the goods counts for more than
// the object of the telling, in both directions; without one the object of the telling decides.
// Where the two places differ, the purchase is just alike.
test.each<[string | null, 'Пушкина 22' | 'Магазин', 'entered' | 'like']>([
  ['на Пушкина', 'Пушкина 22', 'entered'],
  ['Арсену', 'Пушкина 22', 'like'],
  [null, 'Пушкина 22', 'entered'],
  ['на Пушкина', 'Магазин', 'entered'],
  [null, 'Магазин', 'like'],
])('what stands on one object was told for %s, with the work of «%s»: %s', (site, told, is) => {
  const {db, object, material, buy} = openBooks();
  const here = object('Пушкина 22');
  const shop = object('Магазин', {customer_name: 'Арсен'});
  const id = buy(material({name: 'Гофра'}), 100, 13_00, here, {doc_date: DAY});
  const bought = [{words: 'гофры бухту взял', sum: 1300_00, site}];
  const at = {day: DAY, objectId: told === 'Магазин' ? shop : here};
  expect(toldMoney(db, answered({bought}), 'bought', at, {})).toMatchObject([{[is]: {id}}]);
});

// He tells of gloves as bought, but they end up as an expense and not among the materials. So an
// entry of that kind has to look among the cash operations as well.
test('gloves that were bought are known by the expense that their receipt has left', () => {
  const {db, deps} = openBooks();
  const told = (words: string, wentToEnter = {}) =>
    toldMoney(db, answered({bought: [{words, sum: 500_00}]}), 'bought', ON_SITE, {wentToEnter})[0];
  const since = {'bought 0': deps.now()};
  expect(told('валики и перчатки', since)?.entered).toBeUndefined();
  deps.at('2026-03-10T20:00:00.000Z');
  const spent = {kind: 'out', category: 'other', op_date: DAY, note: 'Перчатки'} as const;
  createCashOp(db, {...spent, category: 'fuel', amount: 3000_00}, deps);
  // The fuel was entered after he went there, but for another sum, so the entry for glue stays.
  expect(told('клей', since)).toBeDefined();
  const id = createCashOp(db, {...spent, amount: 500_00}, deps);
  expect([told('валики и перчатки')?.entered?.id, told('клей')?.like?.id]).toEqual([id, id]);
  // Before, the expense was just alike for the glue, as its note names gloves. Since he went to
  // enter the glue, an expense of the same sum that came after that closes it.
  expect(told('клей', since)).toBeUndefined();
});

// There is no sum to compare, so the kind of the expense decides: fuel that was entered since
// doesn't close the entry, one of the category 'other' does.
test('a purchase that was told without a sum is done once its receipt has left an expense', () => {
  const {db, deps} = openBooks();
  const told = answered({bought: [{words: 'взяла расходку'}]});
  const wentToEnter = {'bought 0': '2026-01-01T00:00:00.000Z'};
  const left = () => toldMoney(db, told, 'bought', ON_SITE, {wentToEnter}).length;
  const spent = {kind: 'out', op_date: DAY, amount: 640_00} as const;
  createCashOp(db, {...spent, category: 'fuel'}, deps);
  expect(left()).toBe(1);
  createCashOp(db, {...spent, category: 'other', note: 'Перчатки'}, deps);
  expect(left()).toBe(0);
});

// Five at 300 come to 1500, and a purchase may settle what was told as an expense. The sum alone
// would make petrol match it too, so the words have to fit the goods.
test('petrol is no silicone that was paid with the same sum', () => {
  const {db, material, buy} = openBooks();
  buy(material({name: 'Силикон'}), 5, 300_00, null, {doc_date: DAY});
  const known = (words: string) => {
    const paid = [{words, sum: 1500_00, is_expense: true}];
    return toldMoney(db, answered({paid}), 'paid', ON_SITE, {})[0]!.entered !== undefined;
  };
  expect(['бензин полторы тысячи', 'за силикон полторы'].map(known)).toEqual([false, true]);
});

// The purchase is from the day before he went there, so being in the books isn't enough. It has to
// be changed or deleted since: three instead of five at 100 make the 300 of the last row.
test.each<[string, ToldSum]>([
  ['a return', {words: 'вернул два мешка', is_return: true}],
  ['a return of all', {words: 'вернул все мешки', is_return: true}],
  ['another sum', {words: 'не 500, а 300', sum: 300_00, was_sum: 500_00}],
])('%s that was told of a purchase is done once that is corrected', (what, line) => {
  const {db, deps, material, buy} = openBooks();
  const [glue, wentToEnter] = [material(), {'bought 0': '2026-03-10T09:00:00.000Z'}];
  const told = answered({bought: [line]});
  const left = () => toldMoney(db, told, 'bought', ON_SITE, {wentToEnter}).length;
  deps.at('2026-03-09T09:00:00.000Z');
  const id = buy(glue, 5, 100_00);
  deps.at('2026-03-10T10:00:00.000Z');
  buy(material(), 1, 700_00);
  // Something else was bought after he went there. A new purchase is no change of the old one, so
  // the entry remains.
  expect(left()).toBe(1);
  const items = [{material_id: glue, qty: 3, price: 100_00}];
  if (what === 'a return of all') deletePurchase(db, id, deps);
  else updatePurchase(db, id, {doc_date: DAY, items}, deps);
  expect(left()).toBe(0);
});

// Reading a told purchase makes a job of its own. From then on the entry points to that job, so
// that it isn't read a second time, and the job keeps the day, the total and whether it was a
// return.
test.each<[string, Partial<ToldSum>, string?]>([
  ['with its sum', {words: 'хомутов сто штук за триста', sum: 300_00}],
  ['with its shop', {words: 'заехал в Водолей, взял хомуты'}],
  ['with the work of days ago', {words: 'взял хомуты', sum: 300_00}, '2026-03-07'],
  ['as one that went back', {words: 'вернул хомуты', sum: 300_00, is_return: true}],
])('a purchase that was told %s is read once', (_, said, work_date) => {
  const {db, deps, object} = openBooks();
  const items = [{name: 'Хомут', material_match: null, qty: 100, unit: 'шт', amount: 300_00}];
  const bought = [{...said, items}];
  const at = {day: DAY, objectId: object()};
  const left = (wentToEnter = {}) =>
    toldMoney(db, answered({bought, work_date}), 'bought', at, {wentToEnter});
  const told = () => left()[0]!;
  const date = work_date ?? DAY;
  const job = boughtApart(
    db,
    {created_at: deps.now(), result_json: null},
    told(),
    {object_id: at.objectId, date},
    deps,
  );
  // The job is found as one that waits and also as the one that was made from this very entry.
  expect(told()).toMatchObject({waiting: job, own: job});
  const total = said.sum ?? null;
  const isReturn = said.is_return ?? false;
  expect(openJobReceipt(job)).toMatchObject({day: date, isReturn, result: {total, items}});
  const since = {'bought 0': deps.now()};
  // He has gone there, but the job still waits, so the entry is kept.
  expect(left(since)).toHaveLength(1);
  deps.at('2026-03-10T20:00:00.000Z');
  // It was a repeat of what stands in the books.
  discardJob(db, job.id, deps);
  // No purchase was booked, yet the entry is done: he went there, and its job was discarded
  // afterwards.
  expect(left(since)).toEqual([]);
});

// The comments of both are just «доставка», as the sum is cut off. So a comment that equals the
// told one can't prove which of them was entered, and the sum has to fit as well.
test('of two deliveries each is told until just that is entered, whose comment says no sum', () => {
  const {db, deps} = openBooks();
  const paid = ['пятьсот', 'триста'].map((words, i) => {
    return {words: `доставка ${words}`, sum: [500_00, 300_00][i]!, is_expense: true};
  });
  const since = '2026-01-01T00:00:00.000Z';
  const wentToEnter = {'paid 0': since, 'paid 1': since};
  const left = (went = {}) =>
    toldMoney(db, answered({paid}), 'paid', ON_SITE, {wentToEnter: went}).flatMap(one =>
      one.entered ? [] : one.sum,
    );
  expect(paid.map(noteOf)).toEqual(['доставка', 'доставка']);
  const delivery = {kind: 'out', category: 'other', op_date: DAY, note: 'доставка'} as const;
  createCashOp(db, {...delivery, amount: 300_00}, deps);
  // The 300 is entered first, though it was told second. The 500 is left with or without the
  // marks, so the equal comment hasn't closed it.
  expect([left(), left(wentToEnter)]).toEqual([[500_00], [500_00]]);
  createCashOp(db, {...delivery, amount: 500_00}, deps);
  expect([left(), left(wentToEnter)]).toEqual([[], []]);
});

// An expense is called by its service, with a capital letter, whether or not the sum is corrected.
// Without a service the words remain: a sum at their end is cut off, one before the verb stays.
// Money that came in keeps its words even if a service was found.
test.each<[string, Partial<ToldSum>, string]>([
  ['контейнер две тысячи отдал', {service: 'контейнер'}, 'Контейнер'],
  ['контейнер был не полторы, а две', {service: 'контейнер', was_sum: 1500_00}, 'Контейнер'],
  ['Руслану за день две тысячи', {service: null}, 'Руслану за день'],
  ['за контейнер две тысячи отдал', {}, 'за контейнер две тысячи отдал'],
  ['Лена за контейнер две тысячи дала', {service: 'Контейнер', is_expense: false}, ''],
])('the comment of what was told as «%s», %o, is «%s»', (words, more, note) => {
  const {paid} = answered({paid: [{words, sum: 2000_00, is_expense: true, ...more}]});
  // An empty note in the table means that the comment is expected to equal the words themselves.
  expect(paid!.map(noteOf)).toEqual([note || words]);
});

// The comment in the books is the service and not his words, so neither telling can be found by
// its text. The corrected 2500 must still settle both: the second by its sum, the first through
// the correction that followed it.
test('an expense that is called by its service is entered where its correction was entered first', () => {
  const {db, deps, house, dictate} = openToldDays();
  const tell = (day: string, words: string, more: Partial<ToldSum>) => {
    const spent = {words, is_expense: true, service: 'Контейнер', day: DAY, ...more};
    return dictate(`${day}T17:00:00.000Z`, [], [], {paid: [spent]})().result;
  };
  const first = tell(DAY, 'за контейнер две тысячи отдал', {sum: 2000_00});
  const words = 'Контейнер вчера был не две, а две с половиной';
  const second = tell(dayFrom(DAY, 1), words, {sum: 2500_00, was_sum: 2000_00});
  const known = (told: typeof first) =>
    toldMoney(db, told, 'paid', {day: DAY, objectId: house}, {})[0]!.entered?.id;
  expect([first, second].map(known)).toEqual([undefined, undefined]);
  const spent = {kind: 'out', category: 'other', object_id: house, op_date: DAY} as const;
  const note = noteOf(second.paid![0]!);
  const id = createCashOp(db, {...spent, amount: 2500_00, note}, deps);
  expect([first, second].map(known)).toEqual([id, id]);
});
