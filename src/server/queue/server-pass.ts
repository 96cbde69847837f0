import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {Listeners} from '#/domain/waiting/listeners';
import {SingleFlight} from '#/domain/waiting/single-flight';
import type {Job, QueueCounts} from '#/ledger/jobs/jobs';
import {nextRetryAt, queueCounts, recoverStuckJobs} from '#/ledger/jobs/jobs';
import type {KeloClient} from '#/server/client/kelo-client';
import type {FileRef} from '#/server/client/requests';
import {claimDataId, refreshAccount} from '#/server/identity/account-refresh';
import {syncAiConsent} from '#/server/identity/ai-consent';
import {syncContent} from './content-sync';
import {processQueue} from './process-queue';

/** What later rooms owe the server: the start hands it in. */
export interface PassSteps {
  /** What is to be made of an answer before anybody sees it. */
  sortAnswer(tx: Database, jobId: string, deps: ServiceDeps): void;
  flushLinkRevocations(db: Database, client: KeloClient): Promise<unknown>;
  pendingLinkRevocations(db: Database): number;
  flushFeedbackDraft(
    db: Database,
    client: KeloClient,
    deps: ServiceDeps,
    imageExists: (uri: string) => boolean,
  ): Promise<unknown>;
}

interface PassSetting {
  db: Database;
  client: KeloClient;
  deps: ServiceDeps;
  fileExists: (uri: string) => boolean;
  /** Gives the way to call the timer off. */
  setTimer: (fire: () => void, delayMs: number) => () => void;
}

const ACCOUNT_REFRESH_MS = 60_000;
const REVOCATION_RETRY_MS = 60_000;
/** A timer may fire a little early, and would find nothing due. */
const TIMER_MARGIN_MS = 500;
const LEAST_DELAY_MS = 1000;
/** Without a network or the consent a job stays overdue, and each try for it costs battery. */
const LEAST_DELAY_WHEN_STOPPED_MS = 60_000;
/** A phone on a line too weak for its jobs never hears that the network is back. */
const OFFLINE_RETRY_MS = 300_000;
const LONGEST_DELAY_MS = 21_600_000;

const VOICE = {name: 'voice.m4a', type: 'audio/mp4'};
const UPLOADS: Record<Job['kind'], Omit<FileRef, 'uri'>> = {
  voice_output: VOICE,
  receipt: {name: 'receipt.jpg', type: 'image/jpeg'},
  voice_receipt: VOICE,
  report_text: {name: 'report.json', type: 'application/json'},
};

export function fileRef(uri: string, kind: Job['kind']): FileRef {
  return {uri, ...UPLOADS[kind]};
}

/** Does all that the app owes the server in the background, and comes back when a wait is over. */
export class ServerPass {
  private steps: PassSteps | undefined;
  private counts: QueueCounts = {waiting: 0, limited: 0, ready: 0, failed: 0};
  private readonly listeners = new Listeners();
  private contentSynced = false;
  private accountRefreshedAt = -Infinity;
  private wasOffline = false;
  private lacksConsent = false;
  private callOffRetry: (() => void) | undefined;

  private readonly flight = new SingleFlight({
    pass: () => this.pass(),
    failed: error => console.warn('очередь LLM:', error),
    landed: () => {
      this.refreshCounts();
      this.scheduleRetry();
    },
  });

  constructor(private readonly setting: PassSetting) {}

  /** During a run it asks for one more pass, and waits for that too. Never fails. */
  readonly run = this.flight.run;

  /** The first run of a process. */
  start(steps: PassSteps): Promise<void> {
    this.steps = steps;
    recoverStuckJobs(this.setting.db, this.setting.deps);
    return this.run();
  }

  /** The counts as they were last published. */
  readonly snapshot = (): QueueCounts => this.counts;

  readonly subscribe = this.listeners.add;

  readonly refreshCounts = (): void => {
    this.counts = queueCounts(this.setting.db);
    this.listeners.tell();
  };

  /** Gives false without a network: a further pass would not find one either. */
  private async pass(): Promise<boolean> {
    const {db, client, deps, fileExists} = this.setting;
    this.refreshCounts();
    await this.steps?.flushLinkRevocations(db, client);
    await syncAiConsent(
      (event, version) => client.authConsent('ai_processing', version, event),
      db,
      deps,
    );
    const env = {
      ...deps,
      nowMs: () => this.nowMs(),
      fileRef,
      fileExists,
      answered: (tx: Database, jobId: string) => this.steps?.sortAnswer(tx, jobId, deps),
      tried: this.refreshCounts,
    };
    const {offline, consent} = await processQueue(db, client, env);
    this.wasOffline = offline;
    this.lacksConsent = consent;
    // A line too weak for photos may still carry the rest.
    if (offline) {
      if (!(await this.refreshAccount())) return false;
      this.accountRefreshedAt = this.nowMs();
    }
    await this.syncContentOnce();
    await this.refreshAccountWhenDue();
    await claimDataId(db, client, deps);
    await this.steps?.flushFeedbackDraft(db, client, deps, fileExists);
    return true;
  }

  private async syncContentOnce(): Promise<void> {
    if (this.contentSynced) return;
    const {db, client, deps} = this.setting;
    try {
      await syncContent(db, client, deps);
      this.contentSynced = true;
    } catch {
      // The phone's own packs serve until the next pass.
    }
  }

  private async refreshAccountWhenDue(): Promise<void> {
    const now = this.nowMs();
    if (now - this.accountRefreshedAt < ACCOUNT_REFRESH_MS) return;
    this.accountRefreshedAt = now;
    await this.refreshAccount();
  }

  /** False when no answer came. */
  private async refreshAccount(): Promise<boolean> {
    const {db, client, deps} = this.setting;
    return (await refreshAccount(db, client, deps)) !== null;
  }

  private scheduleRetry(): void {
    const {db, setTimer} = this.setting;
    this.callOffRetry?.();
    this.callOffRetry = undefined;
    const now = this.nowMs();
    const revocationsWait = (this.steps?.pendingLinkRevocations(db) ?? 0) > 0;
    const dueAt = Math.min(
      nextRetryAt(db) ?? Infinity,
      revocationsWait ? now + REVOCATION_RETRY_MS : Infinity,
      this.wasOffline ? now + OFFLINE_RETRY_MS : Infinity,
    );
    if (dueAt === Infinity) return;
    const wasStopped = this.wasOffline || this.lacksConsent;
    const least = wasStopped ? LEAST_DELAY_WHEN_STOPPED_MS : LEAST_DELAY_MS;
    const delay = Math.min(Math.max(dueAt - now + TIMER_MARGIN_MS, least), LONGEST_DELAY_MS);
    this.callOffRetry = setTimer(() => void this.run(), delay);
  }

  private nowMs(): number {
    return Date.parse(this.setting.deps.now());
  }
}
