import {messageOf} from '#/domain';

export type RefreshOperations = {
  signedIn: () => boolean;
  /** Team sync. */
  sync: () => Promise<unknown>;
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

  /** `askServer` is the screen's own step. It never fails. */
  run(askServer?: () => Promise<unknown>): Promise<void> {
    this.underWay ??= this.pass(askServer).finally(() => {
      this.underWay = null;
    });
    return this.underWay;
  }

  private async pass(askServer?: () => Promise<unknown>): Promise<void> {
    if (!this.operations.signedIn()) return;
    await Promise.all([
      caught('sync', this.operations.sync),
      askServer && caught('server', askServer),
    ]);
  }
}
