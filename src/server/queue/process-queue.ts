import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {messageOf} from '#/domain';
import type {Job, JobOutcome} from '#/ledger/jobs/jobs';
import {
  fiscalCode,
  jobContext,
  jobFiles,
  jobOptions,
  jobsToSend,
  MAX_ATTEMPTS,
  QUOTA_RECHECK_MS,
  settleJob,
  takeJob,
  waitUntilMs,
} from '#/ledger/jobs/jobs';
import {answerToStore} from '#/ledger/jobs/merged-records';
import type {KeloClient} from '#/server/client/kelo-client';
import type {JobOptions} from '#/server/client/model-calls';
import type {FileRef} from '#/server/client/requests';
import {KeloError} from '#/server/errors';
import type {ReceiptContext} from '#/server/formats/receipts';
import type {VoiceOutputContext} from '#/server/formats/voice';

type RecognitionClient = Pick<
  KeloClient,
  'receipt' | 'receiptFile' | 'receiptQr' | 'voiceOutput' | 'voiceReceipt'
>;

export interface QueueEnvironment extends ServiceDeps {
  nowMs(): number;
  fileRef(uri: string, kind: Job['kind']): FileRef;
  fileExists(uri: string): boolean;
  /** Part of the transaction that stores the answer. */
  answered?(tx: Database, jobId: string): void;
  /** Follows each job that was sent: those behind it may take long. */
  tried?(): void;
}

/** How many jobs ended which way, and what was missing at the run's end. */
interface QueueRun {
  done: number;
  failed: number;
  limited: number;
  /** The last job that was sent met no network. */
  offline: boolean;
  consent: boolean;
}

/** Sends the due jobs one after another. Raises only when the database does. */
export async function processQueue(
  db: Database,
  client: RecognitionClient,
  env: QueueEnvironment,
): Promise<QueueRun> {
  const run = {done: 0, failed: 0, limited: 0, offline: false, consent: false};
  for (const {id} of jobsToSend(db)) {
    const job = takeJob(db, id, env.nowMs());
    if (!job) continue;
    const {outcome, error} = await runOne(job, jobOptions(db, job), client, env).then(
      result => ({outcome: recognised(answerToStore(db, result), env), error: null}),
      (thrown: unknown) => {
        const error = asKeloError(thrown);
        return {outcome: refused(job, error, env), error};
      },
    );
    const isSettled = db.transaction(tx => {
      if (!settleJob(tx, id, outcome)) return false;
      if (outcome.status === 'done') sortAnswer(tx, id, env);
      return true;
    });
    if (isSettled) {
      if (outcome.status !== 'pending') run[outcome.status] += 1;
      else if (error?.kind === 'quota') run.limited += 1;
    }
    env.tried?.();
    // One job may be too much for a line that carries the next; after two the rest would meet the same.
    const isOffline = error?.kind === 'network';
    if (isOffline && run.offline) return run;
    run.offline = isOffline;
    if (error?.kind === 'consent') return {...run, consent: true};
  }
  return run;
}

/** An answer that can't be sorted stands there as it came, and holds up no other. */
function sortAnswer(tx: Database, jobId: string, env: QueueEnvironment): void {
  try {
    tx.transaction(inner => env.answered?.(inner, jobId));
  } catch (error) {
    console.warn('unsorted answer', error);
  }
}

async function runOne(
  job: Job,
  options: JobOptions | undefined,
  client: RecognitionClient,
  env: QueueEnvironment,
): Promise<unknown> {
  const context = jobContext(job);
  if (!context) throw new KeloError('rejected', 'повреждённая задача');
  // It travels as it was stored; the server is the judge of it.
  const ctx = context.ctx as ReceiptContext & VoiceOutputContext;
  const code = job.payload_uri ? null : fiscalCode(job);
  if (code) return client.receiptQr(code, ctx, options);

  const files = jobFiles(job).map(uri => env.fileRef(uri, job.kind));
  const [first] = files;
  if (!first || !files.every(({uri}) => env.fileExists(uri))) {
    throw new KeloError('rejected', 'файл записи не найден');
  }
  if (context.kind === 'voice_output') return client.voiceOutput(first, ctx, options);
  if (context.kind === 'voice_receipt') return client.voiceReceipt(first, ctx, options);
  if (context.file !== 'pdf') return client.receipt(files, ctx, options);
  const pdf = {uri: first.uri, name: 'receipt.pdf', type: 'application/pdf'};
  return client.receiptFile(pdf, ctx, options);
}

function asKeloError(thrown: unknown): KeloError {
  return thrown instanceof KeloError ? thrown : new KeloError('rejected', messageOf(thrown));
}

function recognised(result_json: string, env: QueueEnvironment): JobOutcome {
  const updated_at = env.now();
  return {
    status: 'done',
    result_json,
    error: null,
    error_kind: null,
    wait_until: null,
    updated_at,
  };
}

function refused(job: Job, failure: KeloError, env: QueueEnvironment): JobOutcome {
  const {kind} = failure;
  const why = {error: messageOf(failure), error_kind: kind, updated_at: env.now()};
  if (kind === 'network' || kind === 'consent') return {status: 'pending', ...why};
  if (kind === 'quota') {
    return {status: 'pending', ...why, wait_until: limitEnd(failure, env.nowMs())};
  }
  const attempts = job.attempts + 1;
  return {
    status: failure.retryable && attempts < MAX_ATTEMPTS ? 'pending' : 'failed',
    attempts,
    ...why,
    result_json: failure.raw ?? null,
    // A wait that has passed would make the job due at once, in place of its back-off.
    wait_until: null,
  };
}

function limitEnd({resetsAt}: KeloError, nowMs: number): string {
  return resetsAt && waitUntilMs(resetsAt) > nowMs
    ? resetsAt
    : new Date(nowMs + QUOTA_RECHECK_MS).toISOString();
}
