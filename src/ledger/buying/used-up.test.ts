/*
 * Checks what follows when a purchase is lowered after its material was used: usedOfLess judges
 * the new lines before the edit, lastUse finds the record to correct, and returnedAfterUse gives a
 * hint once the edit is saved. The order matters: the goods are bought, then used, and only then
 * is the purchase edited. What a crew merely holds is checked apart.
 */
import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {addGiven} from '#/ledger/crews/reserve';
import {returnedAfterUse} from '#/ledger/money/returned-goods';
import {overdrawnMaterials} from '#/ledger/stock/overdrawn';
import type {EditBooks} from '../../../tests/books/edited-books';
import {editBooks} from '../../../tests/books/edited-books';
import {getPurchaseForEdit, usedOfLess} from './purchase-edits';
import {lastUse} from './used-up';

const LOWERED =
  'Закупка «Кабель» от 10.03.2026 уменьшена, а материал уже списан. Если товар вернули, уменьшите и списание от 10.03.2026';

/** Six were bought and four used, and then so many go back to the shop. */
test.each<[string, number, boolean, ((books: EditBooks) => void)?]>([
  ['two that were left', 2, false],
  ['one of those that were used', 3, true],
  ['all', 6, true],
  ['one of those that were used, while others lie there', 3, false, ({buy}) => void buy(5, 100)],
])('what goes back after its use is still written off: %s', (_, back, isUsed, happens) => {
  const books = editBooks();
  const {db, cable, material, object, buy, priced, work, edit, later} = books;
  const site = object();
  const id = buy(6, 100, site);
  later();
  const output = work(site, priced(site), {writeoffs: [{material_id: cable, qty: 4}]});
  happens?.(books);
  const saved = getPurchaseForEdit(db, id)!;
  const left = {material_id: cable, qty: 6 - back, price: 100};
  // Of a purchase of which nothing is left, another line stands.
  const items = back < 6 ? [left] : [{material_id: material({name: 'Лента'}), qty: 1, price: 1}];
  expect(usedOfLess(db, saved, saved)).toEqual([]);
  // With 3 back, 3 stay against 4 used, so one is missing; another 5 bought make it 8, and nothing
  // is.
  expect(usedOfLess(db, saved, {items}).length > 0).toBe(isUsed);
  // The use is found by its day, not by a shortage, so it is there even where enough is left.
  expect(lastUse(db, saved.purchase, cable)?.output).toBe(output);

  const hint = () => returnedAfterUse(db, overdrawnMaterials(db, sql`1`))?.found;
  // The second edit changes no quantity, and the hint about the lowering must outlast it.
  edit(edit(id, {items}), {supplier: 'ЭТМ'});
  expect(hint()).toBe(isUsed ? LOWERED : undefined);
  // What is used from then on came on a receipt.
  later();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 9}]});
  expect(hint()).toBeUndefined();
});

test('what a crew holds of a lowered purchase is no use', () => {
  const {db, deps, cable, object, buy} = editBooks();
  const site = object();
  const saved = getPurchaseForEdit(db, buy(10, 100, site))!;
  const given = {material_id: cable, object_id: site, part: 'own', qty: 6} as const;
  const event = {id: 'g', member_id: 'ivan', ref_id: 'h', source: 'handover'} as const;
  addGiven(db, {...given, ...event}, deps.now());
  // Only 5 would stay against the 6 handed over, but nothing was written off, so none of it counts
  // as used.
  expect(usedOfLess(db, saved, {items: [{material_id: cable, qty: 5, price: 100}]})).toEqual([]);
});
