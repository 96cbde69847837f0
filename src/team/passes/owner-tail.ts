import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {startedWithin} from '#/domain/waiting/single-pass';
import type {KeloClient} from '#/server/client/kelo-client';
import {errorText} from '#/team/sync/failures';
import {teamSpace} from '#/team/capture/state';
import type {TeamPhone} from './team-phone';
import {nowMs} from './team-phone';

export interface TailContext {
  db: Database;
  deps: ServiceDeps;
  /** Bound to the owner's account. */
  client: KeloClient;
  space: string;
  applyDeps: TeamPhone['applyDeps'];
}

export interface TailStep {
  /** Begins the warning when the step fails; the next step runs all the same. */
  name: string;
  /** Whether it fetches what crews have sent, or acts on the books and reports to the server. */
  part: 'inbox' | 'apply';
  run: (context: TailContext) => Promise<unknown>;
}

type Part = TailStep['part'];

const EVERY_MS: Record<Part, number> = {inbox: 30_000, apply: 120_000};

/** What follows the owner's push and pull; each part rests for a while after it has run. */
export class OwnerTail {
  private readonly lastStart = new Map<Part, number>();

  constructor(
    private readonly phone: TeamPhone,
    private readonly steps: readonly TailStep[],
  ) {}

  makeDue(): void {
    this.lastStart.clear();
  }

  async run(account: number): Promise<void> {
    await this.refreshInbox(account);
    await this.applyApproved(account);
  }

  refreshInbox(account: number, forced = false): Promise<void> {
    return this.runPart('inbox', account, forced);
  }

  private applyApproved(account: number): Promise<void> {
    return this.runPart('apply', account, false);
  }

  private async runPart(part: Part, account: number, forced: boolean): Promise<void> {
    const {db, deps, scopedClient, applyDeps} = this.phone;
    const space = teamSpace(db);
    const now = nowMs(this.phone);
    const rests = startedWithin(EVERY_MS[part], this.lastStart.get(part) ?? -Infinity, now);
    if (space === null || (rests && !forced)) return;
    this.lastStart.set(part, now);
    const context = {db, deps, client: scopedClient(account), space, applyDeps};
    for (const {name, run} of this.steps.filter(step => step.part === part)) {
      try {
        await run(context);
      } catch (error) {
        console.warn(name, errorText(error));
      }
    }
  }
}
