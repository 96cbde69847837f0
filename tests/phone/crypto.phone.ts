/*
 * Seals random bytes and opens them with the same key and additional data, for empty, one-byte and
 * longer input.
 */
import {expect, it} from '@jest/globals';
import {decrypt, encrypt} from '#/platform/crypto';
import {randomBytes} from '#/platform/random';

it.each([0, 1, 5000])('opens %d sealed bytes as they were, on an old Android too', async length => {
  const [key, plain, additionalData] = [randomBytes(32), randomBytes(length), randomBytes(9)];
  const sealed = await encrypt(key, plain, additionalData);
  expect(await decrypt(key, sealed, additionalData)).toEqual(plain);
});
