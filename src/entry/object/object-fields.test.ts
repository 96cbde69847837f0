/*
 * Checks when an edited card would pass one customer's payments on to another.
 */
import {expect, test} from 'vitest';
import {getObject} from '#/ledger/objects/objects';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {isForAnother} from './object-fields';

// Only the first row changes both the object's name and the customer beyond recognition; a similar
// customer, an unchanged name or an empty customer is no ground for it.
test.each([
  ['Лесная 10', 'Олег', true],
  // A misprint, and his wife, who pays now.
  ['Лесная 8, кв. 2', 'Ирина Павловна', false],
  ['Лесная 8', 'Олег', false],
  ['Лесная 10', '', false],
])('an object with payments that becomes «%s» of «%s» is another customer’s: %s', (...to) => {
  const [name, customer_name, expected] = to;
  const {db, object, payment} = openBilledBooks();
  const id = object('Лесная 8', {customer_name: 'Ирина'});
  const isAnother = () => isForAnother(db, getObject(db, id)!, {name, customer_name});
  expect(isAnother()).toBe(false);
  payment(id, 5_000_00);
  expect(isAnother()).toBe(expected);
});
