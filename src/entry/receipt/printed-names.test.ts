/*
 * Books purchases together with the text of their receipt and asks `cardsByPrint` which card a
 * printed name means by now. Each test opens its own books, makes its cards and stores the receipt
 * as JSON with the purchase, then corrects, splits, merges or deletes before it asks. A printed
 * line finds its booked one by the sum, so whether prices make equal or different sums decides the
 * cases.
 */
import {expect, test} from 'vitest';
import {takePaper} from '#/entry/purchase/taken-receipt';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {settleJob, takeJob} from '#/ledger/jobs/jobs';
import {enqueueReceipt} from '#/recognition/receipts/receipt-jobs';
import {openBooks} from '../../../tests/books/books';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {cardsByPrint} from './printed-names';

/**
 * `card` is a name in the test's map of cards, not an id. The price is in kopecks for one unit of
 * the card, which need not be the unit that the paper counts in.
 */
type Line = [card: string, qty: number, price: number];

const PIPE = 'Труба PPR 25х3,5';
const SEALANT = 'Герметик';

// The paper has 5 at 540 ₽ and 2 at 440 ₽, that is 2700 ₽ and 880 ₽. Booked as 20 at 135 ₽ and 50
// at 17,60 ₽ the sums are the same, and lines find each other in whatever order. At 130 ₽ the pipe
// makes 2600 ₽, but it is the one left over on both sides, so it is paired. With a discount both
// sums differ, and the order decides. One booked line against two printed ones is paired with
// neither.
test.each<[string, booked: Line[], corrected: Line[] | null, found: (string | null)[]]>([
  ['as booked', [['20', 20, 135_00], ['glue', 2, 440_00]], null, ['20', 'glue']],
  ['a corrected card', [['20', 20, 135_00], ['glue', 50, 17_60]], [['25', 20, 135_00], ['sealant', 2, 440_00]], ['25', 'sealant']],
  ['a line entered anew', [['20', 20, 135_00], ['glue', 2, 440_00]], [['glue', 2, 440_00], ['25', 20, 135_00]], ['25', 'glue']],
  ['a card and its price', [['20', 20, 135_00], ['glue', 2, 440_00]], [['25', 20, 130_00], ['glue', 2, 440_00]], ['25', 'glue']],
  ['a discount on all', [['25', 20, 128_25], ['sealant', 2, 418_00]], null, ['25', 'sealant']],
  ['one left out, the other at another price', [['sealant', 2, 400_00]], null, [null, null]],
])('a shop’s name means the card on which its purchase has it: %s', (_, booked, corrected, found) => {
  const {db, deps, material} = openBooks();
  const names = ['20', '25', 'glue', 'sealant'];
  const cards = new Map(names.map(name => [name, material({name})]));
  const printed = [
    receiptItem({name: PIPE, qty: 5, price: 540_00}),
    receiptItem({name: SEALANT, qty: 2, price: 440_00}),
  ];
  const llm_raw = JSON.stringify({...RECEIPT, items: printed});
  const input = (lines: Line[]) => ({
    doc_date: '2026-03-10',
    items: lines.map(([card, qty, price]) => ({material_id: cards.get(card)!, qty, price})),
  });
  // With another source the purchase would not be searched at all.
  const read = {source: 'receipt_llm', llm_raw} as const;
  const id = createManualPurchase(db, {...input(booked), ...read}, deps);
  if (corrected) updatePurchase(db, id, input(corrected), deps);
  const again = [PIPE, SEALANT.toUpperCase()];
  const expected = found.map(name => name && cards.get(name));
  expect(again.map(cardsByPrint(db, again))).toEqual(expected);
}); // prettier-ignore

test('a shop’s name is known of a purchase in two places, goes along with a merged card, and is forgotten with its purchase', () => {
  const {db, deps, material, object} = openBooks();
  const names = [PIPE, SEALANT, 'Кран', 'Угол'];
  const prices = [500_00, 440_00, 70_00, 70_00];
  const [pipe, sealant, ...others] = names.map(name => material({name}));
  const printed = names.map((name, at) => receiptItem({name, qty: 1, price: prices[at]!}));
  const items = [pipe!, sealant!, ...others].map((material_id, at) => {
    return {material_id, qty: 1, price: prices[at]!};
  });
  // The parts of a split purchase are found by this text, which they share. The two lines at 70 ₽
  // are told apart only while everything stands in one purchase, where the order of the paper
  // holds.
  const llm_raw = JSON.stringify({...RECEIPT, items: printed});
  const read = {doc_date: '2026-03-10', items, source: 'receipt_llm', llm_raw} as const;
  const id = createManualPurchase(db, read, deps);
  const found = () => names.map(cardsByPrint(db, names));
  expect(found()).toEqual([pipe, sealant, ...others]);
  const [first, , third] = getPurchaseForEdit(db, id)!.items;
  const parts = splitPurchase(db, id, [first!.id, third!.id], object(), deps);
  // Of those at one sum nobody can tell any more which is which.
  expect(found()).toEqual([pipe, sealant, null, null]);
  // The first card stays and takes over the lines of the second, so both names lead to it while
  // the receipt's text is unchanged.
  mergeMaterials(db, pipe!, sealant!, deps);
  expect(found()).toEqual([pipe, pipe, null, null]);
  for (const part of parts) deletePurchase(db, part, deps);
  expect(found()).toEqual([null, null, null, null]);
});

// What was told has another source, so its names are not searched until `takePaper` lays a receipt
// over it. The paper proposes a new card, yet the name has to lead to the card that was told.
test('a shop’s name is known of the paper that has corrected what was told', () => {
  const {db, deps, material, buy} = openBooks();
  const pipe = material({name: 'Труба 25'});
  const told = buy(pipe, 20, 130_00, null, {source: 'voice_llm'});
  const id = enqueueReceipt(db, null, {photos: ['1']}, deps);
  const items = [receiptItem({name: PIPE, qty: 5, price: 540_00})];
  takeJob(db, id, 0);
  settleJob(db, id, {status: 'done', result_json: JSON.stringify({...RECEIPT, items})});
  const card = {name: PIPE, unit: 'м', is_consumable: false};
  const printed = [{new_material: card, qty: 20, price: 135_00, written_name: PIPE}];
  takePaper(db, [told], {doc_date: '2026-03-10', items: printed}, id, deps);
  expect(cardsByPrint(db, [PIPE])(PIPE)).toBe(pipe);
});
