/*
 * Runs the script checks against a fake service and a fake app presence, with hours passing on
 * fake timers. running() starts them and returnAfter plays an absence that ends in a return to the
 * front; the tests count the calls of isAvailable.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {startScriptChecks} from './checks';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const hours = (count: number) => vi.advanceTimersByTimeAsync(count * 60 * 60_000);

function running(enabled = true) {
  const isAvailable = vi.fn<() => Promise<boolean>>().mockResolvedValue(false);
  const fetchIsNew = vi.fn<() => Promise<boolean>>().mockResolvedValue(true);
  const listeners = new Set<() => void>();
  let inFront = true;
  const stop = startScriptChecks(
    {enabled, isAvailable, fetchIsNew},
    {
      isAppActive: () => inFront,
      onForeground: listener => (listeners.add(listener), () => listeners.delete(listener)),
    },
  );
  async function returnAfter(count: number): Promise<void> {
    inFront = false;
    await hours(count);
    inFront = true;
    listeners.forEach(listener => listener());
    // No time passes; this lets the promises of the check settle before anything is counted.
    await hours(0);
  }
  return {isAvailable, fetchIsNew, returnAfter, stop, checks: () => isAvailable.mock.calls.length};
}

it('asks at a return six hours after the last check, even a failed one', async () => {
  const {isAvailable, returnAfter, checks} = running();
  isAvailable.mockRejectedValueOnce(new Error('offline'));
  const counts = [];
  // 5 hours are too few; one more makes 6 and brings the failed check; 5 after it are again too
  // few; 49 bring one check, not several.
  for (const away of [5, 1, 5, 49]) {
    await returnAfter(away);
    counts.push(checks());
  }
  expect(counts).toEqual([0, 1, 1, 2]);
});

it('asks once a day in front, until it has fetched a new script', async () => {
  const {isAvailable, fetchIsNew, returnAfter, checks} = running();
  isAvailable.mockResolvedValue(true);
  // The check at 24 hours fetches nothing new, so the one at 48 asks again, fetches, and is the
  // last.
  fetchIsNew.mockResolvedValueOnce(false);
  await hours(23.9);
  expect(checks()).toBe(0);
  await hours(80);
  await returnAfter(7);
  expect(checks()).toBe(2);
});

it('asks nothing while it is disabled, or once it is stopped', async () => {
  const [disabled, stopped] = [running(false), running()];
  stopped.stop();
  await disabled.returnAfter(25);
  await stopped.returnAfter(25);
  expect([disabled.checks(), stopped.checks()]).toEqual([0, 0]);
});
