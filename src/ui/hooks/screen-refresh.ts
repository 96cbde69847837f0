import {messageOf} from '#/domain';

export type RefreshOperations = {
  signedIn: () => boolean;
  /** Team sync. */
  sync: () => Promise<unknown>;
};

export type RefreshSteps = {
  /** The screen's own server step. */
  server?: () => Promise<unknown>;
  reload: () => unknown;
};

async function caught(step: string, run: () => Promise<unknown>): Promise<void> {
  try {
    await run();
  } catch (error) {
    console.warn(`screen refresh ${step}`, messageOf(error));
  }
}

/** The refresh behind a pull: one pass at a time, and a later pull joins the one under way. */
export class ScreenRefresh {
  private underWay: Promise<void> | null = null;

  constructor(private readonly operations: RefreshOperations) {}

  run(steps: RefreshSteps): Promise<void> {
    this.underWay ??= this.pass(steps).finally(() => {
      this.underWay = null;
    });
    return this.underWay;
  }

  private async pass({server, reload}: RefreshSteps): Promise<void> {
    if (this.operations.signedIn()) {
      await Promise.all([caught('sync', this.operations.sync), server && caught('server', server)]);
    }
    await reload();
  }
}
