import fc from 'fast-check';
import {describe, expect, it, test} from 'vitest';
import {parsePriceCell} from './price-table';
import {readTemplate, templateRows} from './price-table-template';

test.each([
  ['1 234,50 ₽', 123450],
  ['1\u00a0234,5р', 123450],
  ['1\u202f234.5 РУБ.', 123450],
  ['1.234,50', 123450],
  ['1.234', 123],
  ['1234', 123400],
  ['1e3', 100000],
  ['1,005', 101],
  ['0', 0],
  ['-5', null],
  ['12,5%', null],
  ['1,234,5', null],
  ['', null],
  ['руб.', null],
  ['1e20', null],
  ['1e999', null],
])('the price cell %j is %j kopecks', (text, price) => {
  expect(parsePriceCell(text)).toBe(price);
});

describe('the template', () => {
  it('brings every price back to its work', () => {
    fc.assert(
      fc.property(fc.integer({min: 0, max: 1e14}), price => {
        const work = {id: 'w1', name: 'Монтаж розетки', unit: 'шт', price};
        expect(readTemplate(templateRows([work]))).toEqual([{key: 't1', ...work}]);
      }),
    );
    expect(templateRows([{id: 'w1', name: 'Выезд', unit: 'шт', price: 12345}])).toEqual([
      ['Работа', 'Ед.', 'Цена, ₽', 'varnek_id'],
      ['Выезд', 'шт', '123.45', 'w1'],
    ]);
  });

  it('is known by its id column and may hold rows that the user added', () => {
    const header = ['', '', '', ' VARNEK_ID '];
    const rows = [['Мой прайс'], header, [' Выезд ', '', 'дорого'], ['  ', 'шт', '5', 'w2'], []];
    expect(readTemplate(rows)).toEqual([
      {key: 't2', id: null, name: 'Выезд', unit: '', price: null},
    ]);
    expect(readTemplate([header])).toEqual([]);
    expect(readTemplate([['Работа', 'Ед.', 'Цена'], ['varnek_id']])).toBeNull();
  });
});
