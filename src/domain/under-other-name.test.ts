/*
 * Checks the hint that lacking material may lie in stock under another name. The cases vary unit,
 * price, stock and number of candidates, then look in the Russian text for the card named and the
 * advice given.
 */
import {expect, test} from 'vitest';
import {underOtherName} from './under-other-name';

const card = (name: string, unit = 'м') => ({id: name, name, unit, stock_qty: 50});

// Against 16.80, a price of 35.60 is off by 18.80 / 35.60, about 0.53, which is over the limit of
// 0.5. Cards without a price are not held apart by it.
test.each([
  ['the only one that it can be', [card('Гофра 16'), card('Кабель')], 'Гофра 16'],
  ['none of two sizes', [card('Гофра 16'), card('Гофра 20')], undefined],
  ['a coil of it', [card('Гофра 16, бухта 100 м', 'шт')], 'Гофра 16, бухта 100 м'],
  ['none that is weighed', [card('Гофра 16', 'кг')], undefined],
  ['none at another price', [{...card('Гофра 16'), avg_price: 35_60}], undefined],
  ['one at its own price', [{...card('Гофра 16'), avg_price: 20_00}], 'Гофра 16'],
  ['none without stock', [{...card('Гофра 16'), stock_qty: 0}], undefined],
])('conduit that lacks stock may be %s', (_, cards, found) => {
  const text = underOtherName([{...card('Гофра'), avg_price: 16_80}], cards);
  // No hint at all and a hint without the pattern both end as undefined.
  expect(text?.match(/и «(.*)» - один/)?.[1]).toBe(found);
});

test('glue in kilos may lie there in sacks, if none else does in kilos', () => {
  const sacks = card('Клей плиточный Ceresit', 'шт');
  const kilos = card('Клей плиточный белый', 'кг');
  const found = (...cards: (typeof sacks)[]) =>
    underOtherName([card('Клей плиточный', 'кг')], cards);
  expect(found(sacks)).toContain('в закупке «Клей плиточный Ceresit» выберите «Клей плиточный»');
  // Cards counted alike are tried before packs, so the one in kilos wins and the sacks make no
  // ambiguity.
  expect(found(sacks, kilos)).toContain('«Клей плиточный белый» - один материал');
});

test('laminate in packs may lie there in square metres', () => {
  const tarkett = card('Ламинат Tarkett дуб 2,005м2', 'м²');
  const text = underOtherName([card('Ламинат', 'уп')], [tarkett]);
  expect(text).toContain(
    'в закупке «Ламинат Tarkett дуб 2,005м2» выберите «Ламинат» и пересчитайте',
  );
});
