import type {Database} from '#/db/database';
import {SerialChain} from '#/domain/waiting/serial-chain';
import {sessionChanged} from '#/server/client/sessions';
import {authStampOf} from '#/server/identity/account-store';
import {openAllForTeam, unsharedObjectIds} from '#/sync/capture/opening';
import {hasPulled, readTeamState, teamSyncNeeded, writeTeamState} from '#/sync/capture/state';
import {noteFirstPull} from '#/sync/pass/pull/first-pull';
import {ClashError} from '#/sync/pass/pull/remote-rows';
import {
  errorStatus,
  errorText,
  failureReason,
  isBackingOff,
  isPermanentTeamError,
  teamBackoffMs,
} from './failures';
import type {ChangesApi, FileLayer} from './run-parts';
import type {TeamSyncSummary} from './runner';
import {TeamSyncRunner} from './runner';
import type {SpacesApi} from './space';
import type {StepDeps} from './step-store';
import {StepStore} from './step-store';
import {
  ANOTHERS_BOOKS,
  claimTeamSpace,
  ensureTeamSpace,
  isEmptied,
  releaseSpace,
  resetLostSpace,
} from './space';

interface TeamSyncApi extends SpacesApi, ChangesApi {
  status(): Promise<{account_id: number | null}>;
}

interface TeamSyncDeps extends StepDeps {
  files: FileLayer;
}

export type TeamSyncOutcome =
  | {kind: 'idle'}
  | {kind: 'waiting'; retryAt: string}
  | {kind: 'conflict'; reason: string}
  | {kind: 'retry'; retryAt: string; reason: string}
  | {kind: 'done'; result: TeamSyncSummary; restored?: true};

/** Another account was refused, or a request outlived its session: neither holds up the books' own account. */
const OF_EARLIER_SESSION: readonly (string | null)[] = [ANOTHERS_BOOKS, sessionChanged().message];

const chains = new WeakMap<Database, SerialChain>();

/**
 * One step of the owner's sync; it waits for those asked for before it. It fails only when the
 * database does. `api` and the files must be bound to the account, not to whoever is signed in.
 */
export function syncTeam(
  db: Database,
  api: TeamSyncApi,
  account: number,
  deps: TeamSyncDeps,
  clearConflict = false,
): Promise<TeamSyncOutcome> {
  const chain = chains.get(db) ?? new SerialChain();
  chains.set(db, chain);
  return chain.run(() => new SyncStep(db, api, account, deps).take(clearConflict));
}

/**
 * For a network that is back: what failed without one goes at once, and if a request that is still out
 * fails yet, its wait is a short one.
 */
export function endTeamWait(db: Database): void {
  const {status, attempts, retry_at} = readTeamState(db);
  if (status === 'ok' && (attempts > 0 || retry_at !== null)) {
    writeTeamState(db, {attempts: 0, retry_at: null});
  }
}

class SyncStep {
  private readonly store: StepStore;
  private readonly stamp: string;
  private runner: TeamSyncRunner | null = null;

  constructor(
    private readonly db: Database,
    private readonly api: TeamSyncApi,
    private readonly account: number,
    private readonly deps: TeamSyncDeps,
  ) {
    this.store = new StepStore(db, deps);
    this.stamp = authStampOf(db);
  }

  async take(clearConflict: boolean): Promise<TeamSyncOutcome> {
    const {db, store} = this;
    // Its own account alone could be told, and whoever else signs in starts on an empty phone.
    if (store.state().account !== this.account && isEmptied(db)) {
      releaseSpace(db);
      store.follow();
      await this.openAll();
    }
    const {account: owner, last_error: failure} = store.state();
    if (owner === this.account && OF_EARLIER_SESSION.includes(failure)) store.markSuccess();
    if (!teamSyncNeeded(db) && !(await this.hasBooksToGet())) return {kind: 'idle'};
    if (clearConflict) store.clearConflict();
    const {status, last_error, retry_at, account, space} = store.state();
    if (status === 'conflict') return {kind: 'conflict', reason: last_error ?? 'нужна сверка'};
    if (retry_at && isBackingOff(Date.parse(retry_at), Date.parse(this.deps.now()))) {
      return {kind: 'waiting', retryAt: retry_at};
    }
    try {
      return await (account === this.account && !space ? this.rebuild() : this.sync(space));
    } catch (error) {
      if (store.isOvertaken()) return {kind: 'idle'};
      throw error;
    }
  }

  /** A phone without an object has nothing to send, but others may have filled the account's space. */
  private async hasBooksToGet(): Promise<boolean> {
    // Objects that wait to be opened bring the next step about.
    if (unsharedObjectIds(this.db).length > 0) return false;
    const {account, space} = this.store.state();
    if (account === this.account) {
      if (space !== null && !hasPulled(this.db)) noteFirstPull(this.db, 0);
      return space !== null;
    }
    // Nothing of the earlier account is left here, as after a start over.
    if (account !== null) {
      releaseSpace(this.db);
      this.store.follow();
    }
    const spaces = await this.api.spaces().catch(() => null);
    if (spaces) noteFirstPull(this.db, spaces.length > 0 ? 0 : null);
    return Boolean(spaces?.length);
  }

  private async sync(space: string | null): Promise<TeamSyncOutcome> {
    try {
      return {kind: 'done', result: await this.run()};
    } catch (error) {
      const verdict =
        space && errorStatus(error) === 404 ? await this.lookFor(space, error) : {error};
      if (verdict !== 'lost') return await this.fail(verdict.error);
    }
    this.store.requireSameBooks();
    resetLostSpace(this.db);
    this.store.follow();
    return this.rebuild();
  }

  private async openAll(): Promise<void> {
    await openAllForTeam(this.db, this.deps, this.store.pause).catch((error: unknown) => {
      this.store.requireSameBooks();
      console.warn('team open all', errorText(error));
    });
  }

  private async rebuild(): Promise<TeamSyncOutcome> {
    await this.openAll();
    try {
      return {kind: 'done', result: await this.run(), restored: true};
    } catch (error) {
      return await this.fail(error);
    }
  }

  private async run(): Promise<TeamSyncSummary> {
    const {db, api, account, store} = this;
    const newId = () => this.deps.newId();
    store.requireSameBooks();
    claimTeamSpace(db, account, newId);
    store.follow();
    await ensureTeamSpace(db, api, account, newId);
    store.follow();
    const {settling} = store.state();
    this.runner = new TeamSyncRunner(store, api, this.deps.files, newId, store.pause, settling);
    const summary = await this.runner.run();
    store.requireSameBooks();
    store.markSuccess();
    return summary;
  }

  /** Another account's device gets the same 404, and a list without the space. */
  private async lookFor(space: string, notFound: unknown): Promise<'lost' | {error: unknown}> {
    this.store.requireSameBooks();
    const listed = await this.api.spaces().catch(() => null);
    if (!listed || listed.some(({id}) => id === space)) return {error: notFound};
    const error = await this.saidToUs(notFound);
    return error === notFound ? 'lost' : {error};
  }

  /**
   * The refusal, unless the sign-in has changed or can't be asked after: the server knows of a change before the phone
   * does, whose answer may even be lost.
   */
  private async saidToUs(refusal: unknown): Promise<unknown> {
    try {
      const {account_id} = await this.api.status();
      return account_id === this.account && this.isSameSession() ? refusal : sessionChanged();
    } catch (error) {
      return error;
    }
  }

  private isSameSession(): boolean {
    return authStampOf(this.db) === this.stamp;
  }

  /** What the server told somebody else is no verdict on this account's books. */
  private verdict(failure: unknown): unknown {
    const status = errorStatus(failure);
    if (status === 403) return this.saidToUs(failure);
    return status === null || this.isSameSession() ? failure : sessionChanged();
  }

  private async fail(failure: unknown): Promise<TeamSyncOutcome> {
    const {store} = this;
    const error = await this.verdict(failure);
    const reason = failureReason(error);
    if (isPermanentTeamError(error)) {
      const clash = error instanceof ClashError ? error.record : null;
      store.markConflict(reason, {keepBatch: !this.runner?.batchIsVoid, clash});
      return {kind: 'conflict', reason};
    }
    const delay = teamBackoffMs(store.failuresInRow() + 1);
    const retryAt = new Date(Date.parse(this.deps.now()) + delay).toISOString();
    store.markTransient(reason, retryAt);
    return {kind: 'retry', retryAt, reason};
  }
}
