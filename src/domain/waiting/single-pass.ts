import {messageOf} from '#/domain/error-message';
import {TEAM_PASS_DEADLINE_MS, withDeadline} from './deadline';
import type {Timers} from './timers';
import {realTimers} from './timers';

/** `alive` turns false when the gate has given the pass up: it should then stop by itself. */
export type Pass = (alive: () => boolean) => unknown;

/** A gate that one pass or one exclusive operation holds at a time. Work starts after the call. */
export class SinglePass {
  private holder: Promise<void> | null = null;
  private lastStart = -Infinity;

  constructor(
    private readonly nowMs: () => number,
    private readonly deadline = TEAM_PASS_DEADLINE_MS,
    private readonly timers: Timers = realTimers,
  ) {}

  get busy(): boolean {
    return this.holder !== null;
  }

  /** Until the present holder lets go; another may have taken its place by then. */
  wait(): Promise<void> {
    return this.holder ?? Promise.resolve();
  }

  /** Joins the holder if there is one. A pass never fails, and loses the gate at the deadline. */
  run(work: Pass): Promise<void> {
    if (this.holder) return this.holder;
    this.lastStart = this.nowMs();
    let alive = true;
    const pass = Promise.resolve(() => alive)
      .then(work)
      .catch(warn);
    return this.holdUntil(
      withDeadline(pass, this.deadline, this.timers).catch((late: unknown) => {
        alive = false;
        warn(late);
      }),
    );
  }

  runAtMost(gapMs: number, work: Pass): Promise<void> {
    return startedWithin(gapMs, this.lastStart, this.nowMs()) ? this.wait() : this.run(work);
  }

  /** Keeps the gate until the work ends; only its caller stops waiting at the deadline. */
  async exclusive<T>(work: () => T | Promise<T>): Promise<T> {
    while (this.holder) await this.holder;
    const operation = Promise.resolve().then(work);
    const released = this.holdUntil(operation);
    return withDeadline(
      released.then(() => operation),
      this.deadline,
      this.timers,
    );
  }

  private holdUntil(end: Promise<unknown>): Promise<void> {
    const release = () => {
      this.holder = null;
    };
    return (this.holder = end.then(release, release));
  }
}

/** A start that lies ahead holds nothing back: the phone's clock was set back since. */
export function startedWithin(gapMs: number, start: number, now: number): boolean {
  return now >= start && now - start < gapMs;
}

function warn(error: unknown): void {
  console.warn('team pass', messageOf(error));
}
