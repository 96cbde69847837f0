/*
 * Puts jobs and unsent reports into the words that lists and dialogs show. A title is joined from
 * the kind, what has been read of a receipt, the place and the time of creation; a subtitle
 * follows from the status first, and for a job still pending from what holds it up. Only the
 * titles need the database, for the names of places, so jobTitles takes it once and gives back a
 * function for the single jobs.
 */
import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {formatDate, formatRub, inLine, parseFiscalQr} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {fiscalCode, isBareDate, isPackage, jobContext, jobResult} from '#/ledger/jobs/jobs';
import {JOB_KIND_LABEL} from '#/ledger/labels';
import {draftSavedLabel} from '#/ledger/output/draft-pool';
import {objectNames} from '#/ledger/stock/place-names';
import {ReceiptResultSchema} from '#/server/formats/receipts';
import type {UnsentReport} from '#/server/attention/attention';
import {jobWait} from '#/server/queue/job-wait';
import {routeTarget} from '#/team/member/routing/targets';

/**
 * Typed as a Record over the job kinds, so a new kind won't compile until it has a text here.
 */
const UNDER_WAY: Record<Job['kind'], string> = {
  voice_output: 'запись принята, расшифровываю · обычно до минуты',
  receipt: 'документ принят, модель читает позиции и суммы · обычно до минуты',
  voice_receipt: 'запись принята, расшифровываю приход · обычно до минуты',
  report_text: 'отправлено на разбор, обычно до минуты',
};

/**
 * A result that is absent or does not fit the schema gives undefined instead of throwing, so one
 * odd row can't break the whole list.
 */
const readReceipt = (job: Job) => ReceiptResultSchema.safeParse(jobResult(job)).data;

/** As far as it is read, or told by the fiscal code. */
export function receiptSum(job: Job): Money | null {
  // The `||` is deliberate in effect: a total of 0 or null falls back to the sum of the lines, so
  // lines of 1500 and 2500 give 4000. If that is 0 too, the answer is null. The fiscal code counts
  // only when nothing was read.
  const read = readReceipt(job);
  const lines = read?.items.reduce((sum, {amount}) => sum + amount, 0);
  return (read ? read.total || lines : parseFiscalQr(fiscalCode(job) ?? '')?.total) || null;
}

/** What tells one waiting receipt from another: the supplier and the sum, as far as they are read. */
function receiptMarks(job: Job): string[] {
  if (job.kind !== 'receipt' && job.kind !== 'voice_receipt') return [];
  const total = receiptSum(job);
  // Missing marks are dropped, so that they leave no empty place between the separators.
  return [readReceipt(job)?.supplier ?? '', total ? formatRub(total) : ''].filter(Boolean);
}

/** Gives what tells one waiting job from another wherever it is shown: its kind, its place and its time. */
export function jobTitles(db: Database): (job: Job) => string {
  // Read once per jobTitles call; the returned function keeps these names, so a renamed object
  // needs a fresh call.
  const names = objectNames(db, {live: true});
  const placeOf = (job: Job) => {
    const context = jobContext(job);
    // Without an object, a job with a readable context is placed at "склад", unless it is a
    // voice_output. Otherwise the value is falsy and the title goes without a place.
    if (!context?.object_id) return context && context.kind !== 'voice_output' && 'склад';
    const target = routeTarget(db, context.object_id);
    return target?.kind === 'team' ? target.object.name : names.get(context.object_id);
  };
  return job => {
    const label = isPackage(job) ? 'Упаковка' : JOB_KIND_LABEL[job.kind];
    const parts = [label, ...receiptMarks(job), placeOf(job), draftSavedLabel(job.created_at)];
    return inLine(...parts);
  };
}

/** When the usage limit lets the job through. */
function limitEnd(waitUntil: string): string {
  // Any value that is not a bare date gets the same rough "~30 мин"; the actual time in it is not
  // worked out.
  return isBareDate(waitUntil) ? `после ${formatDate(waitUntil)}` : 'через ~30 мин';
}

/**
 * The order of the checks matters: a row may keep its wait_until after its status has moved on,
 * and a job under way must not be said to wait for the limit.
 */
export function jobSubtitle(job: Job, hasConsent: boolean): string {
  const {status, kind, error, wait_until} = job;
  if (status === 'done') return 'нажмите, чтобы проверить и провести';
  if (status === 'failed') return error || 'модель не справилась';
  if (status === 'processing') return UNDER_WAY[kind];
  if (wait_until) return `разберу ${limitEnd(wait_until)} · ручной ввод работает всегда`;
  const wait = jobWait(job, hasConsent);
  if (wait === 'consent')
    return 'сохранено на телефоне · нужно согласие на распознавание - нажмите';
  if (wait === 'server') return `сервер не справился (${error}) · скоро повторю сам`;
  // An error of the consent kind is not told as a failed sending, so such a job reads like one
  // that was just saved.
  return error && job.error_kind !== 'consent'
    ? `не отправилось (${error}) · повторю сам, когда будет связь`
    : 'сохранено на телефоне · отправлю на разбор, как только будет связь';
}

export function reportDraftTexts(
  {objectName, from, to}: UnsentReport,
  billed: Money,
  returned = 'не отправлен',
) {
  // The first five characters of 01.03.2026 are 01.03: the year is cut off.
  const dayAndMonth = (date: string) => formatDate(date).slice(0, 5);
  return {
    title: `${objectName} · ${dayAndMonth(from)} - ${dayAndMonth(to)}`,
    subtitle: `${formatRub(billed)} · ${returned} - нажмите, чтобы продолжить`,
  };
}
