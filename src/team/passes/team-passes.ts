import {SinglePass} from '#/domain/waiting/single-pass';
import {forgetTeamSync} from '#/sync/pass/step-store';
import {forgetOutcomes} from '#/team/owner/apply/outcomes';
import type {TickReason} from './live-schedule';
import {TEAM_FOCUS_GAP_MS} from './live-schedule';
import type {MemberStep} from './member-half';
import {MemberHalf} from './member-half';
import {OwnerHalf} from './owner-half';
import type {TailStep} from './owner-tail';
import {OwnerTail} from './owner-tail';
import type {Stop, TeamPhone} from './team-phone';
import {nowMs} from './team-phone';
import {UnderWay} from './under-way';

export interface TeamSteps {
  tail: readonly TailStep[];
  member: readonly MemberStep[];
}

/** All team work of one phone: the owner's passes behind their gate, and the member's loop beside it. */
export class TeamPasses {
  private readonly gate: SinglePass;
  private readonly tail: OwnerTail;
  private readonly underWay = new UnderWay();
  private owner: OwnerHalf | null = null;
  private member: MemberHalf | null = null;
  private memberIsHeld = false;

  constructor(
    private readonly phone: TeamPhone,
    private readonly steps: TeamSteps,
  ) {
    this.gate = new SinglePass(() => nowMs(phone));
    this.tail = new OwnerTail(phone, steps.tail);
  }

  startOwner(account: number): Stop {
    const {gate, tail, underWay} = this;
    const half = new OwnerHalf(this.phone, account, {gate, tail, underWay});
    this.owner = half;
    void half.runner.run();
    return () => {
      half.stop();
      if (this.owner === half) this.owner = null;
    };
  }

  startMember(): Stop {
    const half = new MemberHalf(this.phone, {
      steps: this.steps.member,
      underWay: this.underWay,
      isHeld: () => this.memberIsHeld,
    });
    this.member = half;
    this.requestMemberSync();
    return () => {
      half.stop();
      if (this.member === half) this.member = null;
    };
  }

  /** A full pass that first clears a conflict and the wait after a failure. */
  readonly requestTeamRetry = (): void => this.owner?.retry();

  readonly requestMemberSync = (): void => void this.member?.loop.run(true);

  /** The next tail does all it has to, however lately it did. */
  readonly applyNowOnForeground = (): void => this.tail.makeDue();

  readonly refreshOwnerInbox = (account: number, forced = false): Promise<void> =>
    this.underWay.track(this.tail.refreshInbox(account, forced));

  /** For what the owner does by hand and no pass may overlap. */
  readonly teamExclusive = <T>(work: () => T | Promise<T>): Promise<T> => this.gate.exclusive(work);

  readonly refreshTeamNow = async (): Promise<void> => {
    this.applyNowOnForeground();
    await Promise.all([this.owner?.runner.refresh(), this.member?.loop.run(true)]);
  };

  readonly liveTeamTick = async (reason: TickReason, everyMs: number): Promise<void> => {
    const gap = reason === 'focus' ? TEAM_FOCUS_GAP_MS : everyMs;
    await Promise.all([this.owner?.runner.live(gap), this.member?.loop.run(false, gap)]);
  };

  /**
   * Exclusive also of the member's syncs, and of passes that were given up and still run. None of
   * them is waited for longer than its own work takes: an answer may be minutes away.
   */
  readonly whileTeamRests = <T>(work: () => Promise<T>): Promise<T> => {
    const {db, breakOffTeam} = this.phone;
    this.memberIsHeld = true;
    // First, so that the step that is cut short notes no failure.
    forgetTeamSync(db);
    const reconnect = breakOffTeam();
    return this.teamExclusive(async () => {
      try {
        await this.underWay.ended();
        return await work();
      } finally {
        reconnect();
        this.memberIsHeld = false;
        this.requestMemberSync();
        void this.owner?.runner.run();
      }
    });
  };

  readonly teamBooksReplaced = (): void => {
    forgetTeamSync(this.phone.db);
    forgetOutcomes();
    this.applyNowOnForeground();
    void this.owner?.runner.run();
  };
}
