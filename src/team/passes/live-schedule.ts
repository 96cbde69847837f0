import {TEAM_PASS_DEADLINE_MS, withDeadline} from '#/domain/waiting/deadline';
import type {Timers} from '#/domain/waiting/timers';
import {realTimers, TimerSlot} from '#/domain/waiting/timers';

export const TEAM_LIVE_EVERY_MS = 30_000;
export const TEAM_LIVE_SLOW_MS = 60_000;

/** Going to and fro between screens starts a pass no more often than this. */
export const TEAM_FOCUS_GAP_MS = 15_000;

export type TickReason = 'focus' | 'timer';

interface LiveScheduleDeps {
  tick: (reason: TickReason) => Promise<unknown>;
  appActive: () => boolean;
  every?: number;
  deadline?: number;
  setTimer?: Timers['set'];
  clearTimer?: Timers['clear'];
}

/** Ticks while a screen is in sight. The interval counts from a tick's end, so none pile up. */
export class LiveSchedule {
  private focused = false;
  private readonly timers: Timers;
  private readonly timer: TimerSlot;

  constructor(private readonly deps: LiveScheduleDeps) {
    this.timers = {
      set: deps.setTimer ?? realTimers.set,
      clear: deps.clearTimer ?? realTimers.clear,
    };
    this.timer = new TimerSlot(this.timers);
  }

  get armed(): boolean {
    return this.timer.pending;
  }

  focus(): void {
    this.focused = true;
    void this.kick('focus');
  }

  blur(): void {
    this.focused = false;
    this.timer.clear();
  }

  appState(active: boolean): void {
    if (active) void this.kick('focus');
    else this.timer.clear();
  }

  private get inSight(): boolean {
    return this.focused && this.deps.appActive();
  }

  private async kick(reason: TickReason): Promise<void> {
    const {tick, every = TEAM_LIVE_EVERY_MS, deadline = TEAM_PASS_DEADLINE_MS} = this.deps;
    this.timer.clear();
    if (!this.inSight) return;
    try {
      await withDeadline(tick(reason), deadline, this.timers);
    } catch {
      // The next tick tries again.
    }
    if (this.inSight && !this.armed) this.timer.set(() => this.kick('timer'), every);
  }
}
