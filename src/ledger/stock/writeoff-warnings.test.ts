/*
 * Checks the remarks shown before a write-off is saved and the line that says where its material
 * comes from. Each case overrides a few fields of one base cable and compares the complete list of
 * issues, so an extra remark fails as surely as a missing one.
 */
import {expect, test} from 'vitest';
import type {WriteoffMaterial} from './writeoff-warnings';
import {sourceText, writeoffIssues} from './writeoff-warnings';

/**
 * Priced and with 2 in stock, so without overrides only a total above 2 draws a remark.
 */
const CABLE: WriteoffMaterial = {
  id: 'cable',
  name: 'Кабель',
  unit: 'м',
  avg_price: 100,
  is_reusable: false,
  stock_qty: 2,
};
const NO_PRICE =
  '«Кабель»: нет цены - не было прихода. Себестоимость будет 0\u00a0₽, пока не внесёте чек или приход.';
/**
 * Starts with a space because it is joined straight onto another sentence.
 */
const PERHAPS_HIS = ' Если его привёз заказчик, отметьте в приходе «Материал заказчика».';

// Lines of one material are summed first: 1.5 + 0.5 = 2 is still enough, 1.5 + 2 = 3.5 is not. A
// debt of -1 is shown as 0. With 2 written off and 1 of the customer's there, 1 own is left
// without a price, hence the remark; with 2 of his, none is.
test.each<[string, Partial<WriteoffMaterial>, number[], string[]]>([
  ['enough', {}, [1.5, 0.5], []],
  [
    'two lines that are too much together',
    {},
    [1.5, 2],
    [
      '«Кабель»: на объекте и складе 2\u00a0м, списываете 3,5 - склад уйдёт в минус. Материал на другом объекте сначала переместите.',
    ],
  ],
  [
    'a crew object in debt',
    {brigade: true, stock_qty: -1},
    [5],
    [
      '«Кабель»: на объекте бригады 0\u00a0м, списываете 5. Со своего склада сюда не списывается - внесите закупку на этот объект или уменьшите списание.',
    ],
  ],
  ['customer material without a price', {avg_price: 0, customer_on_object: 2}, [2], []],
  [
    'own material without a price',
    {avg_price: 0, customer_on_object: 1},
    [2],
    [NO_PRICE + PERHAPS_HIS],
  ],
  ['the same on a crew object', {avg_price: 0, brigade: true}, [2], [NO_PRICE]],
  ['the same in the warehouse', {avg_price: 0, warehouse: true}, [2], [NO_PRICE]],
  [
    'what was bought for nothing',
    {avg_price: 0, bought_for_nothing: true},
    [2],
    [
      '«Кабель»: в закупке цена 0\u00a0₽ - в себестоимость и отчёт материал войдёт бесплатно. Если цена известна, впишите её в закупку.',
    ],
  ],
  [
    'more than was bought for nothing',
    {avg_price: 0, bought_for_nothing: true},
    [3],
    [
      '«Кабель»: на объекте и складе 2\u00a0м, списываете 3 - склад уйдёт в минус. Материал на другом объекте сначала переместите.',
    ],
  ],
  ['reusable material', {is_reusable: true, avg_price: 0}, [5], []],
  ['an unknown material', {id: 'other'}, [5], []],
])('writing off %s', (_case, material, quantities, texts) => {
  const lines = quantities.map(qty => ({material_id: 'cable', qty}));
  // Without `elsewhereOf` the shortage text can't say that other objects have none, so it advises
  // moving the material.
  const issues = writeoffIssues([{...CABLE, ...material}], lines);
  expect(issues).toEqual(
    texts.map(text => {
      // Spreading false adds nothing, so the flag is expected only where the text suggests the
      // customer.
      const his = text.endsWith(PERHAPS_HIS) && {isPerhapsBrought: true};
      return {material_id: 'cable', text, ...his};
    }),
  );
});

test('the source names every part that gives something', () => {
  const all = {customer: 1, objectOwn: 2, warehouse: 0.5, short: 3};
  expect(sourceText(all, 'м')).toBe(
    'заказчика 1\u00a0м (0\u00a0₽) · с объекта 2\u00a0м · со склада 0,5\u00a0м · не хватает на объекте бригады 3\u00a0м',
  );
  // `short` may be left out and counts as 0; parts of 0 are dropped, which leaves an empty text.
  expect(sourceText({customer: 0, objectOwn: 0, warehouse: 0}, 'м')).toBe('');
});
