import {expect, test} from 'vitest';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {openBooks} from '../../tests/books/books';
import {receiptItem, RECEIPT} from '../../tests/server/receipts';
import {boughtPack} from './bought-pack';

test('a sack holds what was counted for it at the latest receipt', () => {
  const {db, deps, material} = openBooks();
  const [glue, paint] = [material(), material()];
  expect(boughtPack(db, glue)).toBeNull();
  const items = [receiptItem({qty: 3, price: 500_00, amount: 1500_00})];
  const answer = {llm_raw: JSON.stringify({...RECEIPT, items}), source: 'receipt_llm'} as const;
  // 75 кг of it make 1 500 ₽.
  const lines = [
    {material_id: glue, qty: 75, price: 20_00},
    {material_id: paint, qty: 3, price: 10_00},
  ];
  createManualPurchase(db, {doc_date: '2026-03-10', items: lines, ...answer}, deps);
  expect([glue, paint].map(id => boughtPack(db, id))).toEqual([25, null]);
  // One of 5 кг besides is no sack.
  const small = receiptItem({qty: 1, price: 150_00, amount: 150_00});
  const llm_raw = JSON.stringify({...RECEIPT, items: [small]});
  const besides = [{material_id: glue, qty: 5, price: 30_00}];
  createManualPurchase(db, {doc_date: '2026-03-11', items: besides, ...answer, llm_raw}, deps);
  expect(boughtPack(db, glue)).toBe(25);
});
