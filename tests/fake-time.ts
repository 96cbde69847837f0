import {afterEach, beforeEach, vi} from 'vitest';

/** For all tests of a file: timers and the date stand still until `seconds` moves them. */
export function stopTime(): void {
  beforeEach(() => {
    vi.useFakeTimers({
      toFake: ['setTimeout', 'clearTimeout', 'Date'],
      now: new Date('2026-03-10T09:00:00.000Z'),
    });
  });
  afterEach(() => {
    vi.useRealTimers();
  });
}

export async function seconds(count: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(count * 1000);
}

/** Work that ends after so many seconds. */
export function taking(count: number): Promise<void> {
  return new Promise(resolve => setTimeout(resolve, count * 1000));
}
