/*
 * Opens work books with two objects and a customer payment that can be booked as it stands or with
 * parts replaced.
 */
import type {CashInput} from '#/ledger/money/cash';
import {createCashOp} from '#/ledger/money/cash';
import {openWorkBooks} from './work-books';

export const DAY = '2026-03-10';

/** Two objects, and what their customers have paid. */
export function openPaid() {
  const books = openWorkBooks();
  const {db, deps, object} = books;
  const [house, garage] = [object(), object()];
  const payment: CashInput = {
    ...{kind: 'in', category: 'customer_payment', amount: 497_500},
    ...{op_date: DAY, object_id: house},
  };
  // `other` wins over the defaults: `pay({object_id: garage})` books the same sum for the second
  // object.
  const pay = (other: Partial<CashInput> = {}) => createCashOp(db, {...payment, ...other}, deps);
  return {...books, house, garage, payment, pay};
}
