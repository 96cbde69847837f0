/*
 * Checks that relative cells and columns move, while "$" parts, quoted texts, sheet names,
 * function names and words such as TAXES2024 stay.
 */
import {expect, test} from 'vitest';
import {draggedFormula} from './dragged-formula';

test.each([
  ['SUM(D8:D19)*$B$2+D$3-$D4', 'SUM(E10:E21)*$B$2+E$3-$D6'],
  ['SUM(Y:$Z)', 'SUM(Z:$Z)'],
  ['ROUND(Z1,2)&" A1 "', 'ROUND(AA3,2)&" A1 "'],
  [
    `'Лист A1'!A1+Акт!ZZ9+LOG10(B2)+НДС20+TAXES2024`,
    `'Лист A1'!B3+Акт!AAA11+LOG10(C4)+НДС20+TAXES2024`,
  ],
])('%s, dragged a column right and two rows down, is %s', (formula, dragged) => {
  expect(draggedFormula(formula, 2, 1)).toBe(dragged);
});
