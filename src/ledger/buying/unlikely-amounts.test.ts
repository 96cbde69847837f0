/*
 * Checks the questions asked about purchases that look mistyped, before booking through
 * amountDoubts and afterwards through the audit findings. The tests buy a history first, since a
 * quantity is doubted only against other purchases of the material, and a first purchase against
 * the dearest line so far.
 */
import {expect, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {dismissalOf, hideFinding, restoreFinding} from '#/ledger/dismissed-findings';
import {openBooks} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {amountDoubts} from './unlikely-amounts';

test.each<[string, unit: string, before: number[], entered: number, most: number | null]>([
  ['two digits too many', 'кг', [2, 4, 3], 300, 4],
  ['one digit too many', 'кг', [25, 90], 900, 90],
  ['a larger object', 'кг', [25, 100], 500, null],
  ['too few purchases to know', 'кг', [4], 300, null],
  ['sockets for a flat after single ones', 'шт', [1, 1, 2], 40, null],
  ['hundreds of sockets', 'шт', [1, 12], 120, 12],
])('asks about a quantity that nobody buys at once: %s', (_, unit, before, qty, most) => {
  const {db, material, buy, object} = openBooks();
  const grout = material({name: 'Затирка', unit});
  // What the customer supplied doesn't count as bought: if this 1000 did, it would be the largest
  // before, and no case would be asked about.
  buy(grout, 1000, 0, object(), {is_customer_supplied: true});
  for (const bought of before) buy(grout, bought, 160_00);
  const items = [{material_id: grout, qty, price: 160_00}];
  const doubts = amountDoubts(db, {items}).map(text => text.replaceAll(/\s/g, ' '));
  const text = `«Затирка»: ${qty} ${unit}, а больше ${most} ${unit} за раз ещё не покупали.`;
  expect(doubts).toEqual(most ? [text] : []);
  expect(amountDoubts(db, {items, is_customer_supplied: true})).toEqual([]);
  // A sum that no price makes is booked at two.
  const parts = [0, 1].map(more => ({...items[0]!, qty: qty / 2, price: 160_00 + more}));
  // Both halves must be weighed as one line: 450 twice after 90 would pass singly, and 150 twice
  // after 4 would be asked about twice.
  expect(amountDoubts(db, {items: parts})).toHaveLength(doubts.length);

  const id = buy(grout, qty, 160_00);
  // The audit compares the largest with all the others, so this 2 joins the lone 4 as the second
  // known purchase, and 300 is now found.
  buy(grout, 2, 160_00);
  const found = auditFindings(db).filter(({kind}) => kind === 'purchase_qty_outlier');
  expect(found.map(({target}) => target)).toEqual(
    most || before.length < 2 ? [{screen: 'purchase', id, object_id: null}] : [],
  );
});

test('what work has used was really bought, and what the user has hidden stays so for the assistant', () => {
  const {db, deps, material, buy, object, priced, work} = openWorkBooks();
  const underlay = material({name: 'Подложка', unit: 'м²'});
  for (const qty of [60, 1, 10]) buy(underlay, qty, 55_00);
  const found = () => auditFindings(db).filter(({kind}) => kind === 'purchase_qty_outlier');
  const [asked] = found();
  expect(asked).toBeDefined();
  hideFinding(db, dismissalOf(asked!), deps);
  expect(found()).toEqual([]);
  // Shown again, so that the empty result at the end comes from the work and not from the hiding.
  restoreFinding(db, dismissalOf(asked!), deps);
  const house = object();
  // With a digit less there would be 6 + 10 + 1 = 17, and 40 used is more, so the 60 is believed.
  work(house, priced(house), {writeoffs: [{material_id: underlay, qty: 40}]});
  expect(found()).toEqual([]);
});

test.each([
  ['the sum typed as the price', 100, 1200_00, true],
  ['something dear', 1, 90_000_00, false],
  ['the same with a digit too many', 1, 900_000_00, true],
  ['a usual sum', 100, 12_00, false],
])('asks about the first purchase of something: %s', (_, qty, price, isAsked) => {
  const {db, material, buy} = openBooks();
  const tube = material({name: 'Гофротруба'});
  for (const sum of [5, 3, 8, 9]) buy(material({name: `Кабель ${sum}`}), 10, sum * 100_00);
  const items = [{material_id: tube, qty, price}];
  expect(amountDoubts(db, {items})).toEqual([]);
  // The fifth line makes a comparison possible, with 16 200 roubles as the dearest. A single piece
  // may cost ten times that, so 90 000 passes and 900 000 doesn't.
  buy(material({name: 'Щит'}), 1, 16_200_00);
  expect(amountDoubts(db, {items})).toHaveLength(isAsked ? 1 : 0);
});
