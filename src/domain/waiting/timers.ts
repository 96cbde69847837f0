export interface Timers {
  set: (fire: () => void, delayMs: number) => unknown;
  clear: (handle: unknown) => void;
}

export const realTimers: Timers = {
  set: (fire, delayMs) => setTimeout(fire, delayMs),
  clear: handle => clearTimeout(handle as ReturnType<typeof setTimeout>),
};

/** Room for one timer: a new one takes the place of the one that is pending. */
export class TimerSlot {
  private timer: {handle: unknown} | null = null;

  constructor(private readonly timers: Timers = realTimers) {}

  get pending(): boolean {
    return this.timer !== null;
  }

  set(fire: () => unknown, delayMs: number): void {
    this.clear();
    const handle = this.timers.set(() => {
      this.timer = null;
      fire();
    }, delayMs);
    this.timer = {handle};
  }

  clear(): void {
    if (this.timer) this.timers.clear(this.timer.handle);
    this.timer = null;
  }
}
