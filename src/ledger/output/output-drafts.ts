import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import type {Money, Quantity} from '#/domain';
import {
  formatQty,
  formatRub,
  kopecksToInput,
  lineAmount,
  parseQty,
  parseRubles,
  plural,
  roundQty,
  sumKopecks,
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
import type {TypedWork} from '#/ledger/prices/typed-work';
import {isBegun, storedWork} from '#/ledger/prices/typed-work';

/** Unfinished output of one object, as the entry screen holds it: numbers are kept as typed. */
export interface ManualOutputDraft {
  date: string | null;
  note: string;
  /** By price line. */
  qty: Record<string, string>;
  /** The price lines that were picked to get a volume. */
  picked?: readonly string[];
  /** Quantities typed over the write-offs that norms propose, by material. */
  wo: Record<string, string>;
  /** Proposed write-offs switched off, or back on, by material. */
  woOff: Record<string, boolean>;
  /** The material taken in place of the proposed one. */
  woSwap: Record<string, string>;
  extraWo: {material_id: string | null; qty: string; qtyFor?: Record<string, string>}[];
  /**
   * The volumes for which a quantity was entered that stood there when they changed, by material. An
   * extra line has its own.
   */
  woFor?: Record<string, Record<string, string>>;
  photos: string[];
  /** A work that the price list lacks, typed and not added yet. */
  newWork?: TypedWork;
  /** The failed recognition job that is entered by hand here. */
  jobId?: string;
  saved_at: string;
}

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
}

export type OutputDraftEntry =
  | (DraftOfObject & {kind: 'manual'})
  | (DraftOfObject & {
      kind: 'voice';
      jobId: string;
      /** Whether the user has begun to confirm it. */
      started: boolean;
    });

const SETTING = 'output_drafts';

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isText = (value: unknown): value is string => typeof value === 'string';
const isTexts = (value: unknown): value is Record<string, string> =>
  isRecord(value) && Object.values(value).every(isText);
const isFlag = (value: unknown): value is boolean => typeof value === 'boolean';
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function membersOf<Member>(
  value: unknown,
  is: (member: unknown) => member is Member,
): Record<string, Member> {
  if (!isRecord(value)) return {};
  const members = Object.entries(value).flatMap(([key, member]) =>
    is(member) ? [[key, member] as const] : [],
  );
  return Object.fromEntries(members);
}

/** Keeps what is readable of a stored draft, field by field. */
function readDraft(stored: Record<string, unknown>): ManualOutputDraft {
  const newWork = isRecord(stored.newWork) && storedWork(stored.newWork);
  const picked = listOf(stored.picked).filter(isText);
  return {
    date: isText(stored.date) ? stored.date : null,
    note: isText(stored.note) ? stored.note : '',
    qty: membersOf(stored.qty, isText),
    ...(picked.length > 0 && {picked}),
    wo: membersOf(stored.wo, isText),
    woOff: membersOf(stored.woOff, isFlag),
    woSwap: membersOf(stored.woSwap, isText),
    extraWo: listOf(stored.extraWo).flatMap(line => {
      if (!isRecord(line) || !isText(line.qty)) return [];
      const {material_id, qty, qtyFor} = line;
      return [
        {
          material_id: isText(material_id) ? material_id : null,
          qty,
          ...(isRecord(qtyFor) && {qtyFor: membersOf(qtyFor, isText)}),
        },
      ];
    }),
    ...(isRecord(stored.woFor) && {woFor: membersOf(stored.woFor, isTexts)}),
    photos: listOf(stored.photos).filter(isText),
    ...(newWork && {newWork}),
    ...(isText(stored.jobId) && {jobId: stored.jobId}),
    saved_at: isText(stored.saved_at) ? stored.saved_at : '',
  };
}

/** By object. */
function readDrafts(db: Database): Map<string, ManualOutputDraft> {
  const stored = membersOf(storedJson(getSetting(db, SETTING)), isRecord);
  return new Map(Object.entries(stored).map(([objectId, draft]) => [objectId, readDraft(draft)]));
}

function storeDrafts(
  db: Database,
  drafts: ReadonlyMap<string, ManualOutputDraft>,
  deps: ServiceDeps,
): void {
  const value = drafts.size > 0 ? JSON.stringify(Object.fromEntries(drafts)) : '';
  setSetting(db, SETTING, value, deps);
}

export function readManualDraft(db: Database, objectId: string): ManualOutputDraft | null {
  return readDrafts(db).get(objectId) ?? null;
}

export function manualDraftObjects(db: Database): Set<string> {
  return new Set(readDrafts(db).keys());
}

/** The draft saved last among those of the given objects. */
export function latestManualDraft(
  db: Database,
  objectIds: ReadonlySet<string>,
): {objectId: string; draft: ManualOutputDraft} | null {
  const [latest] = [...readDrafts(db)]
    .filter(([objectId]) => objectIds.has(objectId))
    .sort(([, a], [, b]) => (a.saved_at < b.saved_at ? 1 : a.saved_at > b.saved_at ? -1 : 0));
  return latest ? {objectId: latest[0], draft: latest[1]} : null;
}

/** A date and switches alone are nothing that could be lost. */
export function draftHasContent(draft: Omit<ManualOutputDraft, 'saved_at'>): boolean {
  const isTyped = (text: string) => text.trim() !== '';
  return (
    Object.values(draft.qty).some(isTyped) ||
    draft.extraWo.some(line => line.material_id !== null || isTyped(line.qty)) ||
    isTyped(draft.note) ||
    draft.photos.length > 0 ||
    (draft.newWork !== undefined && isBegun(draft.newWork))
  );
}

/** A draft without content takes the stored one away. */
export function saveManualDraft(
  db: Database,
  objectId: string,
  draft: Omit<ManualOutputDraft, 'saved_at'>,
  deps: ServiceDeps,
): void {
  if (!draftHasContent(draft)) {
    clearManualDraft(db, objectId, deps);
    return;
  }
  const saved = {...draft, saved_at: deps.now()};
  storeDrafts(db, readDrafts(db).set(objectId, saved), deps);
}

export function clearManualDraft(db: Database, objectId: string, deps: ServiceDeps): void {
  const drafts = readDrafts(db);
  if (drafts.delete(objectId)) storeDrafts(db, drafts, deps);
}

/**
 * Keeps what was typed for a material that is now part of another one. Where something was typed for
 * both, the other's holds.
 */
export function renameMaterialInDrafts(
  db: Database,
  fromId: string,
  toId: string,
  deps: ServiceDeps,
): void {
  const drafts = readDrafts(db);
  if (drafts.size === 0) return;
  const renamed = (id: string) => (id === fromId ? toId : id);
  const byMaterial = <Value>({[fromId]: moved, ...others}: Record<string, Value>) =>
    moved === undefined ? others : {[toId]: moved, ...others};
  for (const [objectId, draft] of drafts) {
    const swaps = Object.entries(byMaterial(draft.woSwap));
    drafts.set(objectId, {
      ...draft,
      wo: byMaterial(draft.wo),
      woOff: byMaterial(draft.woOff),
      woSwap: Object.fromEntries(swaps.map(([id, taken]) => [id, renamed(taken)])),
      extraWo: draft.extraWo.map(({material_id: id, ...line}) => ({
        material_id: id && renamed(id),
        ...line,
      })),
      ...(draft.woFor && {woFor: byMaterial(draft.woFor)}),
    });
  }
  storeDrafts(db, drafts, deps);
}

/** Keeps the volume typed for a price line that is now part of another one. */
export function moveVolumeInDraft(
  db: Database,
  objectId: string,
  fromLineId: string,
  toLineId: string,
  deps: ServiceDeps,
): void {
  const drafts = readDrafts(db);
  const draft = drafts.get(objectId);
  if (!draft) return;
  const {[fromLineId]: moved, ...others} = draft.qty;
  if (moved === undefined) return;
  const qty = {...others, [toLineId]: joinedVolume(others[toLineId] ?? '', moved)};
  storeDrafts(db, drafts.set(objectId, {...draft, qty}), deps);
}

/** What was typed for one of two that are now the same joins what was typed for the other. */
export function joinedVolume(kept: string, moved: string): string {
  if (kept.trim() === '') return moved;
  const [a, b] = [parseQty(kept), parseQty(moved)];
  return a === null || b === null ? kept : formatQty(a + b);
}

/** Day, month and time on the phone's clock. */
export function draftSavedLabel(at: string): string {
  const moment = new Date(at);
  if (Number.isNaN(moment.getTime())) return '';
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  const date = [moment.getDate(), moment.getMonth() + 1].map(twoDigits).join('.');
  return `${date} ${[moment.getHours(), moment.getMinutes()].map(twoDigits).join(':')}`;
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
  const voice = done.flatMap(job => {
    const context = jobContext(job);
    if (context?.kind !== 'voice_output' || context.team || !context.object_id) return [];
    const object = isWanted(context.object_id) ? getObject(db, context.object_id) : null;
    if (!object) return [];
    return {
      kind: 'voice' as const,
      key: `voice:${job.id}`,
      ...placed(object, job.created_at),
      day: dictatedDay(job),
      ...voiceDraftSummary(db, object.id, job),
      jobId: job.id,
      started: job.draft_json !== null,
    };
  });
  return [...manual, ...voice].sort(newestFirst);
}

/** As the user has left it, or else as it was heard. */
function dictatedDay(job: Job): string {
  const form = storedJson(job.draft_json);
  if (isRecord(form) && isText(form.date)) return form.date;
  const heard = jobResult(job);
  const named = isRecord(heard) && isText(heard.work_date) ? heard.work_date : null;
  return namedDay(named, capturedOn(job));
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
