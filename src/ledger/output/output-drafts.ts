import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isRecord, isText, listOf, membersOf} from '#/db/json-members';
import {getJsonSetting, setSetting} from '#/db/settings';
import {formatQty, parseQty} from '#/domain';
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

export const EMPTY_DRAFT = {
  date: null,
  note: '',
  qty: {},
  wo: {},
  woOff: {},
  woSwap: {},
  extraWo: [],
  photos: [],
} satisfies Omit<ManualOutputDraft, 'saved_at'>;

const SETTING = 'output_drafts';

const isTexts = (value: unknown): value is Record<string, string> =>
  isRecord(value) && Object.values(value).every(isText);
const isFlag = (value: unknown): value is boolean => typeof value === 'boolean';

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
export function readDrafts(db: Database): Map<string, ManualOutputDraft> {
  const stored = membersOf(getJsonSetting(db, SETTING), isRecord);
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

/** A draft without content takes the stored one away. One that was only looked at stays as old as it is. */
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
  const drafts = readDrafts(db);
  const before = drafts.get(objectId);
  const again = before && readDraft({...draft, saved_at: before.saved_at});
  if (again && JSON.stringify(again) === JSON.stringify(before)) return;
  storeDrafts(db, drafts.set(objectId, {...draft, saved_at: deps.now()}), deps);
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
