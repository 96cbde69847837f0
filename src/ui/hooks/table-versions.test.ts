/*
 * Drives `TableVersions` with a stubbed watch, which hands its callback out as `write` and counts
 * the open watches in `watching`. Fake timers step through the 250 ms window.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {TableVersions} from './table-versions';

let write: (tableName: string) => void;
let watching: number;
let versions: TableVersions;

beforeEach(() => {
  vi.useFakeTimers();
  watching = 0;
  versions = new TableVersions(onChange => {
    watching += 1;
    write = tableName => onChange({tableName});
    return () => {
      watching -= 1;
    };
  });
});

afterEach(() => {
  vi.useRealTimers();
});

it('counts a burst of changes once, a quarter of a second after it began', () => {
  const listener = vi.fn();
  versions.subscribe(listener);
  write('brigade_links');
  vi.advanceTimersByTime(100);
  write('brigade_links');
  write('objects');
  // 100 + 149 = 249 ms after the first write; the later writes did not restart the timer.
  vi.advanceTimersByTime(149);
  expect(versions.of(['brigade_links'])).toBe(0);
  vi.advanceTimersByTime(1);
  expect(versions.of(['brigade_links'])).toBe(1);
  // The sum is 1 + 1 + 0, as a table without changes counts as 0.
  expect(versions.of(['brigade_links', 'objects', 'materials'])).toBe(2);
  expect(listener).toHaveBeenCalledOnce();
});

it('watches the database only while somebody reads, and keeps its counts', () => {
  const leave = versions.subscribe(() => {});
  const leaveToo = versions.subscribe(() => {});
  expect(watching).toBe(1);
  write('objects');
  leave();
  leaveToo();
  expect(watching).toBe(0);
  // The timer outlives the readers, so the first write is still counted and makes one of the 2
  // below.
  vi.advanceTimersByTime(250);
  versions.subscribe(() => {});
  write('objects');
  vi.advanceTimersByTime(250);
  expect(versions.of(['objects'])).toBe(2);
});
