/*
 * Feeds fixed or generated bytes and times into the id maker, so that its layout, sort order and
 * length check can be tested exactly.
 */
import fc from 'fast-check';
import {expect, test} from 'vitest';
import {uuidv7} from './ids';

// With all ones, byte 6 keeps its low half under the 7 and byte 8 becomes bf; the fraction of a
// millisecond is dropped.
test('the time stands in the first 48 bits, version and variant over the random ones', () => {
  const zeros = (length: number) => new Uint8Array(length);
  const ones = (length: number) => new Uint8Array(length).fill(255);
  expect(uuidv7(zeros, 0)).toBe('00000000-0000-7000-8000-000000000000');
  expect(uuidv7(ones, 0x0123456789ab + 0.9)).toBe('01234567-89ab-7fff-bfff-ffffffffffff');
});

test('ids of later milliseconds sort later', () => {
  const time = fc.integer({min: 0, max: 2 ** 48 - 1});
  const random = fc.uint8Array({minLength: 10, maxLength: 10});
  fc.assert(
    fc.property(time, time, random, random, (a, b, randomA, randomB) => {
      // Within one millisecond the random bytes decide the order, so equal times are skipped.
      fc.pre(a < b);
      expect(uuidv7(() => randomA, a) < uuidv7(() => randomB, b)).toBe(true);
    }),
  );
});

test('a random source that gives too little is refused', () => {
  expect(() => uuidv7(() => new Uint8Array(9), 0)).toThrow(
    new RangeError('randomBytes вернул неверную длину'),
  );
});
