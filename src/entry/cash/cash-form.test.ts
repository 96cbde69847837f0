/*
 * Checks the cash form's data path without a screen. newCash or openCash builds the starting
 * entry, categoriesOf, categoryOn and turned answer changes to it, and readCash makes of it the
 * input that createCashOp or updateCashOp books. The cases that need a database open books of
 * their own, so nothing passes from one test to the next. What the form opened with is handed on
 * to the later steps too: turned restores its category, and readCash compares its place before it
 * keeps the bill.
 */
import {expect, it} from 'vitest';
import {reportPayments} from '#/ledger/bills/billing';
import {buildBrigadeMap, saveBrigadeMap} from '#/ledger/crews/brigade-map';
import {createCashOp, getCashOp, listCashOps, updateCashOp} from '#/ledger/money/cash';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {openBooks} from '../../../tests/books/books';
import type {CashEntry} from './cash-form';
import {categoriesOf, categoryOn, readCash, turned} from './cash-form';
import {billsToPay, newCash, openCash} from './open-cash';

const TODAY = '2026-03-10';

it('starts as a payment of the customer on an object, else as an expense', () => {
  const {db, object, crewObject} = openBooks();
  const [house, owners] = [object(), crewObject()];
  // No kind is passed, so the direction comes from the object: a known one means income, unless
  // isBrigadeObject finds it to be a crew's.
  const start = (objectId?: string) => newCash(db, {objectId}, TODAY).start;
  const expense = {kind: 'out', category: 'fuel', amount: '', place: null, note: '', report: null};
  expect(start()).toEqual(expense);
  // An id that isn't found ends like none at all, with place null, and so as an expense.
  expect(start('unknown')).toEqual(expense);
  expect(start(owners)).toEqual({...expense, place: owners});
  const payment = {...expense, kind: 'in', category: 'customer_payment'};
  expect(start(house)).toEqual({...payment, place: house});
  // Whose it was is still to be chosen.
  expect(newCash(db, {kind: 'in'}, TODAY).start).toEqual(payment);
});

it('leaves open what a told expense was for, where it may have gone to a crew', () => {
  const {db, deps} = openBooks();
  // With a note the category is what namedExpense finds in it; the 'fuel' that newCash starts from
  // otherwise is out of play.
  const start = (note: string) => newCash(db, {kind: 'out', amount: '5000', note}, TODAY);
  const category = (note: string) => start(note).start.category;
  expect([category('за мусор'), category('на бензин')]).toEqual(['other', 'fuel']);
  expect(category('перфоратор купил')).toBe('tools');
  // A saved map with a crew makes worksWithCrews true, so a note that names no expense now gives
  // null where it gave 'other' before.
  saveBrigadeMap(db, buildBrigadeMap([{id: 'crew', name: 'Ашот', objects: ['house']}]), deps);
  expect([category('рабочим аванс'), category('на бензин')]).toEqual([null, 'fuel']);
  const {start: entry} = start('рабочим аванс');
  // Amount and date are there; the null category alone keeps the entry from being saved.
  expect(readCash(entry, TODAY, entry)).toBeNull();
});

it('offers what fits the direction and the object', () => {
  // The order counts as well: categoriesOf filters MANUAL_CATEGORIES and keeps its sequence.
  expect(categoriesOf('in', false)).toEqual(['customer_payment', 'other']);
  expect(categoriesOf('in', true)).toEqual(['other']);
  expect(categoriesOf('out', false)).toEqual(['material', 'consumables', 'fuel', 'tools', 'other']);
  // The list for another owner's object has no 'customer_payment', so a category chosen earlier
  // has to give way to one that is offered there.
  expect(categoryOn('customer_payment', true)).toBe('other');
  expect(categoryOn('customer_payment', false)).toBe('customer_payment');
  expect(categoryOn('fuel', true)).toBe('fuel');
});

type Side = Pick<CashEntry, 'kind' | 'category'>;
const side = (kind: Side['kind'], category: Side['category']): Side => ({kind, category});
const [FUEL, PAYMENT] = [side('out', 'fuel'), side('in', 'customer_payment')];

// The last row shows why the opening category is needed: opened as an income of 'other', pressed
// to an expense and back, it must not end as 'customer_payment', the usual one for an income.
it.each<[opened: Side, chosen: Side, CashEntry['kind'], after: Side]>([
  [FUEL, FUEL, 'in', PAYMENT],
  [FUEL, side('out', 'other'), 'in', PAYMENT],
  [side('out', 'other'), side('out', 'other'), 'in', PAYMENT],
  [PAYMENT, side('in', 'other'), 'out', FUEL],
  [FUEL, side('in', 'other'), 'in', side('in', 'other')],
  // A press too many on a saved one leaves no other behind.
  [side('in', 'other'), FUEL, 'in', side('in', 'other')],
])('opened as %o and standing at %o, turns to "%s" as %o', (opened, chosen, kind, after) => {
  const entry = {...chosen, amount: '5', place: 'house', note: '', report: null};
  // Amount and place are compared too, so a turn may change nothing but direction and category.
  expect(turned(entry, kind, opened)).toEqual({...entry, ...after});
});

it('is ready with an amount above zero, a date, and the object of a payment', () => {
  const none = {place: null, note: '', report: null};
  const entry: CashEntry = {kind: 'out', category: 'fuel', amount: '10,5', ...none};
  expect(readCash(entry, TODAY, none)).toMatchObject({amount: 1050, object_id: null});
  // A typed sum is worked out first: 1000 + 500 ₽ is 150 000 kopecks.
  expect(readCash({...entry, amount: '1000+500'}, TODAY, none)?.amount).toBe(150_000);
  expect(readCash(entry, null, none)).toBeNull();
  // Text without a readable value counts as 0 in readCash, and is refused by the same test as zero
  // and negative sums.
  for (const amount of ['', '0', '-5', '10,555', '9'.repeat(20)]) {
    expect(readCash({...entry, amount}, TODAY, none)).toBeNull();
  }
  const payment = {...entry, kind: 'in', category: 'customer_payment'} as const;
  expect(readCash(payment, TODAY, none)).toBeNull();
  expect(readCash({...payment, place: 'house'}, TODAY, none)).not.toBeNull();
});

it('leaves the report of a payment that goes over to another object', () => {
  const {db, deps, object} = openBooks();
  const [house, garage] = [object('Дом'), object('Гараж')];
  // The books hold no bill called 'report', so unpaidOf gives null and the amount stays as passed.
  const fresh = newCash(db, {objectId: house, amount: '1500,5', reportId: 'report'}, TODAY);
  const id = createCashOp(db, readCash(fresh.start, TODAY, fresh.start)!, deps);
  expect(getCashOp(db, id)).toMatchObject({amount: 150_050, report_id: 'report'});

  const opened = openCash(db, id);
  if ('refusal' in opened) throw new Error(opened.refusal);
  // Only the place differs from the opened entry, so the report is kept or dropped by that
  // comparison alone.
  const saved = (place: string) => readCash({...opened.start, place}, opened.date, opened.start)!;
  expect(saved(house)).toMatchObject({amount: 150_050, report_id: 'report', op_date: TODAY});
  expect(saved(garage).report_id).toBeNull();

  updateCashOp(db, id, saved(garage), deps);
  // After the update the old id opens nothing. The message of the DomainError becomes the refusal;
  // another kind of error would give «Операция недоступна».
  expect(openCash(db, id)).toEqual({refusal: 'Операция уже удалена'});
});

it('tells a payment that was put right aloud as it is now', () => {
  const {db, deps, object} = openBooks();
  const opened = (note: string | null) => {
    const op = {kind: 'in', category: 'customer_payment', amount: 20_000_00, note} as const;
    const id = createCashOp(db, {...op, object_id: object(), op_date: TODAY}, deps);
    // The corrected amount replaces the saved one, while the corrected note is joined to it. A
    // null note is filtered out first, so no separator is left in front.
    const form = openCash(db, id, {amount: '22000', note: 'не двадцать, а двадцать две'});
    return 'start' in form ? [form.start.amount, form.start.note] : [];
  };
  expect(opened('дала двадцать')).toEqual([
    '22000',
    'дала двадцать, потом: не двадцать, а двадцать две',
  ]);
  expect(opened(null)).toEqual(['22000', 'не двадцать, а двадцать две']);

  const [his, hers] = [object(), object()];
  const paid = {kind: 'in', category: 'customer_payment', amount: 5000_00, op_date: TODAY} as const;
  const id = createCashOp(db, {...paid, object_id: his}, deps);
  // An empty objectId, as below, differs from a missing one: a destructuring default stands in
  // only for undefined, so '' gets through and ends as a null place.
  expect(openCash(db, id, {objectId: hers, note: 'не он, а она'})).toMatchObject({
    start: {place: hers, report: null},
  });
  // She has two.
  expect(openCash(db, id, {objectId: ''})).toMatchObject({start: {place: null}});
});

it('moves a payment to another bill of its object', () => {
  const {db, deps, object, report, payment} = openBilledBooks('2026-05-05T09:00:00.000Z');
  const house = object();
  const bill = (month: string) =>
    report(house, [`2026-${month}-01`, `2026-${month}-28`], {
      sent_at: `2026-${month}-28T09:00:00.000Z`,
      total_billed: 500_000,
    });
  const paidOf = (id: string) => reportPayments(db, house).get(id)!.paid;
  const february = bill('02');
  payment(house, 500_000, february);
  // Opens the payment anew at each call, since the bills on offer change with the books.
  const open = () => {
    const opened = openCash(db, listCashOps(db)[0]!.id);
    if ('refusal' in opened) throw new Error(opened.refusal);
    return {...opened, bills: billsToPay(db, opened.edited!).map(({id}) => id)};
  };
  // There is no other that it may be for.
  expect(open().bills).toEqual([]);
  // Now there are two bills and so a choice: March is unpaid, and February, though paid in full,
  // stays as the payment's own.
  const march = bill('03');
  const {edited, start, bills} = open();
  expect(bills).toEqual([march, february]);
  // The place is unchanged, so readCash lets the new report through.
  updateCashOp(db, edited!.id, readCash({...start, report: march}, TODAY, start)!, deps);
  expect([february, march].map(paidOf)).toEqual([0, 500_000]);
});

it('asks for what its report still waits for, whatever it did when the form was opened', () => {
  const {db, object, report, payment} = openBilledBooks();
  const house = object();
  const sent = {sent_at: '2026-03-05T09:00:00.000Z', total_billed: 500_000};
  const reportId = report(house, ['2026-03-01', '2026-03-05'], sent);
  // The passed 5000 is only a fallback: the bill of 5000 ₽ less 1500 gives 3500, and less another
  // 3500 gives an empty field.
  const asked = () => newCash(db, {objectId: house, amount: '5000', reportId}, TODAY).start.amount;
  expect(asked()).toBe('5000');
  payment(house, 150_000, reportId);
  expect(asked()).toBe('3500');
  payment(house, 350_000, reportId);
  expect(asked()).toBe('');
});
