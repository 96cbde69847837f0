/*
 * Checks the wording of a correction on both sides of the change. A purchase of 150 kg for 2350 ₽
 * is booked, a told line is matched to it, and `changesOf` must name the difference. The same
 * correction is then entered with `updatePurchase`, the line is tied to what was found through
 * `begunAt`, and `correctedText` must state the new position.
 */
import {expect, test} from 'vitest';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {openBooks} from '../../../tests/books/books';
import {receiptItem} from '../../../tests/server/receipts';
import {begunAt, correctionOf} from './corrected-purchase';
import {changesOf, correctedText} from './correction-texts';
import {costing} from './paid-sum';
import {receiptLines} from './receipt-lines';

const DAY = '2026-03-10';

test.each([
  ['мешок', {qty: 0, price: 450_00}, '470 ₽ → 450 ₽ за упаковку', '150 кг по 450 ₽ за упаковку'],
  ['мешок', {qty: 4, was_qty: 5}, '150 кг → 120 кг', '120 кг'],
  ['кг', {qty: 0, price: 15_00}, '15,67 ₽ → 15 ₽', '150 кг по 15 ₽ за кг'],
])('what is corrected is named as he has told it, in %s: %o', (unit, said, changes, now) => {
  // Here `qty: 0` means that no quantity was told, so the 150 kg stay and the price alone changes,
  // while `was_qty: 5` is five sacks of 30 kg.
  const {db, deps, material, buy} = openBooks();
  const id = material({name: 'Штукатурка', unit: 'кг'});
  const card = {id, name: 'Штукатурка', unit: 'кг', packs: [{name: '', qty: 150, pack: 30}]};
  const items = costing({material_id: id, qty: 150, price: 0}, 2350_00);
  buy('', 0, 0, null, {items, doc_date: DAY});
  const none = {price: 0, amount: 0, is_correction: true};
  const item = receiptItem({...none, name: card.name, material_match: id, unit, ...said});
  const [line] = receiptLines([item], [card], false);
  const found = correctionOf(db, line!, 'кг', DAY)!;
  const plain = (text: string) => text.replaceAll('\u00a0', ' ');
  expect(plain(changesOf(line!, found, 'кг'))).toBe(changes);
  const right = [{material_id: id, qty: found.is, price: found.priced}];
  updatePurchase(db, found.purchase, {doc_date: DAY, items: right}, deps);
  const begun = begunAt(found, line!, 'кг');
  const text = correctedText(begun, correctionOf(db, begun, 'кг', DAY)!, 'кг');
  expect(plain(text)).toBe(`Исправлено: в закупке ${now}.`);
});
