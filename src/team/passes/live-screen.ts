import type {TickReason} from './live-schedule';
import {LiveSchedule} from './live-schedule';

export interface LiveReload {
  reload: () => unknown;
  /** When team data have changed, or with every tick of the timer. */
  reloadOn: 'change' | 'timer';
}

export interface LiveSources {
  tick: (reason: TickReason, everyMs: number) => Promise<void>;
  refreshNow: () => Promise<void>;
  onOwnerStart: (listener: () => void) => () => void;
  fingerprint: () => string;
  appActive: () => boolean;
}

/** Keeps a screen with team data fresh while it is in sight, without reading it again for nothing. */
export class LiveScreen {
  readonly schedule: LiveSchedule;
  private seen = '';
  private stopListening = () => {};

  constructor(
    private readonly sources: LiveSources,
    every: number,
    private screen: LiveReload,
  ) {
    this.schedule = new LiveSchedule({
      every,
      appActive: sources.appActive,
      tick: async reason => {
        await sources.tick(reason, every);
        const isStale = this.screen.reloadOn === 'timer' ? reason === 'timer' : this.look();
        if (isStale) await this.screen.reload();
      },
    });
  }

  update(screen: LiveReload): void {
    this.screen = screen;
  }

  /** A screen that gains the focus reads its data by itself. */
  focus(): void {
    this.look();
    this.schedule.focus();
    // At the app's start the account comes after the first tick, which had no pass to wait for.
    this.stopListening = this.sources.onOwnerStart(() => this.schedule.focus());
  }

  blur(): void {
    this.stopListening();
    this.schedule.blur();
  }

  readonly refresh = async (): Promise<void> => {
    await this.sources.refreshNow();
    this.look();
    await this.screen.reload();
  };

  /** Whether team data have changed since the last look. */
  private look(): boolean {
    if (this.screen.reloadOn !== 'change') return false;
    const before = this.seen;
    this.seen = this.sources.fingerprint();
    return this.seen !== before;
  }
}
