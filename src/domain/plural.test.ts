/*
 * Checks the three forms against counts on both sides of each border, with 11–14 and 111 as
 * exceptions.
 */
import {expect, test} from 'vitest';
import {plural} from './plural';

test.each([
  ['работа', [1, 21, 101]],
  ['работы', [2, 3, 4, 22, 104]],
  ['работ', [0, 5, 11, 12, 14, 20, 111, 113]],
])('%s goes with %j', (form, counts) => {
  for (const count of counts) {
    expect(plural(count, 'работа', 'работы', 'работ'), String(count)).toBe(form);
  }
});
