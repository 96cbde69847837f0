/*
 * Checks the timing and the failure handling of AttentionStore with fake timers, a mocked read and
 * a hand-driven watch. The tests call change to stand for a change in the data, and a null there
 * shows that the store has stopped watching.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import type {AttentionCounts} from './attention';
import {NO_ATTENTION} from './attention';
import {AttentionStore} from './attention-store';

let change: (() => void) | null;
const read = vi.fn<() => AttentionCounts>();
let store: AttentionStore;

beforeEach(() => {
  vi.useFakeTimers();
  // A new object each time, so the store can tell equal counts only by their content.
  read.mockReset().mockImplementation(() => ({...NO_ATTENTION}));
  store = new AttentionStore(read, onChange => {
    change = onChange;
    return () => {
      change = null;
    };
  });
});

afterEach(() => {
  vi.useRealTimers();
});

it('counts a burst of changes once, 300 ms after it began, and tells of new counts only', () => {
  const listener = vi.fn();
  store.subscribe(listener);
  // Subscribing has already counted once; both mocks are cleared so that only the burst is
  // measured.
  read.mockClear();
  listener.mockClear();

  // Changes come at 0, 100 and 200 ms, and the burst ends at 299 ms. The timer runs from the first
  // change, so 1 ms more fires it; a timer restarted by each change would wait until 500 ms.
  const burst = () => {
    for (const pause of [100, 100, 99]) {
      change?.();
      vi.advanceTimersByTime(pause);
    }
  };
  burst();
  expect(read).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(read).toHaveBeenCalledOnce();
  // The recount gave equal counts, so nobody is told.
  expect(listener).not.toHaveBeenCalled();

  read.mockReturnValue({...NO_ATTENTION, failed: 1});
  burst();
  vi.advanceTimersByTime(300);
  expect(read).toHaveBeenCalledTimes(2);
  expect(listener).toHaveBeenCalledOnce();
  expect(store.snapshot().failed).toBe(1);
});

it('watches only while somebody looks, and is up to date when somebody does again', () => {
  const leave = store.subscribe(() => {});
  // Leaves a recount pending, which leaving must call off: the 1000 ms below bring no read.
  change?.();
  leave();
  expect(change).toBeNull();
  read.mockReset().mockReturnValue({...NO_ATTENTION, drafts: 2});
  vi.advanceTimersByTime(1000);
  expect(read).not.toHaveBeenCalled();
  // Subscribing recounts at once, with no timer to wait for.
  store.subscribe(() => {});
  expect(store.snapshot().drafts).toBe(2);
});

it('keeps its counts when counting fails', () => {
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
  read.mockReturnValue({...NO_ATTENTION, confirm: 3});
  store.recount();
  read.mockImplementation(() => {
    throw new Error('база занята');
  });
  // The failed read falls back to the 3 counted before, and the error goes to the console as a
  // warning.
  store.recount();
  expect(store.snapshot().confirm).toBe(3);
  expect(warning).toHaveBeenCalledOnce();
});
