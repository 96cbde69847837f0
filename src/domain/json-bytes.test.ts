/*
 * Compares the counted size with Node's own, lone surrogate included.
 */
import {expect, test} from 'vitest';
import {jsonBytes} from './json-bytes';

test('sizes are bytes of UTF-8', () => {
  const text = 'aя²№🔌\ud800';
  expect(jsonBytes(text)).toBe(Buffer.byteLength(JSON.stringify(text)));
});
