/*
 * Checks how a lowered purchase, an income and a correction of the warehouse find one another, so
 * that goods returned to a shop don't count twice. The first two tables change the purchase from
 * `bought` and then ask `loweredBy` or `perhapsReturned`. The third goes the opposite way: the
 * income is booked first, and `incomeFor` gets the new total of a purchase that stays as it was.
 */
import {expect, test} from 'vitest';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {openBooks} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';
import type {CashInput} from './cash';
import {createCashOp} from './cash';
import {incomeFor, isPerhapsOfShop, loweredBy, perhapsReturned} from './returned-goods';

/**
 * Five sockets at 420 ₽ make 2 100 ₽, just what an edit from 30 down to 25 takes off the purchase.
 */
const INCOME: CashInput = {kind: 'in', category: 'other', amount: 2100_00, op_date: '2026-03-14'};

type Books = ReturnType<typeof editBooks> & {id: string};

/** 30 sockets at 420 ₽. */
const bought = (): Books => {
  const books = editBooks();
  return {...books, id: books.buy(30, 420_00)};
};

// Edits nest because each returns the id that the next one takes. After the second edit the first
// version still differs from what stands by 2 100 ₽, while ten sockets returned make 4 200 ₽ and
// don't match.
test.each<[string, boolean, (books: Books) => void, Partial<CashInput>?]>([
  ['five of them went back', true, ({edit, id}) => edit(id, {}, {qty: 25})],
  [
    'the purchase was corrected once more since',
    true,
    ({edit, id}) => edit(edit(id, {}, {qty: 25}), {supplier: 'ЭТМ'}),
  ],
  ['the shop gave a rouble less', true, ({edit, id}) => edit(id, {}, {qty: 25}), {amount: 2099_00}],
  ['all went back', true, ({db, deps, id}) => deletePurchase(db, id, deps), {amount: 30 * 420_00}],
  ['nothing went back', false, ({edit, id}) => edit(id, {supplier: 'ЭТМ'})],
  ['others went back', false, ({edit, id}) => edit(id, {}, {qty: 20})],
  [
    'they went back long before',
    false,
    ({edit, id}) => edit(id, {}, {qty: 25}),
    {op_date: '2026-07-01'},
  ],
  [
    'a customer has paid as much',
    false,
    ({edit, id}) => edit(id, {}, {qty: 25}),
    {category: 'customer_payment'},
  ],
])('an income is in the books already where %s: %s', (_, isThere, act, input) => {
  const books = bought();
  act(books);
  expect(Boolean(loweredBy(books.db, {...INCOME, ...input}))).toBe(isThere);
});

test.each<[string, number, (books: Books) => void, string?]>([
  ['as much went back', 1, ({edit, id}) => edit(edit(id, {}, {qty: 25}), {supplier: 'ЭТМ'})],
  ['more went back', 0, ({edit, id}) => edit(id, {}, {qty: 20})],
  ['nothing went back', 0, ({edit, id}) => edit(id, {supplier: 'ЭТМ'})],
  ['it went back long before', 0, ({edit, id}) => edit(id, {}, {qty: 25}), '2026-07-01'],
])('the warehouse is to lose five where %s', (_, doubts, act, day = '2026-03-14') => {
  const books = bought();
  act(books);
  const lines = [{material_id: books.cable, qty: 5}];
  // Quantities must be equal here: 30 less the 25 that stand gives five, and ten returned don't
  // pass for five.
  expect(perhapsReturned(books.db, day, lines)).toHaveLength(doubts);
});

test.each<[string, boolean, Partial<CashInput>]>([
  ['of that sum', true, {}],
  ['of another sum', false, {amount: 2500_00}],
  ['from before the purchase', false, {op_date: '2026-03-01'}],
  ['that was an expense', false, {kind: 'out'}],
])('a purchase that is lowered finds the money %s: %s', (_, isFound, input) => {
  const {db, deps} = bought();
  const income = createCashOp(db, {...INCOME, ...input}, deps);
  const purchase = {total: 30 * 420_00, doc_date: '2026-03-10'};
  expect(incomeFor(db, purchase, 25 * 420_00)?.id).toBe(isFound ? income : undefined);
  // A total that grows by 420 ₽ gives nothing back, so this holds whatever income was booked.
  expect(incomeFor(db, purchase, 31 * 420_00)).toBeUndefined();
});

// A word of returning or of the shop is needed, and a debt or the customer's own name in the note
// outweighs it.
test.each([
  ['Возврат розеток в магазин', true],
  ['Вернул в ЭТМ 2 розетки', true],
  ['сдал рулон обоев в магазин', true],
  ['вернул долг', false],
  ['Павел вернул', false],
  ['за магазин', false],
  [null, false],
])('a payment may be a shop’s money: «%s»', (note, isOfShop) => {
  const {db, object} = openBooks();
  const object_id = object('Магазин', {customer_name: 'Павел'});
  const payment = {kind: 'in', category: 'customer_payment', amount: 500_00} as const;
  const op = {...payment, op_date: '2026-03-10', object_id, note};
  expect(isPerhapsOfShop(db, op)).toBe(isOfShop);
  expect(isPerhapsOfShop(db, {...op, category: 'other'})).toBe(false);
});
