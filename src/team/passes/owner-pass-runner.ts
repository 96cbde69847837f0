import type {Pass, SinglePass} from '#/domain/waiting/single-pass';

export interface OwnerPassCallbacks {
  /** Whether the account for which the runner was made is still the phone's. */
  active(): boolean;
  needed(outgoingOnly: boolean): boolean;
  /** Pushes and pulls; `more` tells whether another step was asked for since it was last called. */
  head(clearConflict: boolean, more: () => boolean): Promise<boolean>;
  /** Follows a head that gave true. */
  tail(): Promise<void>;
  /** Asks for a later pass; what asked for a full one may be the network that is back. */
  followUp(outgoingOnly: boolean): void;
}

type OwnerStage = 'idle' | 'head' | 'tail';

/** Folds the requests that come while the owner's pass runs into as few further passes as it can. */
export class OwnerPassRunner {
  private again = false;
  private wantFull = false;
  private stage: OwnerStage = 'idle';
  private passes = 0;

  constructor(
    private readonly gate: SinglePass,
    private readonly host: OwnerPassCallbacks,
  ) {}

  get currentStage(): OwnerStage {
    return this.stage;
  }

  async run(outgoingOnly = false, clearConflict = false): Promise<void> {
    if (!this.host.active()) return;
    if (!this.gate.busy) {
      if (!outgoingOnly) this.wantFull = false;
      return this.gate.run(this.pass(outgoingOnly, clearConflict));
    }
    this.again = true;
    if (!outgoingOnly) this.wantFull = true;
    // An exclusive operation that waited too may take the gate first.
    while (this.again && this.gate.busy) await this.gate.wait();
    return this.resume();
  }

  async live(gapMs: number): Promise<void> {
    if (!this.host.active()) return;
    await this.gate.runAtMost(gapMs, this.pass());
    // The holder may have been an exclusive operation, with a pass waiting behind it.
    while (this.gate.busy) await this.gate.wait();
  }

  /** Ends after a tail that began later than this call. */
  async refresh(): Promise<void> {
    if (!this.host.active()) return;
    if (this.gate.busy) {
      const tailIsToCome = this.stage === 'head';
      await this.gate.wait();
      if (tailIsToCome || !this.host.active()) return;
    }
    await this.gate.run(this.pass());
  }

  /** Takes up a request that no pass did: the holder was given up, or was none of ours. */
  private async resume(): Promise<void> {
    if (!this.again || !this.host.active()) return;
    const outgoingOnly = !this.wantFull;
    this.again = this.wantFull = false;
    await this.gate.run(this.pass(outgoingOnly));
  }

  private pass(outgoingOnly = false, clearConflict = false): Pass {
    return async alive => {
      const number = ++this.passes;
      const isCurrent = () => alive() && number === this.passes;
      try {
        if (this.isNeeded(outgoingOnly)) await this.headAndTail(clearConflict, isCurrent);
      } finally {
        if (isCurrent()) this.end();
      }
    };
  }

  private isNeeded(outgoingOnly: boolean): boolean {
    try {
      return this.host.needed(outgoingOnly);
    } catch {
      return false;
    }
  }

  private async headAndTail(clearConflict: boolean, isCurrent: () => boolean): Promise<void> {
    this.stage = 'head';
    this.again = false;
    const succeeded = await this.host.head(clearConflict, () => isCurrent() && this.takeAgain());
    if (!succeeded || !this.host.active() || !isCurrent()) return;
    this.stage = 'tail';
    await this.host.tail();
  }

  private end(): void {
    this.stage = 'idle';
    if (!this.host.active() || !this.takeAgain()) return;
    const outgoingOnly = !this.wantFull;
    this.wantFull = false;
    this.host.followUp(outgoingOnly);
  }

  private takeAgain(): boolean {
    const {again} = this;
    this.again = false;
    return again;
  }
}
