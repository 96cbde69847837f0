import {expect, test} from 'vitest';
import type {EditBooks} from '../../../tests/books/edited-books';
import {editBooks} from '../../../tests/books/edited-books';
import {getPurchaseForEdit, updatePurchase} from './purchase-edits';
import {takeAlong, writeoffsAlong} from './writeoffs-along';

type Happens = (books: EditBooks, wrong: string, right: string) => string;

/** The purchase of 50 m was for another object; how much of it was written off goes along. */
test.each<[string, Happens, number[]]>([
  [
    'all of it',
    ({buy, writeOff}, wrong) => {
      const purchase = buy(50, 900, wrong);
      writeOff(50, wrong);
      return purchase;
    },
    [50],
  ],
  [
    'in two parts',
    ({buy, writeOff}, wrong) => {
      const purchase = buy(50, 900, wrong);
      writeOff(20, wrong);
      writeOff(10, wrong);
      return purchase;
    },
    [10, 20],
  ],
  [
    'none, while another purchase covers it',
    ({buy, writeOff}, wrong) => {
      const purchase = buy(50, 900, wrong);
      buy(30, 900, wrong);
      writeOff(30, wrong);
      return purchase;
    },
    [],
  ],
  [
    'none of what was used before it',
    ({buy, writeOff}, wrong) => {
      buy(30, 900, wrong);
      writeOff(30, wrong);
      return buy(50, 900, wrong);
    },
    [],
  ],
  [
    'none that was used where it belongs',
    ({buy, writeOff}, wrong, right) => {
      const purchase = buy(50, 900, wrong);
      writeOff(10, right);
      return purchase;
    },
    [],
  ],
])('a purchase takes what was written off of it to its right object: %s', (_, happens, along) => {
  const books = editBooks();
  const {db, deps, cable, object, later, at, booked} = books;
  const [wrong, right] = [object('Дом Репино'), object('Квартира Морская')];
  const purchase = happens(books, wrong, right);
  const saved = getPurchaseForEdit(db, purchase)!;
  const input = {...saved.purchase, items: saved.items, object_id: right};
  const found = writeoffsAlong(db, saved, input);
  expect(found.map(({qty}) => qty)).toEqual(along);
  expect(writeoffsAlong(db, saved, {...input, object_id: null})).toEqual([]);

  later();
  const [lay, cost] = [at(cable, wrong)[0], booked().reduce((sum, use) => sum + use.cost, 0)];
  updatePurchase(db, purchase, input, deps);
  takeAlong(db, found, right, deps);
  const used = along.reduce((sum, qty) => sum + qty, 0);
  expect(at(cable, wrong)[0]).toBe(lay + used - 50);
  expect(at(cable, null)[0]).toBe(0);
  expect(booked().reduce((sum, use) => sum + use.cost, 0)).toBe(cost);
});
