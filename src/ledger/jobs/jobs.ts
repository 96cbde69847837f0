import type {SQL} from 'drizzle-orm';
import {and, asc, eq, inArray, isNull, sql} from 'drizzle-orm';
import {addRow} from '#/db/add-row';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive, findRow} from '#/db/find-row';
import {llmJobs} from '#/db/schema/records';
import {storedJson} from '#/db/stored-json';
import type {LlmJobStatus} from '#/domain';
import {bookDay, groupBy} from '#/domain';
import {crewRefusal} from '#/ledger/crews/guards';
import {brigadeLink} from '#/ledger/crews/links';
import {putInTrash} from '#/ledger/trash/trash';

/** A recording, a document or a receipt code that the server recognises. */
export type Job = typeof llmJobs.$inferSelect;

interface JobTarget {
  /** Where the result goes. */
  object_id: string | null;
  /** What the server is told about the books, as they were at the moment of capture. */
  ctx: unknown;
}

export interface VoiceOutputContext extends JobTarget {
  kind: 'voice_output';
  /** The owner's object, when a crew member dictated on it. */
  team?: {space: string; object_id: string};
  /** How he called an object that nobody knows; until the user has chosen one, it stands on another. */
  unknown_site?: string;
}

interface ReceiptContext extends JobTarget {
  kind: 'receipt';
  /** Further photos of the document, after the job's own file. */
  extra_uris?: string[];
  file?: 'pdf';
  /** The text of its fiscal code. The tax service is asked for it where the job has no file of its own. */
  qr?: string;
}

interface VoiceReceiptContext extends JobTarget {
  kind: 'voice_receipt';
}

export type JobContext = VoiceOutputContext | ReceiptContext | VoiceReceiptContext;

export interface QueueCounts {
  waiting: number;
  /** Those of the waiting that a usage limit holds back. */
  limited: number;
  ready: number;
  failed: number;
}

/** Counted failures after which a job is given up. */
export const MAX_ATTEMPTS = 3;
/** The wait after the first counted failure; each further one doubles it. */
export const BACKOFF_BASE_MS = 30_000;
export const MAX_RECEIPT_PHOTOS = 8;
/** The wait after a usage limit that names no day on which it ends. */
export const QUOTA_RECHECK_MS = 1_800_000;

export function enqueueJob(
  db: Database,
  {payload_uri, context}: {payload_uri: string | null; context: JobContext},
  deps: ServiceDeps,
): string {
  const job = {kind: context.kind, payload_uri, context_json: JSON.stringify(context)};
  return addRow(db, llmJobs, job, deps);
}

/** What was read with another recording, and told at the same moment. */
export function addReadJob(
  db: Database,
  {created_at}: Pick<Job, 'created_at'>,
  context: JobContext,
  result: unknown,
  deps: ServiceDeps,
): Job {
  const read = {status: 'done', result_json: JSON.stringify(result)} as const;
  const job = {created_at, kind: context.kind, context_json: JSON.stringify(context), ...read};
  return getJob(db, addRow(db, llmJobs, job, deps))!;
}

/** Consumed jobs too. */
export function getJob(db: Database, jobId: string): Job | null {
  return findRow(db, llmJobs, jobId) ?? null;
}

export const liveJob = (db: Database, jobId: string): Job | null => findLive(db, llmJobs, jobId);

/** The oldest first. */
export function listJobs(db: Database, statuses?: readonly LlmJobStatus[], are?: SQL): Job[] {
  return db
    .select()
    .from(llmJobs)
    .where(and(isNull(llmJobs.deleted_at), are, statuses && inArray(llmJobs.status, [...statuses])))
    .orderBy(asc(llmJobs.created_at))
    .all();
}

/**
 * The waiting jobs in the order in which they are sent. What a bad line refused comes last, the least
 * recently tried first: a job that never gets through holds up no other.
 */
export function jobsToSend(db: Database): Job[] {
  const refused = (job: Job) => job.error_kind === 'network';
  const jobs = listJobs(db, ['pending']);
  return [
    ...jobs.filter(job => !refused(job)),
    ...jobs.filter(refused).sort((a, b) => Date.parse(a.updated_at) - Date.parse(b.updated_at)),
  ];
}

/** Jobs that bring material in, photographed or dictated. */
export const IS_RECEIPT = inArray(llmJobs.kind, ['receipt', 'voice_receipt']);

export const liveReceipts = (db: Database): Job[] => listJobs(db, undefined, IS_RECEIPT);

const CONTEXT_KINDS: readonly unknown[] = ['voice_output', 'receipt', 'voice_receipt'];

/** Null for a damaged context. */
export function jobContext(job: Pick<Job, 'context_json'>): JobContext | null {
  const context = storedJson(job.context_json) as JobContext | null;
  return CONTEXT_KINDS.includes(context?.kind) ? context : null;
}

/** What was said, of a dictation that isn't read yet. */
export function unreadRecording(job: Job | null): string | null {
  const isDictated = job?.kind === 'voice_output' || job?.kind === 'voice_receipt';
  return isDictated && job.status !== 'done' && !job.deleted_at ? job.payload_uri : null;
}

/** The owner's object of a job that becomes a draft for him, and no record of the user's books. */
export function jobCrew(job: Pick<Job, 'context_json'>): VoiceOutputContext['team'] | null {
  const context = jobContext(job);
  return (context?.kind === 'voice_output' && context.team) || null;
}

/** Of this place, or not assigned to any yet. */
export const waitingReceipts = (db: Database, place: string | null = null): Job[] =>
  liveReceipts(db).filter(({context_json}) => {
    const context = storedJson(context_json || '{}') as Partial<JobTarget> | null;
    return context && (context.object_id ?? place) === place;
  });

/** The days dictated for the object that nobody has booked yet. */
export const waitingDays = (
  db: Database,
  objectId: string,
  statuses?: readonly LlmJobStatus[],
): Job[] =>
  listJobs(db, statuses, eq(llmJobs.kind, 'voice_output')).filter(
    job => jobContext(job)?.object_id === objectId && !jobCrew(job),
  );

/** Those that aren't even read. */
export const unheardDays = (db: Database, objectId: string): Job[] =>
  waitingDays(db, objectId, ['pending', 'processing', 'failed']);

/** The label was photographed, which names no price: nothing that it brought has a paper yet. */
export function isPackage(job: Job): boolean {
  const context = jobContext(job);
  const told = context?.ctx as {mode?: unknown} | null | undefined;
  return context?.kind === 'receipt' && told?.mode === 'package';
}

/** The day on which it was said or photographed: without a network the answer may come days later. */
export function capturedOn(job: Pick<Job, 'context_json' | 'created_at'>): string {
  const told = jobContext(job)?.ctx as {today?: string} | null | undefined;
  return told?.today ?? bookDay(job.created_at);
}

/** The day that is named in it, unless that was misread: none is later than the capture. */
export function namedDay(named: string | null | undefined, captured: string): string {
  return named && named <= captured ? named : captured;
}

export function jobFiles(job: Pick<Job, 'context_json' | 'payload_uri'>): string[] {
  const context = jobContext(job);
  const further = context?.kind === 'receipt' ? (context.extra_uris ?? []) : [];
  return [job.payload_uri, ...further].flatMap(uri => uri || []);
}

export function jobResult(job: Pick<Job, 'status' | 'result_json'>): unknown {
  return job.status === 'done' ? storedJson(job.result_json) : null;
}

/** Keeps the half-edited form in which the result is being confirmed. */
export function saveJobDraft(db: Database, jobId: string, form: unknown, deps: ServiceDeps): void {
  updateJob(db, jobId, {draft_json: JSON.stringify(form)}, deps);
}

export function jobDraft<Form>(
  job: Pick<Job, 'draft_json'>,
  check: (form: unknown) => form is Form,
): Form | null {
  const form = storedJson(job.draft_json);
  return form !== null && check(form) ? form : null;
}

function updateJob(db: Database, jobId: string, values: Partial<Job>, deps: ServiceDeps): void {
  changeRow(db, llmJobs, jobId, {...values, updated_at: deps.now()});
}

const FRESH = {
  status: 'pending',
  attempts: 0,
  error: null,
  error_kind: null,
  draft_json: null,
} as const;

/** Adds a page to a document, which is then recognised anew. */
export function addReceiptPhoto(db: Database, jobId: string, uri: string, deps: ServiceDeps): void {
  const job = liveJob(db, jobId);
  const context = job && jobContext(job);
  if (!job || context?.kind !== 'receipt') {
    throw new DomainError('Чек уже проведён или отброшен');
  }
  if (jobFiles(job).length >= MAX_RECEIPT_PHOTOS) {
    throw new DomainError(`Не больше ${MAX_RECEIPT_PHOTOS} фото на один документ`);
  }
  const extra_uris = [...(context.extra_uris ?? []), uri];
  const context_json = JSON.stringify({...context, extra_uris});
  updateJob(db, jobId, {...FRESH, context_json, result_json: null}, deps);
}

/** What is recognised of the same breath and isn't booked yet. */
export const toldTogether = (db: Database, {id, kind, created_at}: Job): Job[] =>
  listJobs(db, ['done']).filter(
    job => job.kind === kind && job.created_at === created_at && job.id !== id,
  );

/** What he told of by the days that he has `named`, the first day first. */
export function byToldDay<Line>(
  job: Job,
  lines: readonly Line[],
  named: (line: Line) => string | null | undefined,
): [day: string, lines: Line[]][] {
  const saidOn = capturedOn(job);
  const days = groupBy(lines, line => namedDay(named(line), saidOn));
  return [...days].sort(([a], [b]) => (a < b ? -1 : 1));
}

/** Each part of its answer becomes a job of its own, told at the same moment; the first keeps the recording. */
export function splitJob(
  db: Database,
  {id, ...job}: Job,
  parts: readonly (Pick<VoiceOutputContext, 'object_id' | 'unknown_site'> & {result: unknown})[],
  deps: ServiceDeps,
): void {
  parts.forEach(({result, ...place}, index) => {
    // What the server was told of the books has served.
    const ctx = {today: capturedOn(job)};
    const context_json = JSON.stringify({...jobContext(job), ...place, ctx});
    const part = {context_json, result_json: JSON.stringify(result)};
    if (index === 0) updateJob(db, id, part, deps);
    else addRow(db, llmJobs, {...job, payload_uri: null, ...part}, deps);
  });
}

/** Takes a job to another place; the form of a receipt goes along with all that was corrected in it. */
export function redirectJob(db: Database, jobId: string, place: string | null): void {
  const {context_json, draft_json} = llmJobs;
  // Not stamped: the corrections are as old as they were.
  changeRow(db, llmJobs, jobId, {
    context_json: sql`json_remove(json_set(${context_json}, '$.object_id', ${place}), '$.unknown_site')`,
    draft_json: sql`json_set(${draft_json}, '$.place', ${place})`,
  });
}

/**
 * Books what the job holds, once: a second screen that has it open is refused. `rest` is the form for what is
 * still to be booked of it.
 */
export function confirmJob<Result>(
  db: Database,
  jobId: string,
  write: (tx: Database) => Result,
  deps: ServiceDeps,
  rest: unknown = null,
): Result {
  return db.transaction(tx => {
    if (liveJob(tx, jobId)?.status !== 'done') {
      throw new DomainError('Эта запись уже проведена или отброшена');
    }
    const result = write(tx);
    if (rest) saveJobDraft(tx, jobId, rest, deps);
    else consumeJob(tx, jobId, deps);
    return result;
  });
}

/** The text of the fiscal code that is known of a receipt. */
export function fiscalCode(job: Pick<Job, 'context_json'> | null): string | null {
  const context = job && jobContext(job);
  return (context?.kind === 'receipt' && context.qr) || null;
}

/** The jobs that these records were made from, by their answers: most are booked by now. */
export function jobsAnswered(db: Database, records: readonly {llm_raw: string | null}[]) {
  const answers = records.flatMap(({llm_raw}) => llm_raw ?? []);
  const jobs = db.select().from(llmJobs).where(inArray(llmJobs.result_json, answers)).all();
  return groupBy(jobs, job => job.result_json);
}

/** When the record of a `day` was told, if it was: several days told in the same words may have been answered alike. */
export function whenTold(
  jobs: ReturnType<typeof jobsAnswered>,
  llm_raw: string | null,
  day: string,
): string | undefined {
  const told = jobs.get(llm_raw);
  const ofDay = told?.filter(job => capturedOn(job) === day).at(-1);
  return (ofDay ?? told?.at(-1))?.created_at;
}

/** The caller removes the job's files. */
export function consumeJob(db: Database, jobId: string, deps: ServiceDeps): void {
  deleteLive(db, llmJobs, eq(llmJobs.id, jobId), deps.now());
}

/** Its files stay: it can be brought back from the trash, unless it was booked. */
export function discardJob(db: Database, jobId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    if (!liveJob(tx, jobId)) return;
    consumeJob(tx, jobId, deps);
    putInTrash(tx, 'job', jobId, deps);
  });
}

/** Leaves a job alone that was recognised meanwhile. Gives the files, which another job takes or the caller deletes. */
export function dropUnreadJob(db: Database, jobId: string, deps: ServiceDeps): string[] {
  const job = liveJob(db, jobId);
  if (!job || job.status === 'done') return [];
  consumeJob(db, jobId, deps);
  return jobFiles(job);
}

/** Brings back a discarded one; what wasn't read by then is sent anew. */
export function reviveJob(db: Database, jobId: string, deps: ServiceDeps): string {
  const isRead = getJob(db, jobId)?.status === 'done';
  updateJob(db, jobId, {...(!isRead && FRESH), deleted_at: null}, deps);
  return jobId;
}

export function retryJob(db: Database, jobId: string, deps: ServiceDeps): void {
  updateJob(db, jobId, {...FRESH, wait_until: null}, deps);
}

/** Lets all go at once that wait for a while after an error, or for the end of a limit. */
export function endWaits(db: Database, deps: ServiceDeps): void {
  const now = Date.parse(deps.now());
  const held = listJobs(db, ['pending']).filter(job => !isDue(job, now));
  for (const {id} of held) retryJob(db, id, deps);
}

const isBeingSent = and(eq(llmJobs.status, 'processing'), isNull(llmJobs.deleted_at));

/** Jobs whose request was cut off by the end of the process wait again. */
export function recoverStuckJobs(db: Database, deps: ServiceDeps): number {
  return db
    .update(llmJobs)
    .set({status: 'pending', updated_at: deps.now()})
    .where(isBeingSent)
    .run().changes;
}

export function queueCounts(db: Database): QueueCounts {
  const jobs = db
    .select({status: llmJobs.status, wait_until: llmJobs.wait_until})
    .from(llmJobs)
    .where(isNull(llmJobs.deleted_at))
    .all();
  const count = (is: (job: (typeof jobs)[number]) => boolean) => jobs.filter(is).length;
  return {
    waiting: count(job => job.status === 'pending' || job.status === 'processing'),
    limited: count(job => job.status === 'pending' && job.wait_until !== null),
    ready: count(job => job.status === 'done'),
    failed: count(job => job.status === 'failed'),
  };
}

export function isBareDate(waitUntil: string): boolean {
  return waitUntil.length === 10;
}

/** A bare date is the start of that day in Moscow, where the server counts its days. */
export function waitUntilMs(text: string): number {
  return Date.parse(isBareDate(text) ? `${text}T00:00:00+03:00` : text);
}

type Waiting = Pick<Job, 'wait_until' | 'attempts' | 'updated_at'>;

/** When a pending job becomes due; null for one that is due at once. */
function dueAt({wait_until, attempts, updated_at}: Waiting): number | null {
  if (wait_until) return waitUntilMs(wait_until);
  return attempts === 0 ? null : Date.parse(updated_at) + BACKOFF_BASE_MS * 2 ** (attempts - 1);
}

export function isDue(job: Waiting, nowMs: number): boolean {
  // It failed by a clock that has been put right since, and so would the end of its wait be.
  if (Date.parse(job.updated_at) > nowMs) return true;
  const due = dueAt(job);
  return due === null || due <= nowMs;
}

/** Marks a job as being sent and gives it as it is now; null unless it waits and is due. */
export function takeJob(db: Database, jobId: string, nowMs: number): Job | null {
  const job = liveJob(db, jobId);
  if (job?.status !== 'pending' || !isDue(job, nowMs)) return null;
  // Not stamped: the back-off counts from the last failure.
  changeRow(db, llmJobs, jobId, {status: 'processing'});
  return {...job, status: 'processing'};
}

export interface JobOutcome extends Partial<
  Pick<Job, 'attempts' | 'error' | 'error_kind' | 'result_json' | 'updated_at' | 'wait_until'>
> {
  status: Exclude<LlmJobStatus, 'processing'>;
}

/** False, and nothing written, when the job was discarded or changed while its request was out. */
export function settleJob(db: Database, jobId: string, outcome: JobOutcome): boolean {
  return (
    db
      .update(llmJobs)
      .set(outcome)
      .where(and(eq(llmJobs.id, jobId), isBeingSent))
      .run().changes > 0
  );
}

/** The earliest moment at which a job that has to wait becomes due; it may have passed. */
export function nextRetryAt(db: Database): number | null {
  const moments = listJobs(db, ['pending'])
    .map(dueAt)
    .filter(moment => moment !== null);
  return moments.length === 0 ? null : Math.min(...moments);
}

/** A job on an owner's object is recognised on the owner's account. */
export function jobOptions(db: Database, job: Job): {razuObject: string} | undefined {
  const link = brigadeLink(db, jobContext(job)?.object_id);
  if (!link || crewRefusal(db, null, link.object_id)) return undefined;
  return {razuObject: `${link.space}:${link.owner_object_id}`};
}
