/*
 * Plays seeded random histories and compares how the books end: mistakes that were mended against
 * the same story told right, and deletions made first against deletions in any order. A failure
 * prints the story.
 */
import {expect, test} from 'vitest';
import {mendInAnyOrder} from '../../../tests/books/random-mends';
import {tellTwice} from '../../../tests/books/random-mistakes';
import {seedsToRun} from '../../../tests/sync/troubles';

test.each(seedsToRun('1-12'))('mended mistakes leave no trace (%i)', seed => {
  const {right, mended, left, story} = tellTwice(seed);
  expect(left).toBe(0);
  expect(mended, story.join('\n')).toEqual(right);
});

test.each(seedsToRun('1-12'))(
  'what is deleted before or after it is entered anew ends alike (%i)',
  seed => {
    const {deletedFirst, inAnyOrder, story} = mendInAnyOrder(seed);
    expect(inAnyOrder, story.join('\n')).toEqual(deletedFirst);
  },
);
