import {expect, test} from 'vitest';
import {createCashOp} from '#/ledger/money/cash';
import {openBooks} from '../../../tests/books/books';
import {toEnter} from './told-money';

const DAY = '2026-03-10';
const SAID = ['Ольга дала 20 тысяч'];

test.each([
  ['was told with work', {items: 1, paid: SAID}, SAID],
  ['was not told', {items: 0, paid: []}, null],
  ['may have been told alone', {items: 0}, []],
  ['is unlikely beside work', {items: 1}, null],
])('a payment that %s', (_, {items, ...told}, left) => {
  const {db} = openBooks();
  const result = {items: Array<never>(items), ...told};
  expect(toEnter(db, result, 'paid', DAY, {})).toEqual(left);
});

test('a payment is to be entered until one is, after the user went to do so', () => {
  const {db, deps} = openBooks('2026-03-10T08:00:00.000Z');
  const pay = () =>
    createCashOp(db, {kind: 'out', category: 'fuel', amount: 1, op_date: DAY}, deps);
  const left = (paid?: string) =>
    toEnter(db, {items: [], paid: SAID, bought: SAID}, 'paid', DAY, {wentToEnter: {paid}});
  pay();
  const went = '2026-03-10T09:00:00.000Z';
  expect([left(), left(went)]).toEqual([SAID, SAID]);
  deps.at('2026-03-10T09:01:00.000Z');
  pay();
  expect([left(), left(went)]).toEqual([SAID, null]);
});

test('what was bought is to be entered where the day has no purchase', () => {
  const {db, material, buy} = openBooks();
  const left = () => toEnter(db, {items: [], bought: SAID}, 'bought', DAY, {});
  buy(material(), 1, 1, null, {doc_date: '2026-03-09'});
  expect(left()).toEqual(SAID);
  buy(material(), 1, 1, null, {doc_date: DAY});
  expect(left()).toBeNull();
});
