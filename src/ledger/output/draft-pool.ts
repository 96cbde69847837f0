import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isRecord, isText, listOf} from '#/db/json-members';
import {storedJson} from '#/db/stored-json';
import type {Money, Quantity} from '#/domain';
import {
  asSaid,
  formatDate,
  formatRub,
  formatTime,
  inQuotes,
  kopecksToInput,
  lineAmount,
  MONEY_TOLERANCE,
  parseQty,
  parseRubles,
  plural,
  roundQty,
  sumKopecks,
  toIsoDate,
} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {
  capturedOn,
  discardJob,
  jobContext,
  jobResult,
  listJobs,
  namedDay,
} from '#/ledger/jobs/jobs';
import {VoiceOutputResultSchema} from '#/ledger/jobs/voice-output-result';
import {getObject} from '#/ledger/objects/objects';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import type {ManualOutputDraft} from './output-drafts';
import {clearManualDraft, readDrafts} from './output-drafts';
import {allSites, siteOfTelling} from './told-site';

interface DraftSummary {
  works: number;
  /** Null when it can't be worked out. */
  total: Money | null;
}

interface DraftOfObject extends DraftSummary {
  key: string;
  objectId: string;
  objectName: string;
  at: string;
  label: string;
  /** On which the work was done; null where what was typed is no date. */
  day: string | null;
  /** Names the payments that are to be entered, once only they are. */
  left?: string;
}

export type OutputDraftEntry =
  | (DraftOfObject & {kind: 'manual'})
  | (DraftOfObject & {
      kind: 'voice';
      jobId: string;
      /** Whether the user has begun to confirm it. */
      started: boolean;
    });

/** Day, month and time on the phone's clock. */
export function draftSavedLabel(at: string): string {
  const moment = new Date(at);
  if (Number.isNaN(moment.getTime())) return '';
  return `${formatDate(toIsoDate(moment)).slice(0, 5)} ${formatTime(at)}`;
}

interface DraftLine {
  qty: Quantity | null;
  price: Money | null;
}

function summaryOf(lines: readonly DraftLine[]): DraftSummary {
  const priced = lines.flatMap(({qty, price}) =>
    qty !== null && qty > 0 && price !== null ? [{qty, price}] : [],
  );
  const isComplete = lines.length > 0 && priced.length === lines.length;
  return {works: lines.length, total: isComplete ? totalOf(priced) : null};
}

function totalOf(lines: readonly {qty: Quantity; price: Money}[]): Money | null {
  try {
    return sumKopecks(lines.map(({qty, price}) => lineAmount(roundQty(qty), price)));
  } catch {
    // A mistyped quantity can come to more than money can hold.
    return null;
  }
}

function pricesOn(db: Database, objectId: string): Map<string | null, Money> {
  return new Map(listObjectPrice(db, objectId).map(line => [line.object_work_id, line.price]));
}

function manualDraftSummary(
  db: Database,
  objectId: string,
  draft: Pick<ManualOutputDraft, 'qty'>,
): DraftSummary {
  const typed = Object.entries(draft.qty).filter(([, qty]) => qty.trim() !== '');
  const prices = pricesOn(db, objectId);
  return summaryOf(
    typed.map(([lineId, qty]) => ({qty: parseQty(qty), price: prices.get(lineId) ?? null})),
  );
}

/**
 * As typed in a dictated draft; a price that nobody has typed is the price list's, as it is now, and so is one
 * that was to go into the list, once the list was corrected itself.
 */
export function priceNow(
  {price, listed, updatePrice}: {price: string; listed?: unknown; updatePrice?: unknown},
  now: Money | undefined,
): string {
  const isOfList = price === listed || (updatePrice === true && isText(listed));
  if (!isOfList || now === undefined) return price;
  return kopecksToInput(now) === listed ? price : kopecksToInput(now);
}

/** One that nobody has opened yet opens at the listed prices. */
function voiceDraftSummary(
  db: Database,
  objectId: string,
  job: Pick<Job, 'status' | 'result_json' | 'draft_json'>,
): DraftSummary {
  const prices = pricesOn(db, objectId);
  if (!job.draft_json) {
    const result = VoiceOutputResultSchema.safeParse(jobResult(job));
    if (!result.success) return summaryOf([]);
    return summaryOf(
      result.data.items
        .filter(({is_correction}) => !is_correction)
        .map(({qty, price, work_match}) => ({qty, price: prices.get(work_match) ?? price})),
    );
  }
  const form = storedJson(job.draft_json);
  const included = listOf(isRecord(form) && form.items)
    .filter(isRecord)
    .filter(item => item.include === true);
  return summaryOf(
    included.map(({qty, price, work_match, ...item}) => {
      const now = isText(work_match) ? prices.get(work_match) : undefined;
      return {
        qty: isText(qty) ? parseQty(qty) : null,
        price: isText(price) ? parseRubles(priceNow({price, ...item}, now)) : null,
      };
    }),
  );
}

/**
 * Begun by hand and dictated, of one object or of all, the newest first. Finding the few live jobs
 * among those of many years takes time: `done` gives those recognised, where they are known.
 */
export function outputDraftPool(
  db: Database,
  objectId: string | null = null,
  done: readonly Job[] = listJobs(db, ['done']),
): OutputDraftEntry[] {
  const isWanted = (id: string) => objectId === null || id === objectId;
  const manual = [...readDrafts(db)].flatMap(([id, draft]) => {
    const object = isWanted(id) ? getObject(db, id) : null;
    if (!object) return [];
    return {
      kind: 'manual' as const,
      key: `manual:${id}`,
      ...placed(object, draft.saved_at),
      day: draft.date,
      ...manualDraftSummary(db, id, draft),
    };
  });
  const sites = done.length > 0 ? allSites(db) : [];
  const voice = done.flatMap(job => {
    const context = jobContext(job);
    if (context?.kind !== 'voice_output' || context.team || !context.object_id) return [];
    const chosen = getObject(db, context.object_id);
    if (!chosen) return [];
    // The draft asks about it, and the bill of the chosen one may go out before.
    const site = toldSite(job);
    const telling = {object: chosen, unknownSite: context.unknown_site, result: {site}};
    const meant = siteOfTelling(db, telling, {isPlaced: isPlaced(job)}, sites);
    if (objectId !== null && objectId !== meant?.id) return [];
    const object = sites.find(({id}) => id === meant?.id) ?? chosen;
    return {
      kind: 'voice' as const,
      key: `voice:${job.id}`,
      ...placed(object, job.created_at),
      ...(!meant && site && {objectName: inQuotes(asSaid(site))}),
      day: dictatedDay(job),
      left: leftToEnter(job),
      ...voiceDraftSummary(db, chosen.id, job),
      jobId: job.id,
      started: job.draft_json !== null,
    };
  });
  return [...manual, ...voice].sort(newestFirst);
}

/** Whether work of just that sum waits there to be booked: its payment is mostly entered first. */
export const isDrafted = (db: Database, objectId: string, amount: Money): boolean =>
  outputDraftPool(db, objectId).some(
    ({total}) => total !== null && Math.abs(total - amount) <= MONEY_TOLERANCE,
  );

const toldSite = (job: Job) => VoiceOutputResultSchema.safeParse(jobResult(job)).data?.site;

/** He has answered which object it is. */
function isPlaced({draft_json}: Job): boolean {
  const form = storedJson(draft_json);
  return isRecord(form) && form.isPlaced === true;
}

/** As the user has left it, or else as it was heard. */
function dictatedDay(job: Job): string {
  const form = storedJson(job.draft_json);
  if (isRecord(form) && isText(form.date)) return form.date;
  const heard = jobResult(job);
  const named = isRecord(heard) && isText(heard.work_date) ? heard.work_date : null;
  return namedDay(named, capturedOn(job));
}

export function leftToEnter(job: Job): string | undefined {
  const form = storedJson(job.draft_json);
  const told = listOf(isRecord(form) && form.paidLater).filter(isText);
  if (told.length === 0) return undefined;
  return `Осталось внести: ${told.map(words => inQuotes(words)).join(', ')}`;
}

function placed(object: {id: string; name: string}, at: string) {
  return {objectId: object.id, objectName: object.name, at, label: draftSavedLabel(at)};
}

function newestFirst(a: OutputDraftEntry, b: OutputDraftEntry): number {
  // A time that can't be read counts as the oldest.
  const byTime = (Date.parse(b.at) || 0) - (Date.parse(a.at) || 0);
  return byTime || (a.key < b.key ? 1 : -1);
}

export function discardOutputDraft(db: Database, entry: OutputDraftEntry, deps: ServiceDeps): void {
  if (entry.kind === 'voice') discardJob(db, entry.jobId, deps);
  else clearManualDraft(db, entry.objectId, deps);
}

export function draftWorksLine({works, total}: DraftSummary): string {
  if (works === 0) return '';
  const count = `${works} ${plural(works, 'работа', 'работы', 'работ')}`;
  return total === null ? count : `${count} · ${formatRub(total)}`;
}
