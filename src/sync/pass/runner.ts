import {DomainError} from '#/db/domain-error';
import type {Pause} from '#/domain/waiting/pause';
import {giveWay} from '#/domain/waiting/pause';
import {SharedRun} from '#/domain/waiting/shared-run';
import {isMalformed} from '#/server/errors';
import type {PendingBatch, PushBatch} from '#/server/formats/team-records';
import {BATCH_RECORDS} from '#/server/formats/team-records';
import type {Settles} from '#/sync/capture/state';
import {teamDirtyCount} from '#/sync/capture/state';
import {finishBooked} from '#/sync/pass/copies/booked-since';
import {incomingFor, pull} from '#/sync/pass/pull/pull';
import {Batches} from './batches';
import {errorStatus, failureReason} from './failures';
import type {ChangesApi, FileLayer, RunParts} from './run-parts';
import type {TeamStore} from './store';
import {DAMAGED_BATCH} from './pending-batch';
import {QueueChangedError} from './store';

const BATCHES_OF_RUN = 100;
const TRIES = 3;

/** With these the server says of the batch itself that it will never take it. */
const BATCH_REFUSALS: readonly unknown[] = [400, 409, 413, 422];

export interface TeamSyncSummary {
  /** Outbox rows that are left and not set aside. */
  pending: number;
  quarantined: number;
  /** Another device has changed something. */
  isNews: boolean;
  cursor: number;
}

/** Brings phone and space up to date with each other. Cut short anywhere, the next run goes on. */
export class TeamSyncRunner {
  /** After a failed run: the batch in flight is refused or damaged, and can never arrive. */
  batchIsVoid = false;
  private readonly parts: RunParts;
  private readonly running = new SharedRun<TeamSyncSummary>();

  constructor(
    store: TeamStore,
    api: ChangesApi,
    files: FileLayer,
    newId: () => string,
    pause: Pause = giveWay,
    settles: Settles = false,
  ) {
    this.parts = {store, api, files, newId, pause, settles};
  }

  run(): Promise<TeamSyncSummary> {
    return this.running.join(() => this.runRepeatedly());
  }

  /** Another phone may be quicker between the pull and the push; the next pull tells of any real clash. */
  private async runRepeatedly(): Promise<TeamSyncSummary> {
    for (let triesLeft = TRIES; ; triesLeft--) {
      try {
        return await this.runOnce();
      } catch (error) {
        const isLate = errorStatus(error) === 409 && this.batchIsVoid;
        if (!isLate || triesLeft === 1) throw error;
        this.parts.store.forgetPending();
      }
    }
  }

  private async runOnce(): Promise<TeamSyncSummary> {
    const {store, pause} = this.parts;
    this.batchIsVoid = false;
    const unconfirmed = this.unconfirmed();
    if (unconfirmed) await this.send(unconfirmed.batch);
    const isFirstPull = store.cursor() === 0;
    let isNews = await pull(this.parts);
    await store.pulled(isFirstPull);
    if (store.state().restored) await finishBooked(this.parts);
    store.noteUpToDate();
    const batches = new Batches(this.parts);
    for (let count = 0; count < BATCHES_OF_RUN; count++) {
      const stored = await batches.next();
      if (!stored) break;
      if (this.save(stored)) await this.send(stored.batch);
      // Confirming one full batch and building the next are too much for one stretch.
      if (stored.dirty.length === BATCH_RECORDS) await pause();
    }
    const sentUpTo = store.cursor();
    isNews = (await pull(this.parts)) || isNews;
    // Another phone may have sent its price list in the same moment.
    if (store.cursor() > sentUpTo) await store.pulled(false);
    const quarantined = store.quarantined().length;
    const pending = teamDirtyCount(store.db) - quarantined;
    return {pending, quarantined, isNews, cursor: store.cursor()};
  }

  private unconfirmed(): PendingBatch | undefined {
    try {
      return this.parts.store.pending();
    } catch (error) {
      this.batchIsVoid = error instanceof DomainError || isMalformed(error);
      throw this.batchIsVoid ? new DomainError(failureReason(error, DAMAGED_BATCH)) : error;
    }
  }

  /** False when one of its rows was withdrawn while the files went up. */
  private save(stored: PendingBatch): boolean {
    try {
      this.parts.store.savePending(stored);
      return true;
    } catch (error) {
      if (error instanceof QueueChangedError) return false;
      throw error;
    }
  }

  private async send(batch: PushBatch): Promise<void> {
    const {store, api} = this.parts;
    const answer = await api.push(store.space(), batch).catch((error: unknown) => {
      this.batchIsVoid = BATCH_REFUSALS.includes(errorStatus(error));
      throw error;
    });
    store.acknowledge(answer);
    incomingFor(store).noteRevisions(answer.saved);
  }
}
