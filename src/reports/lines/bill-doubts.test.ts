/*
 * Checks which warnings a bill gets before it goes out, by changing one thing at a time on a few
 * sample lines and comparing the texts in their order. Sums are in kopecks, so 90_00 is 90 ₽.
 */
import {expect, test} from 'vitest';
import type {ReportLine} from '#/domain';
import {extraLine, factLines, overrideLinePrice} from '#/domain';
import {billDoubts} from './bill-doubts';
import {withUid} from './edited-lines';

/**
 * The bill of 60 m at 90 ₽ comes to 5 400 ₽, which the discount cases are measured against.
 */
const [cable] = factLines([{name: 'Кабель', unit: 'м', qty: 60, price: 90_00}], 'material');
const priced = (price: number) => [overrideLinePrice(cable!, price)];
/**
 * Only the billed quantity changes; the recorded 60 m remain to compare it with.
 */
const measured = (qty_billed: number) => [{...cable!, qty_billed}];
const discount = (...sums: number[]) => [
  cable!,
  ...sums.map(sum => extraLine('Скидка', 'усл', 1, -sum)),
];
const [drill] = factLines([{name: 'Дрель', unit: 'шт', qty: 1, price: 50_00}], 'material');
const [unpriced] = factLines([{name: 'Перенос щита', unit: 'шт', qty: 1, price: 0}]);

// The last column is the material markup in percent. With 20 the expected price is 108 ₽, so 1 080
// ₽ is ten times too much, while 450 ₽ against 90 ₽ raises no doubt. Discounts are judged one by
// one: 2 700 ₽ is exactly half and passes, 2 701 ₽ doesn't, and both together also bring the total
// to −1 ₽.
test.each<[string, ReportLine[], doubts: string[], markup?: number]>([
  ['nothing typed', [cable!], []],
  ['a price with a digit too many', priced(900_00), ['«Кабель»: 900 ₽ за м вместо 90 ₽.']],
  ['a price with a digit too few', priced(9_00), ['«Кабель»: 9 ₽ за м вместо 90 ₽.']],
  ['a price without its comma', priced(9_050_00), ['«Кабель»: 9 050 ₽ за м вместо 90 ₽.']],
  [
    'a mistyped price with a markup',
    priced(1_080_00),
    ['«Кабель»: 1 080 ₽ за м вместо 108 ₽.'],
    20,
  ],
  ['a price agreed on', priced(450_00), []],
  ['a price of nothing', priced(0), []],
  ['work that has no price yet', [unpriced!], ['«Перенос щита»: без цены.']],
  ['a quantity with a digit too many', measured(600), ['«Кабель»: 600 м вместо 60 м.']],
  ['a quantity with a digit too few', measured(6.2), ['«Кабель»: 6,2 м вместо 60 м.']],
  ['half of it', measured(30), []],
  ['a line taken out', [{...priced(900_00)[0]!, qty_billed: 0}], []],
  [
    'a tool, which costs the object a share',
    [{...drill!, reusable: true, price_billed: 500_00}],
    [],
  ],
  ['a charge of his own', [cable!, extraLine('Доставка', 'усл', 1, 20_000_00, 10)], []],
  ['a discount of half', discount(2_700_00), []],
  ['a larger one', discount(2_701_00), ['«Скидка»: −2 701 ₽ из 5 400 ₽.']],
  ['more than all', discount(20_000_00), ['«Скидка»: −20 000 ₽ из 5 400 ₽.', 'Итого −14 600 ₽.']],
  [
    'several discounts',
    discount(2_700_00, 2_701_00),
    ['«Скидка»: −2 701 ₽ из 5 400 ₽.', 'Итого −1 ₽.'],
  ],
])('a bill with %s', (_, lines, doubts, material = 0) => {
  const state = {lines: lines.map(withUid), markup: {work: 0, material}, includeMaterials: true};
  // The texts contain non-breaking spaces, replaced here so that the table can be written with
  // ordinary ones.
  expect(billDoubts(state).map(text => text.replaceAll('\u00a0', ' '))).toEqual(doubts);
});
