/*
 * Gathers all that waits for the user and boils it down to numbers and one line of text.
 * attentionItems sorts the jobs by status and adds output and report drafts, attentionCounts turns
 * these lists into counts, and attentionChip words the counts. Pending imports are not in this
 * database, so their number is passed in from outside.
 */
import {and, desc, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import type {Period} from '#/domain';
import {plural} from '#/domain';
import {IS_WAITING_DRAFT} from '#/ledger/bills/waiting-drafts';
import type {Job} from '#/ledger/jobs/jobs';
import {listJobs} from '#/ledger/jobs/jobs';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {outputDraftPool} from '#/ledger/output/draft-pool';

/**
 * A report draft with the name of its object, so a list can show it without another query; the
 * period comes from Period.
 */
export interface UnsentReport extends Period {
  id: string;
  objectId: string;
  objectName: string;
  updated_at: string;
}

/** Everything that waits for the user, or for the server on his behalf; jobs with the oldest first. */
interface AttentionItems {
  confirm: Job[];
  limited: Job[];
  processing: Job[];
  queued: Job[];
  failed: Job[];
  outputDrafts: OutputDraftEntry[];
  reportDrafts: UnsentReport[];
}

/**
 * Serves as the zero value and as the source of the AttentionCounts type, so a key added here
 * becomes required in the counts.
 */
export const NO_ATTENTION = {queued: 0, limited: 0, confirm: 0, drafts: 0, failed: 0, imports: 0};

export type AttentionCounts = typeof NO_ATTENTION;

export function attentionItems(db: Database): AttentionItems {
  const jobs = listJobs(db);
  const done = jobs.filter(job => job.status === 'done');
  // Gets the finished jobs already loaded, some of which it turns into output drafts.
  const outputDrafts = outputDraftPool(db, null, done);
  // Drafts of other kinds put false in the set, which equals no job id and so hides nothing.
  const drafted = new Set(outputDrafts.map(draft => draft.kind === 'voice' && draft.jobId));
  const pending = jobs.filter(job => job.status === 'pending');
  // A finished job that became a draft is left out of confirm, otherwise it would count twice.
  // Pending jobs split on wait_until into limited and queued, so none is in both.
  return {
    confirm: done.filter(job => !drafted.has(job.id)),
    limited: pending.filter(job => job.wait_until),
    processing: jobs.filter(job => job.status === 'processing'),
    queued: pending.filter(job => !job.wait_until),
    failed: jobs.filter(job => job.status === 'failed'),
    outputDrafts,
    reportDrafts: allReportDrafts(db),
  };
}

/** The last changed first. */
export function allReportDrafts(db: Database): UnsentReport[] {
  // The inner join brings the object's name and leaves out reports without an object; those of
  // deleted objects go too. The id settles the order of reports changed at the same moment, so it
  // stays the same between reads.
  return db
    .select({
      id: reports.id,
      objectId: objects.id,
      objectName: objects.name,
      from: reports.period_from,
      to: reports.period_to,
      updated_at: reports.updated_at,
    })
    .from(reports)
    .innerJoin(objects, eq(objects.id, reports.object_id))
    .where(and(IS_WAITING_DRAFT, isNull(objects.deleted_at)))
    .orderBy(desc(reports.updated_at), desc(reports.id))
    .all();
}

/**
 * Jobs in processing count as queued, since for the user both wait on the server. Output and
 * report drafts share one number: 1 and 1 give drafts 2.
 */
export function attentionCounts(items: AttentionItems, imports = 0): AttentionCounts {
  return {
    queued: items.queued.length + items.processing.length,
    limited: items.limited.length,
    confirm: items.confirm.length,
    drafts: items.outputDrafts.length + items.reportDrafts.length,
    failed: items.failed.length,
    imports,
  };
}

/**
 * Adds up each key, so a new kind of count enters the total by itself. Queued 2, limited 1,
 * confirm 1, drafts 2, failed 1 and imports 1 make 8.
 */
export function attentionTotal(counts: AttentionCounts): number {
  return Object.values(counts).reduce((sum, count) => sum + count, 0);
}

/**
 * All counts in one line, accented when the user has to act; null when nothing waits. `onClosed` is how much
 * is still to be done on objects that are out of work, `changedBills` how many of the others' bills are to be
 * mended.
 */
export function attentionChip(
  {confirm, drafts, imports, failed, limited, queued}: AttentionCounts,
  onClosed = 0,
  changedBills = 0,
): {text: string; accent: boolean} | null {
  // The order here is the order in the line. A zero count yields false and is filtered out, so no
  // separator is left hanging.
  const parts = [
    confirm > 0 && `${confirm} к подтверждению`,
    drafts > 0 && `${drafts} ${plural(drafts, 'черновик', 'черновика', 'черновиков')}`,
    imports > 0 && 'прайс с ПК',
    failed > 0 && `${failed} не разобрано`,
    limited > 0 && `${limited} ждут лимита`,
    queued > 0 && `${queued} в очереди`,
    changedBills > 0 &&
      `${changedBills} ${plural(changedBills, 'отчёт ждёт', 'отчёта ждут', 'отчётов ждут')} исправления`,
    onClosed > 0 && `${onClosed} на закрытых объектах`,
  ].filter(part => part !== false);
  if (parts.length === 0) return null;
  // Failed, limited and queued jobs do not accent the chip, nor do the two extra numbers. One
  // draft with 2 on closed objects is accented; the 2 alone are not.
  return {text: parts.join(' · '), accent: confirm + drafts + imports > 0};
}
