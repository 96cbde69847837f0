/*
 * Checks the polling of a MAX login on fake timers, with a scripted `askStatus` and a `told` list
 * that records the callbacks in the order they came. That order matters: a login that ends by
 * itself says 'ended' before its account or error.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {KeloError} from '#/server/errors';
import type {MaxLoginStatus} from '#/server/formats/account';
import {watchMaxLogin} from './max-login';

/**
 * Must match the polling interval in `max-login.ts`, as the tests count requests by it.
 */
const TICK = 2500;
const PENDING: MaxLoginStatus = {state: 'pending'};
const DONE = {state: 'done', account: {phone: '+79001234567'}} as const;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The default of 300 000 ms is 120 ticks, so a test that runs for 10 never meets the deadline by
 * chance.
 */
function watching(lastsMs = 300_000) {
  const askStatus = vi.fn(() => Promise.resolve(PENDING));
  const told: unknown[] = [];
  const stop = watchMaxLogin({
    until: Date.now() + lastsMs,
    nowMs: Date.now,
    askStatus,
    onEnd: () => told.push('ended'),
    onDone: account => told.push(account),
    onError: error => told.push(error),
  });
  return {askStatus, told, stop};
}

const after = (ms: number, answer: () => MaxLoginStatus) => () =>
  new Promise(resolve => setTimeout(resolve, ms)).then(answer);

it('asks on through a lost connection until the login is done', async () => {
  const {askStatus, told} = watching();
  askStatus
    .mockResolvedValueOnce(PENDING)
    .mockRejectedValueOnce(new KeloError('network', 'нет связи'))
    .mockResolvedValueOnce(DONE);
  // Polls go out at ticks 1, 2 and 3; the remaining seven show that the timer has stopped.
  await vi.advanceTimersByTimeAsync(10 * TICK);
  expect(askStatus).toHaveBeenCalledTimes(3);
  expect(told).toEqual(['ended', DONE.account]);
});

it('ends with any other failure, and shows it', async () => {
  const {askStatus, told} = watching();
  const failure = new KeloError('server', 'сервер ответил 500');
  askStatus.mockRejectedValueOnce(failure);
  await vi.advanceTimersByTimeAsync(10 * TICK);
  expect(askStatus).toHaveBeenCalledOnce();
  expect(told).toEqual(['ended', failure]);
});

it('has one request out at a time, and expires without a word or a request', async () => {
  const {askStatus, told} = watching(3 * TICK);
  // The request leaves at tick 1 and answers at 3.5, so ticks 2 and 3 are skipped. Tick 4 is past
  // the deadline of 3 and ends the watch without asking.
  askStatus.mockImplementation(after(2.5 * TICK, () => PENDING));
  await vi.advanceTimersByTimeAsync(4 * TICK);
  expect(askStatus).toHaveBeenCalledOnce();
  expect(told).toEqual(['ended']);
});

const refusal = (): never => {
  throw new KeloError('rejected', 'Время вышло', 410);
};

it.each([
  ['takes a sign-in', () => DONE, [DONE.account]],
  ['drops a refusal', refusal, []],
])('%s that was under way when the user cancelled', async (_, answer, expected) => {
  const {askStatus, told, stop} = watching();
  askStatus.mockImplementation(after(TICK, answer));
  await vi.advanceTimersByTimeAsync(TICK);
  // The request left on this very tick and answers one tick later. A stop from outside calls no
  // `onEnd`, hence no 'ended' in either expected list.
  stop();
  await vi.advanceTimersByTimeAsync(10 * TICK);
  expect(askStatus).toHaveBeenCalledOnce();
  expect(told).toEqual(expected);
});
