/*
 * Starts a crew member's sync and runs its steps. Returning to the foreground, regaining the
 * network, a change of session and changes to drafts or reports all lead to one loop, which
 * decides whether a run takes place. The loop calls back here to run the steps or to set a delayed
 * run. Stopping bars new runs and timers but doesn't interrupt a run under way.
 */
import type {Database} from '#/db/database';
import {TimerSlot} from '#/domain/waiting/timers';
import type {KeloClient} from '#/server/client/kelo-client';
import {outgoingReturns} from '#/team/member/handovers/returns';
import {
  hasOutgoingDrafts,
  hasOutgoingReports,
  memberSyncAllowed,
  resetMemberAccount,
} from '#/team/member/membership';
import type {PassContext} from '#/team/member/pass/pass-context';
import {passContext} from '#/team/member/pass/pass-context';
import {TEAM_FOCUS_GAP_MS} from './live-schedule';
import {MemberSyncLoop} from './member-sync-loop';
import type {Stop, TeamPhone} from './team-phone';
import {CHANGE_DELAY_MS, nowMs, onSessionChange} from './team-phone';
import type {UnderWay} from './under-way';

/** A part of a crew member's sync; its failure ends the run. The client is bound to the run's sign-in. */
export type MemberStep = (
  db: Database,
  client: KeloClient,
  context: PassContext,
) => Promise<unknown>;

interface Lasting {
  steps: readonly MemberStep[];
  underWay: UnderWay;
  isHeld: () => boolean;
}

/** A crew member's syncs, whoever is signed in, and all that starts them. */
export class MemberHalf {
  readonly loop: MemberSyncLoop;
  private alive = true;
  private readonly timer = new TimerSlot();
  private readonly stops: Stop[];

  constructor(
    private readonly phone: TeamPhone,
    {steps, underWay, isHeld}: Lasting,
  ) {
    const {db} = phone;
    this.loop = new MemberSyncLoop({
      // This is evaluated at each call, so stopping, a hold or a change in membership takes effect
      // without rebuilding the loop.
      allowed: () => this.alive && !isHeld() && memberSyncAllowed(db),
      outgoing: () =>
        hasOutgoingDrafts(db) || hasOutgoingReports(db) || outgoingReturns(db).length > 0,
      sync: () => underWay.track(this.sync(steps)),
      schedule: delay => this.runAfter(delay, true),
      nowMs: () => nowMs(phone),
    });
    this.stops = [
      phone.onForeground(() => void this.loop.run(false, TEAM_FOCUS_GAP_MS)),
      phone.onOnline(() => void this.loop.runOnline()),
      onSessionChange(phone, () => {
        // The old account's state and the loop's are cleared before the forced run, so that it
        // starts afresh for the new session.
        resetMemberAccount(db);
        this.loop.reset();
        void this.loop.run(true);
      }),
      phone.onChangeOf(['_team_drafts', 'brigade_reports'], () => {
        const delay = this.loop.debounceDelay(CHANGE_DELAY_MS);
        // A null delay means that this change sets no timer.
        if (delay !== null) this.runAfter(delay, false);
      }),
    ];
  }

  stop(): void {
    // The flag falls before the timer is cleared, so a run that ends later can't set a new one
    // through runAfter.
    this.alive = false;
    this.timer.clear();
    this.stops.forEach(stop => stop());
  }

  private runAfter(delayMs: number, forced: boolean): void {
    if (this.alive) this.timer.set(() => this.loop.run(forced), delayMs);
  }

  private async sync(steps: readonly MemberStep[]): Promise<void> {
    const {db, deps, hasFile, sessionClient} = this.phone;
    // One client and one context are made for each run and shared by its steps.
    const client = sessionClient();
    const context = passContext(deps, hasFile);
    // The steps run one after another in the order given, and one that throws keeps the later ones
    // from starting.
    for (const step of steps) await step(db, client, context);
  }
}
