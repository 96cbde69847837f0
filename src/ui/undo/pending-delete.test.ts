/*
 * Drives the single waiting deletion with fake timers and checks the order of its side effects.
 * The deletions, their completion callbacks and the subscriber all write into one shared log, so
 * comparing that array proves both what happened and in which sequence.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {
  deleteWithUndo,
  flushPendingDelete,
  pendingDelete,
  subscribePendingDelete,
  undoPendingDelete,
} from './pending-delete';

let log: string[];
let unsubscribe: () => void;

function request(name: string) {
  deleteWithUndo(
    `cash-${name}`,
    `операция ${name}`,
    () => log.push(`delete ${name}`),
    () => log.push(`done ${name}`),
  );
}

beforeEach(() => {
  vi.useFakeTimers();
  log = [];
  unsubscribe = subscribePendingDelete(() =>
    log.push(`shows ${pendingDelete()?.key ?? 'nothing'}`),
  );
});

// Unsubscribing first keeps the flush of a leftover deletion out of the log. The flush empties
// state that outlives a test, and it must come before the real timers return, because the timeout
// it clears was set on the fake clock.
afterEach(() => {
  unsubscribe();
  flushPendingDelete();
  vi.useRealTimers();
});

it('deletes five seconds after the request, before the lists hear of it', () => {
  request('a');
  expect(pendingDelete()).toEqual({key: 'cash-a', label: 'операция a'});
  vi.advanceTimersByTime(4999);
  expect(log).toEqual(['shows cash-a']);
  vi.advanceTimersByTime(1);
  expect(log).toEqual(['shows cash-a', 'delete a', 'done a', 'shows nothing']);
});

it('leaves the record alone when it is brought back', () => {
  request('a');
  undoPendingDelete();
  vi.advanceTimersByTime(10_000);
  expect(log).toEqual(['shows cash-a', 'done a', 'shows nothing']);
});

it('carries the first deletion out when a second is requested', () => {
  request('a');
  vi.advanceTimersByTime(3000);
  request('b');
  expect(log).toEqual(['shows cash-a', 'delete a', 'done a', 'shows nothing', 'shows cash-b']);
  vi.advanceTimersByTime(3000);
  expect(pendingDelete()?.key).toBe('cash-b');
  undoPendingDelete();
  expect(log).not.toContain('delete b');
});

it('deletes at once and only once when it is flushed', () => {
  request('a');
  flushPendingDelete();
  flushPendingDelete();
  undoPendingDelete();
  vi.advanceTimersByTime(10_000);
  expect(log.filter(line => line === 'delete a')).toHaveLength(1);
});

// The waiting slot is emptied before the completion callback runs, so the request for b made
// inside that callback finds it free. Emptied afterwards, it would take b away with a.
it('keeps a deletion that is requested while another one ends', () => {
  deleteWithUndo(
    'cash-a',
    'операция a',
    () => log.push('delete a'),
    () => request('b'),
  );
  vi.advanceTimersByTime(5000);
  expect(pendingDelete()?.key).toBe('cash-b');
});
