/*
 * Runs `refreshOrTimeout` on fake timers against a refresh that hangs, one that resolves, one that
 * rejects and one that throws synchronously.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {refreshOrTimeout} from './refresh-race';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it('waits 20 seconds for a refresh that never ends', async () => {
  const ended = vi.fn();
  void refreshOrTimeout(() => new Promise(() => {})).then(ended);
  await vi.advanceTimersByTimeAsync(19_999);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(ended).toHaveBeenCalledOnce();
});

it.each([
  ['succeeds', () => Promise.resolve()],
  ['fails', () => Promise.reject(new Error('нет связи'))],
  [
    'fails at once',
    () => {
      throw new Error('no table');
    },
  ],
])('ends without a word when the refresh %s', async (_, refresh) => {
  await expect(refreshOrTimeout(refresh)).resolves.toBeUndefined();
  // A timer still counted here would mean that the promise settled without `end` clearing the
  // 20-second timeout.
  expect(vi.getTimerCount()).toBe(0);
});
