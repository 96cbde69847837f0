/*
 * Checks who holds the gate and for how long, on a fake clock that the tests move by hand. A fresh
 * `SinglePass` reads that same clock before each test, so deadlines and gaps follow the simulated
 * seconds. Warnings are mocked because a failed or late pass shows up there and not in its
 * promise.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {seconds, stopTime, taking} from '../../../tests/fake-time';
import {TeamDeadlineError, withDeadline} from './deadline';
import {SinglePass} from './single-pass';

let gate: SinglePass;

stopTime();

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  gate = new SinglePass(() => Date.now());
});

afterEach(() => {
  vi.restoreAllMocks();
});

test('work that ends in time gives its own outcome and leaves no timer', async () => {
  await expect(withDeadline(Promise.resolve(7), 1000)).resolves.toBe(7);
  await expect(withDeadline(Promise.reject(new Error('нет')), 1000)).rejects.toThrow('нет');
  expect(vi.getTimerCount()).toBe(0);
});

test('a pass starts after the call, once for all who ask meanwhile, and never fails for them', async () => {
  const work = vi.fn(() => Promise.reject(new Error('сбой')));
  const first = gate.run(work);
  expect(gate.run(work)).toBe(first);
  // The work is called from a promise callback, so it cannot have begun while this test is still
  // in its synchronous part.
  expect(work).not.toHaveBeenCalled();
  await first;
  expect(work).toHaveBeenCalledOnce();
  expect(console.warn).toHaveBeenCalledExactlyOnceWith('team pass', 'сбой');
  expect(gate.busy).toBe(false);
});

test('a pass loses the gate at the deadline, and its late end does not free the next holder', async () => {
  let alive = () => false;
  void gate.run(check => {
    alive = check;
    return taking(200);
  });
  await seconds(179);
  expect([gate.busy, alive()]).toEqual([true, true]);
  await seconds(1);
  expect([gate.busy, alive()]).toEqual([false, false]);
  expect(console.warn).toHaveBeenCalledWith('team pass', 'не дождались сети');
  void gate.run(() => taking(100));
  await seconds(50);
  // The second pass holds from 180 s to 280 s, and the first work ends at 200 s. At 230 s the gate
  // must still be held: only the promise given to `holdUntil` releases it, not the abandoned work.
  expect(gate.busy).toBe(true);
});

test('exclusive operations wait for the pass and for each other', async () => {
  const log: string[] = [];
  const noted = (name: string) => async () => {
    log.push(`${name} begins`);
    await taking(1);
    log.push(`${name} ends`);
    return name;
  };
  void gate.run(noted('pass'));
  const results = Promise.all([gate.exclusive(noted('a')), gate.exclusive(noted('b'))]);
  // One second each for the pass, a and b. Both operations wake when the pass lets go; a takes the
  // gate, and the loop in `exclusive` makes b look again and wait.
  await seconds(3);
  expect(await results).toEqual(['a', 'b']);
  expect(log).toEqual(['pass begins', 'pass ends', 'a begins', 'a ends', 'b begins', 'b ends']);
  await expect(gate.exclusive(() => Promise.reject(new Error('нет')))).rejects.toThrow('нет');
  expect(gate.busy).toBe(false);
});

test('an exclusive operation keeps the gate after its caller has stopped waiting', async () => {
  // The rejection is caught here at once, because it comes while the clock is being moved, before
  // anything awaits the outcome.
  const outcome = gate.exclusive(() => taking(200)).catch((error: unknown) => error);
  await seconds(180);
  expect(await outcome).toBeInstanceOf(TeamDeadlineError);
  expect(gate.busy).toBe(true);
  await seconds(20);
  expect(gate.busy).toBe(false);
});

test.each([
  [10, 1],
  [16, 2],
  [-3600, 2],
])('with a gap of 15 s, a call %i s after a pass makes it %i', async (later, passes) => {
  const work = vi.fn();
  await gate.runAtMost(15_000, work);
  vi.setSystemTime(Date.now() + later * 1000);
  // An exclusive operation leaves `lastStart` alone. If it counted as a start, the call after 16 s
  // would find a gap of 0 s and make no second pass.
  await gate.exclusive(() => {});
  await gate.runAtMost(15_000, work);
  expect(work).toHaveBeenCalledTimes(passes);
});
