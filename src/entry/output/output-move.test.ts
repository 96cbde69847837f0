/*
 * Runs the warning about a customer's material against books with one purchase and one work that
 * uses it up in part.
 */
import {expect, test} from 'vitest';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {openReportBooks} from '../../../tests/books/report-books';
import {customersStay} from './output-move';

test.each([
  ['the user’s own goes along without a word', true],
  ['the customer’s stays, which is said', false],
])('of the cable that moved work has used, %s', (_, isOwn) => {
  const {db, site, priced, work, material, buy} = openReportBooks();
  const cable = material({name: 'Кабель'});
  // The 150 bought cover the 105 written off in both cases, so the supplier, and the price with
  // it, makes the difference.
  buy(cable, 150, isOwn ? 95_00 : 0, site, {is_customer_supplied: !isOwn});
  const laid = work(priced('Прокладка кабеля', 110_00, 'м'), 100, '2026-03-10', {
    writeoffs: [{material_id: cable, qty: 105}],
  });
  const text = customersStay(db, getOutputForEdit(db, laid)!);
  if (isOwn) expect(text).toBeNull();
  else expect(text).toMatch(/^Материал заказчика останется на «Дом»/);
});
