/*
 * Checks which words of a Russian comment give a category, and that «сверление» or no comment at
 * all gives none.
 */
import {expect, test} from 'vitest';
import {namedExpense} from './named-expense';

test.each([
  ['бензин', 'fuel'],
  ['Заправился по дороге', 'fuel'],
  ['сверло по бетону', 'tools'],
  ['новая дрель', 'tools'],
  ['парковка', 'other'],
  ['Возврат заказчику', 'other'],
  ['аванс', null],
  ['за сверление и розетки', null],
  [null, null],
])('«%s» was spent on %s', (note, category) => {
  expect(namedExpense(note)).toBe(category);
});
