import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {startedWithin} from '#/domain/waiting/single-pass';
import type {KeloClient} from '#/server/client/kelo-client';
import {hasPulled, teamSpace} from '#/sync/capture/state';
import {errorText} from '#/sync/pass/failures';
import type {TeamPhone} from './team-phone';
import {nowMs} from './team-phone';

interface TailContext {
  db: Database;
  deps: ServiceDeps;
  /** Bound to the owner's account. */
  client: KeloClient;
  space: string;
  applyDeps: TeamPhone['applyDeps'];
  commandDeps: TeamPhone['commandDeps'];
}

export interface TailStep {
  /** Begins the warning when the step fails; the next step runs all the same. */
  name: string;
  /** Whether it fetches what crews have sent, or, from the first pull on, acts on the books and reports. */
  part: 'inbox' | 'apply';
  /** Whether something that the owner has entered waits to be sent: then the step doesn't rest. */
  hasOutgoing?: (db: Database, space: string) => boolean;
  run: (context: TailContext) => Promise<unknown>;
}

type TailPhone = Pick<TeamPhone, 'db' | 'deps' | 'scopedClient' | 'applyDeps' | 'commandDeps'>;
type Part = TailStep['part'];

const EVERY_MS: Record<Part, number> = {inbox: 30_000, apply: 120_000};

/** What follows the owner's push and pull; each part rests for a while after it has run. */
export class OwnerTail {
  private readonly lastStart = new Map<Part, number>();

  constructor(
    private readonly phone: TailPhone,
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

  private async applyApproved(account: number): Promise<void> {
    if (hasPulled(this.phone.db)) await this.runPart('apply', account, false);
  }

  private async runPart(part: Part, account: number, forced: boolean): Promise<void> {
    const {db, deps, scopedClient, applyDeps, commandDeps} = this.phone;
    const space = teamSpace(db);
    const now = nowMs(this.phone);
    if (space === null) return;
    const lastStart = this.lastStart.get(part) ?? -Infinity;
    const isDue = forced || !startedWithin(EVERY_MS[part], lastStart, now);
    const steps = this.steps.filter(
      step => step.part === part && (isDue || step.hasOutgoing?.(db, space)),
    );
    if (isDue) this.lastStart.set(part, now);
    if (steps.length === 0) return;
    const context = {db, deps, client: scopedClient(account), space, applyDeps, commandDeps};
    for (const {name, run} of steps) {
      try {
        await run(context);
      } catch (error) {
        console.warn(name, errorText(error));
      }
    }
  }
}
