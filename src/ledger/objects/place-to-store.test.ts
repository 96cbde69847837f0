/*
 * Tries to record work, purchases, payments, write-offs, uses, moves and buying plans on an object
 * after its deletion, and expects one and the same refusal from each. A new kind of record that
 * takes an object belongs in the list of writes.
 */
import {it} from 'vitest';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createCashOp} from '#/ledger/money/cash';
import {createMove} from '#/ledger/stock/moves';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteObject} from '#/ledger/trash/deletion';
import {expectRefused} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';

const DAY = '2026-03-10';

it('refuses every record on a deleted object', () => {
  const {db, deps, object, material, buy, priced, work} = openWorkBooks();
  const [object_id, cable] = [object(), material()];
  const drill = material({name: 'Коронка', is_reusable: true});
  // The price line and the stock are made while the object is live, so that its deletion is what
  // the writes run into.
  const line = priced(object_id);
  buy(cable, 10, 100);
  deleteObject(db, object_id, deps);
  const onObject = {material_id: cable, qty: 1, object_id};
  const payment = {kind: 'in', category: 'customer_payment', amount: 100, op_date: DAY} as const;
  const move = {material_id: cable, to_object_id: object_id, qty: 1, move_date: DAY};
  // Kept as functions, so each write runs only inside its own check and one refusal does not stop
  // the rest.
  for (const write of [
    () => work(object_id, line),
    () => buy(cable, 1, 100, object_id),
    () => createCashOp(db, {...payment, object_id}, deps),
    () => createManualWriteoff(db, onObject, deps),
    () => createUse(db, {material_id: drill, object_id, use_date: DAY}, deps),
    () => createMove(db, move, deps),
    () => addBuyItem(db, {...onObject, name: '', who: 'self'}, deps),
  ]) {
    expectRefused(db, write, 'Объект не найден или удалён');
  }
});
