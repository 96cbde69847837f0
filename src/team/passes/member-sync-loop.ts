import {TEAM_PASS_DEADLINE_MS, withDeadline} from '#/domain/waiting/deadline';
import {startedWithin} from '#/domain/waiting/single-pass';
import {errorStatus, isBackingOff, isPermanentTeamError, teamBackoffMs} from '#/sync/pass/failures';

/** The least time between two runs that nothing calls for. */
export const MEMBER_EVERY_MS = 300_000;

interface MemberSyncCallbacks {
  allowed(): boolean;
  /** Whether drafts, reports or returns wait to be sent. */
  outgoing(): boolean;
  sync(): Promise<void>;
  /** A forced run after the delay, in place of the one scheduled before. */
  schedule(delayMs: number): void;
  nowMs(): number;
  deadline?: number;
}

/** When a crew member's phone syncs: one run at a time, with a back-off, and a stop when refused. */
export class MemberSyncLoop {
  private inFlight: Promise<void> | null = null;
  private again = false;
  private stopped = false;
  private attempts = 0;
  private lastStart = -Infinity;
  private retryAt = -Infinity;
  private resets = 0;

  constructor(private readonly host: MemberSyncCallbacks) {}

  get isStopped(): boolean {
    return this.stopped;
  }

  run(forced = false, gapMs = MEMBER_EVERY_MS): Promise<void> {
    if (this.inFlight) {
      if (this.host.outgoing()) this.again = true;
      return this.inFlight;
    }
    if (!this.host.allowed() || !(forced || this.isDue(gapMs))) return Promise.resolve();
    this.lastStart = this.host.nowMs();
    return (this.inFlight = this.pass().finally(() => (this.inFlight = null)));
  }

  /** A network that is back ends the wait that its loss has begun, also for a run that is about to fail. */
  runOnline(): Promise<void> {
    const isWaiting = !this.stopped && this.isBackingOff();
    this.attempts = 0;
    this.retryAt = -Infinity;
    return this.run(isWaiting);
  }

  /** For another account, to which nothing that was learned so far applies. */
  reset(): void {
    this.forgetFailures();
    this.lastStart = -Infinity;
    this.resets++;
  }

  /** Null during a back-off, whose own run a change must not replace. */
  debounceDelay(delayMs: number): number | null {
    return this.isBackingOff() ? null : delayMs;
  }

  private isBackingOff(): boolean {
    return isBackingOff(this.retryAt, this.host.nowMs());
  }

  private isDue(gapMs: number): boolean {
    if (this.stopped || this.isBackingOff()) return false;
    return this.host.outgoing() || !startedWithin(gapMs, this.lastStart, this.host.nowMs());
  }

  private async pass(): Promise<void> {
    const {resets} = this;
    this.again = false;
    try {
      await withDeadline(this.host.sync(), this.host.deadline ?? TEAM_PASS_DEADLINE_MS);
      this.forgetFailures();
    } catch (error) {
      if (resets === this.resets) return this.failed(error);
    }
    // The run that a new account asked for has only joined this one.
    if (this.again || resets !== this.resets) this.host.schedule(0);
  }

  private failed(error: unknown): void {
    if (isPermanentTeamError(error) || errorStatus(error) === 401) {
      this.stopped = true;
      return;
    }
    const delay = teamBackoffMs(++this.attempts);
    this.retryAt = this.host.nowMs() + delay;
    this.host.schedule(delay);
  }

  private forgetFailures(): void {
    this.stopped = false;
    this.attempts = 0;
    this.retryAt = -Infinity;
  }
}
