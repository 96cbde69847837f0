/*
 * Pins how price text becomes whole kopecks and how rows are read from pasted tables and from the
 * app's own template. Single cells come first, then tables with guessed or named columns, then the
 * template, written and read back. Expected keys matter as much as prices, since they carry row
 * positions.
 */
import fc from 'fast-check';
import {describe, expect, it, test} from 'vitest';
import {parsePastedTable, parsePriceCell} from './price-table';
import {readTemplate, templateRows} from './price-table-template';

// A lone dot is a decimal point, so 1.234 rubles round to 123 kopecks, but before a comma it
// groups thousands. 1,005 must round up to 101, though 1.005 * 100 falls just below 100.5 in
// floating point.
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

describe('parsePastedTable', () => {
  it('guesses the columns of a table without a header', () => {
    expect(
      parsePastedTable('Монтаж розетки\tшт\t350\r\n\r\n1\tМонтаж щита\tшт\t2\t350\t700'),
    ).toEqual([
      {key: 'p0', name: 'Монтаж розетки', unit: 'шт', price: 35000},
      {key: 'p1', name: 'Монтаж щита', unit: 'шт', price: 35000},
    ]);
    // Here 2 × 350 is not 900 and the last number is the price; above, 2 × 350 = 700 leaves 350 as
    // the price.
    expect(parsePastedTable('1;Выезд;2;350;900\nЗамер;500')).toEqual([
      {key: 'p0', name: 'Выезд', unit: '', price: 90000},
      {key: 'p1', name: 'Замер', unit: '', price: 50000},
    ]);
  });

  it('reads the columns that a header names, until the next header', () => {
    const table = [
      '№;Наименование работ;Ед. изм.;Цена с НДС, руб.;Сумма',
      '1;Монтаж розетки;шт;350;700',
      '2;Монтаж щита;шт;по запросу;',
      'Раздел 2;;;;',
      'Расценка;Услуга',
      '500;Выезд',
      'Итого;;;;7000',
    ];
    // Skipped lines and headers still use up numbers, hence p1 and then p5.
    expect(parsePastedTable(table.join('\n'))).toEqual([
      {key: 'p1', name: 'Монтаж розетки', unit: 'шт', price: 35000},
      {key: 'p5', name: 'Выезд', unit: '', price: 50000},
    ]);
  });

  test.each([
    ['в т.ч. материал;500', 0],
    ['В т ч работа;500', 0],
    ['Работа, вт.ч;500', 0],
    ['НДС 20%;500', 0],
    ['Монтаж светильника 20 Вт черный;500', 1],
    ['Счётчик 5 кВт ч;500', 1],
  ])('%s gives %d rows', (line, count) => {
    expect(parsePastedTable(line)).toHaveLength(count);
  });
});

describe('the template', () => {
  it('brings every price back to its work', () => {
    // Prices travel as ruble text, so this guards against a kopeck lost in dividing and parsing.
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
    // An unreadable price keeps its row, while a blank name drops it despite the id.
    expect(readTemplate(rows)).toEqual([
      {key: 't2', id: null, name: 'Выезд', unit: '', price: null},
    ]);
    expect(readTemplate([header])).toEqual([]);
    // The id header counts only in the fourth column.
    expect(readTemplate([['Работа', 'Ед.', 'Цена'], ['varnek_id']])).toBeNull();
  });
});
