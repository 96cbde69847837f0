/*
 * Runs ImportWatch on a fake clock and checks how often it asks, what it opens and whether it
 * reports the end of the code. `polling` starts a watch on three mocks; a test then moves time
 * forward and reads their calls.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {KeloError} from '#/server/errors';
import type {FinishedImport} from './import-watch';
import {ImportWatch} from './import-watch';

const result = {works: [], materials: [], norms: [], warnings: []};
const finished = (id: number): FinishedImport => ({id, created_at: '', result});

beforeEach(() => void vi.useFakeTimers({now: new Date('2026-03-01T09:00:00Z')}));
afterEach(() => void vi.useRealTimers());

/** The code is valid for ten seconds. */
function polling(answer: () => Promise<FinishedImport[]>) {
  const [fetch, open, expire] = [vi.fn(answer), vi.fn(), vi.fn()];
  const stop = new ImportWatch(fetch, open).poll('2026-03-01T12:00:10+03:00', expire);
  return {fetch, open, expire, stop};
}

// Checks fall at 3, 6, 9 and 12 seconds. The one at 12 is past the end at 10, so it is the last
// and reports the expiry. A 403 clears the timer at the first check, which isn't the last, so
// nothing is reported.
test.each([
  {failure: new KeloError('network', 'нет связи'), asked: 4, expired: 1},
  {failure: new KeloError('rejected', 'нет доступа', 403), asked: 1, expired: 0},
])('after "$failure.message" it has asked $asked times', async ({failure, asked, expired}) => {
  const {fetch, expire} = polling(() => Promise.reject(failure));
  await vi.advanceTimersByTimeAsync(60_000);
  expect([fetch.mock.calls.length, expire.mock.calls.length]).toEqual([asked, expired]);
});

test.each([
  {isCancelled: false, opened: [[finished(1)]]},
  {isCancelled: true, opened: []},
])(
  'a slow answer is not asked for twice; cancelled: $isCancelled',
  async ({isCancelled, opened}) => {
    const {fetch, open, stop} = polling(
      () => new Promise(resolve => setTimeout(resolve, 4000, [finished(1), finished(2)])),
    );
    // The request of second 3 is answered at second 7, so the check at 6 finds it still running
    // and asks nothing.
    await vi.advanceTimersByTimeAsync(6500);
    if (isCancelled) stop();
    await vi.advanceTimersByTimeAsync(1000);
    expect(fetch).toHaveBeenCalledOnce();
    expect(open.mock.calls).toEqual(opened);
  },
);

test.each([0, 4000])(
  'a phone that has slept past the end of the code still finds what came meanwhile, after %i ms',
  async delay => {
    const answer = () =>
      new Promise<FinishedImport[]>(resolve => setTimeout(resolve, delay, [finished(1)]));
    const {open, expire} = polling(answer);
    await vi.advanceTimersByTimeAsync(3000);
    // Moves the clock without firing timers, as sleep does: the next check to get through is
    // already past the end.
    vi.setSystemTime('2026-03-01T09:20:00Z');
    await vi.advanceTimersByTimeAsync(9000);
    expect(open.mock.calls[0]).toEqual([finished(1)]);
    expect(expire).not.toHaveBeenCalled();
  },
);
