import type {TickReason} from './live-schedule';
import {LiveSchedule} from './live-schedule';

export interface LiveSources {
  tick: (reason: TickReason, everyMs: number) => Promise<void>;
  refreshNow: () => Promise<void>;
  appActive: () => boolean;
}

/** Has the team sync while a screen is in sight, and the screen ask the server for what the books don't hold. */
export class LiveScreen {
  readonly schedule: LiveSchedule;

  constructor(
    private readonly sources: LiveSources,
    every: number,
    private askServer: () => unknown,
  ) {
    this.schedule = new LiveSchedule({
      every,
      appActive: sources.appActive,
      tick: async reason => {
        await sources.tick(reason, every);
        // A screen that gains the focus asks by itself.
        if (reason === 'timer') await this.askServer();
      },
    });
  }

  update(askServer: () => unknown): void {
    this.askServer = askServer;
  }

  readonly refresh = async (): Promise<void> => {
    await this.sources.refreshNow();
    await this.askServer();
  };
}
