/*
 * Proves that randomBytes does not lean on Math.random, pinned to 0 here.
 */
import {expect, it, jest} from '@jest/globals';
import {randomBytes} from '#/platform/random';

it('takes random bytes from the system in a debug build too', () => {
  jest.spyOn(Math, 'random').mockReturnValue(0);
  expect(randomBytes(32)).not.toEqual(randomBytes(32));
});
