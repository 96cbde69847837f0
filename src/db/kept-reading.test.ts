/*
 * Counts how often a kept reading really runs: the reader pushes the day to a list, so the value
 * it returns is the number of runs so far.
 */
import {expect, it, onTestFinished, vi} from 'vitest';
import {fixedDeps, memoryDb} from '../../tests/support';
import {keptReading} from './kept-reading';
import {setSetting} from './settings';

it('reads again after a write and in another hour only', () => {
  // One minute before midnight, so the later step of 60 000 ms changes both the hour and the day.
  vi.useFakeTimers({now: new Date(2026, 2, 10, 23, 59)});
  onTestFinished(() => void vi.useRealTimers());
  const db = memoryDb();
  const days: number[] = [];
  const read = keptReading(db, now => days.push(now.getDate()));
  expect([read(), read()]).toEqual([1, 1]);
  setSetting(db, 'haptics', '0', fixedDeps());
  expect([read(), read()]).toEqual([2, 2]);
  vi.advanceTimersByTime(60_000);
  expect([read(), read()]).toEqual([3, 3]);
  expect(days).toEqual([10, 10, 11]);
});
