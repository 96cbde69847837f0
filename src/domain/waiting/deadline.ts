import type {Timers} from './timers';
import {realTimers} from './timers';

export const TEAM_PASS_DEADLINE_MS = 180_000;

export const DEADLINE_TEXT = 'не дождались сети';

export class TeamDeadlineError extends Error {
  override readonly name = 'TeamDeadlineError';

  constructor() {
    super(DEADLINE_TEXT);
  }
}

/** Gives up waiting after so long. The work goes on, and what it brings late is dropped. */
export function withDeadline<T>(
  work: Promise<T>,
  ms: number,
  timers: Timers = realTimers,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = timers.set(() => reject(new TeamDeadlineError()), ms);
    work.finally(() => timers.clear(timer)).then(resolve, reject);
  });
}
