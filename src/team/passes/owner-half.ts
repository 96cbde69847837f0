import type {SinglePass} from '#/domain/waiting/single-pass';
import {SharedRun} from '#/domain/waiting/shared-run';
import {TimerSlot} from '#/domain/waiting/timers';
import {openAllForTeam} from '#/sync/capture/opening';
import {readTeamState, teamHasOutgoing} from '#/sync/capture/state';
import type {FileSource} from '#/sync/files/file-intake';
import {FileIntake} from '#/sync/files/file-intake';
import {errorText} from '#/sync/pass/failures';
import {sessionChanged} from '#/server/client/sessions';
import {refreshAccount} from '#/server/identity/account-refresh';
import {RESTORED_TEXT, setTeamNotice} from '#/server/attention/team-notice';
import type {TeamSyncOutcome} from '#/sync/pass/sync-team';
import {endTeamWait, syncTeam} from '#/sync/pass/sync-team';
import {OwnerPassRunner} from './owner-pass-runner';
import type {OwnerTail} from './owner-tail';
import type {Stop, TeamPhone} from './team-phone';
import {CHANGE_DELAY_MS, nowMs} from './team-phone';
import type {UnderWay} from './under-way';

const LEAST_DELAY_MS = 1000;

/** What outlasts a change of account. */
interface Lasting {
  gate: SinglePass;
  tail: OwnerTail;
  underWay: UnderWay;
}

/** The owner's passes for one account, and all that starts them. */
export class OwnerHalf {
  readonly runner: OwnerPassRunner;
  private active = true;
  private readonly tail: OwnerTail;
  private readonly timer = new TimerSlot();
  private readonly files: FileIntake;
  private readonly fetching = new SharedRun<void>();
  private readonly fileTimer = new TimerSlot();
  private readonly stops: Stop[];

  constructor(
    private readonly phone: TeamPhone,
    private readonly account: number,
    {gate, tail, underWay}: Lasting,
  ) {
    this.tail = tail;
    const {db, deps, scopedClient, teamFiles} = phone;
    const source = () => teamFiles(scopedClient(account).razu);
    const files: FileSource = {
      fetch: (id, store) => source().fetch(id, store),
      takeOver: (id, store) => source().takeOver(id, store),
    };
    this.files = new FileIntake(db, account, {...deps, files});
    this.runner = new OwnerPassRunner(gate, {
      active: () => this.active,
      // A full pass always has to ask: also an empty phone may have books to get.
      needed: outgoingOnly => !outgoingOnly || teamHasOutgoing(phone.db),
      // Photos take minutes, and nothing that comes next waits for them.
      head: (clearConflict, more) =>
        underWay
          .track(this.head(clearConflict, more))
          .finally(() => void underWay.track(this.fetchFiles())),
      tail: () => underWay.track(tail.run(account)),
      followUp: outgoingOnly => {
        if (!outgoingOnly || !this.timer.pending) this.runSoon(outgoingOnly);
      },
    });
    this.stops = [
      phone.onForeground(() => {
        tail.makeDue();
        void this.runner.run();
      }),
      phone.onOnline(() => {
        endTeamWait(phone.db);
        void this.runner.run();
      }),
      phone.onChangeOf(['_team_dirty', 'objects'], () => this.runSoon(true)),
      // A new work waits in no outbox: the pass itself puts it there.
      phone.onChangeOf(['work_types'], () => this.runSoon(false)),
    ];
  }

  /** For the user: what another device has deleted goes only once he was told of it. */
  retry(): void {
    const {db} = this.phone;
    const isTold = readTeamState(db).status === 'conflict';
    if (!isTold) endTeamWait(db);
    void this.runner.run(false, isTold);
  }

  stop(): void {
    this.active = false;
    this.timer.clear();
    this.fileTimer.clear();
    this.stops.forEach(stop => stop());
  }

  private fetchFiles(): Promise<void> {
    return this.fetching.join(async () => {
      const wait = await this.files.run().catch((error: unknown) => {
        console.warn('team files', errorText(error));
        return null;
      });
      if (this.active && wait !== null) this.fileTimer.set(() => this.fetchFiles(), wait);
    });
  }

  private runSoon(outgoingOnly: boolean): void {
    this.timer.set(() => this.runner.run(outgoingOnly), CHANGE_DELAY_MS);
  }

  private async head(clearConflict: boolean, more: () => boolean): Promise<boolean> {
    const {db, deps} = this.phone;
    try {
      await openAllForTeam(db, deps);
    } catch (error) {
      console.warn('team open all', errorText(error));
    }
    try {
      let outcome = await this.step(clearConflict);
      while (this.active && outcome.kind === 'done' && more() && teamHasOutgoing(db)) {
        outcome = await this.step(false);
      }
      if (this.active && 'retryAt' in outcome) this.retryAt(outcome.retryAt);
      return outcome.kind !== 'conflict';
    } catch (error) {
      console.warn('team sync', errorText(error));
      return false;
    }
  }

  private async step(clearConflict: boolean): Promise<TeamSyncOutcome> {
    const {db, deps, client, scopedClient, teamFiles} = this.phone;
    // The device's token outlives a sign-out: an unbound client would go on for the next account.
    const api = scopedClient(this.account).razu;
    const outcome = await syncTeam(
      db,
      api,
      this.account,
      {...deps, files: teamFiles(api)},
      clearConflict,
    );
    if ('reason' in outcome) console.warn('team sync', outcome.kind, outcome.reason);
    // Another device may have ended the sign-in: the user is to hear of it now, not with the next look.
    if ('reason' in outcome && outcome.reason === sessionChanged().message) {
      await refreshAccount(db, client, deps);
    }
    // After each step: large books need further ones, which know nothing of the rebuilding.
    if (this.active && outcome.kind === 'done' && outcome.restored) {
      setTeamNotice(db, RESTORED_TEXT, deps);
    }
    // Another device's records may be a crew's: its labour and its material come with them.
    if (outcome.kind === 'done' && outcome.result.isNews) this.tail.makeDue();
    return outcome;
  }

  private retryAt(time: string): void {
    const delay = Math.max(LEAST_DELAY_MS, Date.parse(time) - nowMs(this.phone));
    this.timer.set(() => this.runner.run(), delay);
  }
}
