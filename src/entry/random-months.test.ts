/*
 * Tells each seeded random month twice, with the flag of `tellMonth` on and off, expects deeply
 * equal ends, and cuts a month whose ends differ down to few steps, which are printed with the
 * failure.
 */
import {isDeepStrictEqual} from 'node:util';
import {expect, test} from 'vitest';
import type {Step} from '../../tests/books/random-months';
import {anyMonth, shortest, tellMonth} from '../../tests/books/random-months';
import {seedsToRun} from '../../tests/sync/troubles';

const both = (steps: readonly Step[]) => [tellMonth(steps, true), tellMonth(steps, false)] as const;

test.each(seedsToRun('1-3'))('a month with mended mistakes ends as one without (%i)', seed => {
  const month = anyMonth(seed);
  const [mended, right] = both(month);
  if (isDeepStrictEqual(mended, right)) return;
  const few = shortest(month, steps => isDeepStrictEqual(...both(steps)));
  const [ended, meant] = both(few);
  expect(ended, few.map(step => JSON.stringify(step)).join('\n')).toEqual(meant);
});
