/*
 * Runs countedOn without its third argument, so only the name can tell a pack's size: 5 sacks of
 * 30 кг are 150 кг.
 */
import {expect, test} from 'vitest';
import {countedOn} from './pack-size';

test.each([
  ['Ротбанд 30 кг', 'кг', 5, 'мешок', 150, 'кг'],
  ['Ротбанд', 'кг', 5, 'мешок', 5, 'мешок'],
  ['Ротбанд 30 кг', 'кг', 5, 'л', 5, 'л'],
  ['Затирка 2кг', 'шт', 2, 'пачки', 2, 'шт'],
  ['Дюбель 6×40', 'шт', 2, 'пачки', 2, 'пачки'],
  ['Розетка', 'шт', 6, 'точек', 6, 'точек'],
])('%s in %s: %d %s are %d %s', (name, unit, qty, said, counted, countedIn) => {
  expect(countedOn({name, unit}, {qty, unit: said})).toEqual({qty: counted, unit: countedIn});
});
