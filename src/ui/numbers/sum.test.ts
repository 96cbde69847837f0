/*
 * Checks which typed texts count as a sum, what they come to, and when a value holds an operator.
 */
import {expect, it} from 'vitest';
import {evalSum, holdsOperator} from './sum';

// A result is written with a decimal comma and a plain hyphen. A single number is no sum, even
// with a minus.
it.each([
  ['2+3−1', '4'],
  ['12 + 8 + 15', '35'],
  ['1,5+2,25', '3,75'],
  ['1.5+1', '2,5'],
  ['0,1+0,2', '0,3'],
  ['5−7', '-2'],
  ['-5+5', '0'],
  ['10', null],
  ['-5', null],
  ['', null],
  ['2++3', null],
  ['5+', null],
  ['+5+3', null],
  ['1,5,5+1', null],
  ['2*3+1', null],
  [`${'9'.repeat(30)}+1`, null],
  [`${'9'.repeat(308)}+1`, null],
  [`-${'9'.repeat(308)}-1`, null],
])('works out «%s» as %s', (typed, sum) => {
  expect(evalSum(typed)).toBe(sum);
});

// Only a plain hyphen in front is passed over; a typographic minus there counts as an operator.
it.each([
  ['-5', false],
  ['5-2', true],
  ['2++', true],
  ['−5', true],
  ['12,5', false],
])('knows whether «%s» is a sum under way', (value, under) => {
  expect(holdsOperator(value)).toBe(under);
});
