import type {Money} from '#/domain';
import {bookDay, countsAs, formatDate, parseRuDate, qtyOn, summedQty} from '#/domain';
import type {ManualOutputDraft} from '#/ledger/output/output-drafts';
import {EMPTY_DRAFT} from '#/ledger/output/output-drafts';
import {isByNorm} from '#/ledger/output/corrected-material';
import type {NormMaterials} from '#/ledger/output/norm-material';
import type {OutputForEdit, OutputMoveLine} from '#/ledger/output/output-edits';
import {takenMaterial} from '#/ledger/output/output-edits';
import type {OutputInput, OutputLine, OutputMaterial} from '#/ledger/output/outputs';
import type {TypedWork} from '#/ledger/prices/typed-work';
import {isBegun, typedWork} from '#/ledger/prices/typed-work';
import {sameData} from '#/ui/hooks/query-runs';
import type {Material} from '#/ledger/stock/materials';
import {newLineKey} from '#/ui/kit/line-key';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import {intoLine, lineTaking} from '#/widgets/materials/created-material';
import type {OpenedOutput} from './open-output';
import type {PickedWorks, Volumes, WorkList} from './output-works';
import {mergedLines} from './output-works';
import type {NormLine} from './output-writeoffs';

/** What the form writes: a new entry, a stored record once more, or that record for another day. */
export type OutputMode = 'new' | 'edit' | 'copy';

/** What the user entered: all of it goes into the draft. */
export interface OutputEntry extends Omit<
  ManualOutputDraft,
  'date' | 'saved_at' | 'extraWo' | 'picked'
> {
  picked: readonly string[];
  /** As typed. */
  date: string;
  extraWo: (ManualOutputDraft['extraWo'][number] & {key: number})[];
}

export interface OutputState {
  objectId: string | null;
  entry: OutputEntry;
  /** What the form goes on with, as it was by then; null when there was none. */
  draft: ManualOutputDraft | null;
  /** Prices that hold instead of the price list's, by price line. */
  prices: Readonly<Record<string, Money>>;
  move: OutputMove | null;
  list: WorkList;
}

/** An edited output on its way to another object. */
interface OutputMove {
  plan: readonly OutputMoveLine[];
  /** The price lines that its works stand under by now. */
  works: readonly string[];
  note: string;
}

export const CLOSED_LIST = {showAll: false, filter: ''};

export function emptyEntry(date: string): OutputEntry {
  return {...EMPTY_DRAFT, picked: [], date};
}

function stateOf(objectId: string | null, entry: OutputEntry): OutputState {
  const list = {...CLOSED_LIST, added: []};
  return {objectId, entry, draft: null, prices: {}, move: null, list};
}

export function newOutput(
  objectId: string | null,
  draft: ManualOutputDraft | null,
  today: string,
): OutputState {
  const state = stateOf(objectId, emptyEntry(formatDate(today)));
  return draft ? continueDraft(state, draft) : state;
}

export function continueDraft(state: OutputState, draft: ManualOutputDraft): OutputState {
  const {date, saved_at: _, extraWo, ...rest} = draft;
  const entry = {
    ...rest,
    picked: rest.picked ?? [],
    date: date ? formatDate(date) : state.entry.date,
    extraWo: extraWo.map((line, key) => ({...line, key})),
  };
  return {...state, entry, draft};
}

/** Works and write-offs of the saved record; several lines of one work become one. */
function recorded(saved: OutputForEdit): Pick<OutputEntry, 'qty' | 'wo'> {
  const sums = (lines: [id: string, qty: number][]) =>
    Object.fromEntries(Array.from(summedQty(lines), ([id, qty]) => [id, qtyToInput(qty)]));
  return {
    qty: sums(saved.items.map(line => [line.object_work_id, line.qty])),
    wo: sums(takenMaterial(saved).map(line => [line.material_id, line.qty])),
  };
}

/** An edit keeps the prices that the output was saved with. */
export function editedOutput(saved: OutputForEdit): OutputState {
  const {output, items, photos} = saved;
  const entry = {
    ...emptyEntry(formatDate(output.work_date)),
    ...recorded(saved),
    note: output.note ?? '',
    photos,
  };
  const prices = Object.fromEntries(
    mergedLines(items).map(line => [line.object_work_id, line.price]),
  );
  return {...stateOf(output.object_id, entry), prices};
}

/** The same work once more, at today's prices. */
export function copiedOutput(saved: OutputForEdit, today: string): OutputState {
  return stateOf(saved.output.object_id, {...emptyEntry(formatDate(today)), ...recorded(saved)});
}

/**
 * Everything of one object gives way to everything of the other at once: the draft follows each
 * state, and none may hold volumes of the one under the other. A copy has no draft to go on with.
 */
export function chooseObject(
  state: OutputState,
  objectId: string,
  draft: ManualOutputDraft | null,
  {mode, day}: Pick<OpenedOutput, 'mode' | 'day'>,
): OutputState {
  if (objectId === state.objectId) return state;
  const isCopy = mode === 'copy';
  const {date} = withoutDraftsHead(state, day);
  const {note, photos, newWork} = state.entry;
  const stays = isCopy || state.objectId === null;
  const chosen = {
    ...state,
    objectId,
    draft: null,
    entry: {...emptyEntry(date), ...(stays && {note, photos, ...(newWork && {newWork})})},
    list: {...CLOSED_LIST, added: state.list.added},
  };
  return draft ? continueDraft(chosen, draft) : chosen;
}

export function startOver(state: OutputState, today: string): OutputState {
  return {...state, draft: null, entry: emptyEntry(formatDate(today))};
}

/** The day and room of a draft stay with it; those typed since are meant for what follows. */
function withoutDraftsHead({draft, entry}: OutputState, today: string): OutputEntry {
  const date = draft && draft.date === parseRuDate(entry.date) ? formatDate(today) : entry.date;
  return {...entry, date, note: draft?.note === entry.note ? '' : entry.note};
}

/** With the last work of an older draft goes its day: what is entered then is of today. */
export function ofToday(state: OutputState, today: string): OutputState {
  const {draft, entry} = state;
  const isLeft = entry.picked.length > 0 || Object.values(entry.qty).some(text => text.trim());
  if (isLeft || draft === null || bookDay(draft.saved_at) === today) return state;
  return {...state, entry: withoutDraftsHead(state, today)};
}

export function draftOf({
  date,
  extraWo,
  newWork,
  picked,
  woFor = {},
  ...entry
}: OutputEntry): Omit<ManualOutputDraft, 'saved_at'> {
  return {
    ...entry,
    ...(picked.length > 0 && {picked}),
    ...(Object.keys(woFor).length > 0 && {woFor}),
    ...(newWork && isBegun(newWork) && {newWork}),
    date: parseRuDate(date),
    extraWo: extraWo.map(({key: _, qtyFor, ...line}) => ({...line, ...(qtyFor && {qtyFor})})),
  };
}

/** What is lost where the form is left without a draft; how its lists are shown is not. */
export function enteredOutput({objectId, entry}: OutputState) {
  const {woFor: _, picked: __, extraWo, ...entered} = draftOf(entry);
  return {objectId, ...entered, extraWo: extraWo.map(({qtyFor: ___, ...line}) => line)};
}

/** Whether the draft is what the form has stored of itself. */
export function holdsDraft({entry}: OutputState, draft: ManualOutputDraft): boolean {
  const {jobId: _, saved_at: __, ...stored} = draft;
  const {jobId: ___, ...typed} = draftOf(entry);
  return sameData(stored, typed);
}

/** A work comes into view, with the volume that was typed with it. */
export function pickWork({qty, picked}: PickedWorks, lineId: string, volume = ''): PickedWorks {
  return {
    qty: volume.trim() ? {...qty, [lineId]: volume} : qty,
    picked: picked.includes(lineId) ? picked : [...picked, lineId],
  };
}

export function unpickWork({qty, picked}: PickedWorks, lineId: string): PickedWorks {
  const {[lineId]: _, ...others} = qty;
  return {qty: others, picked: picked.filter(id => id !== lineId)};
}

/** Opens the form for a work that the price list lacks, if it isn't open yet. */
export function withTypedWork(state: OutputState, changed: Partial<TypedWork>): OutputState {
  const {newWork = typedWork(), ...entry} = state.entry;
  return {...state, entry: {...entry, newWork: {...newWork, ...changed}}};
}

/** The work that was typed there has its line by now. */
export function withAddedWork(state: OutputState, lineId: string): OutputState {
  const {newWork: _, ...entry} = state.entry;
  const {added} = state.list;
  const list = {...state.list, added: added.includes(lineId) ? added : [...added, lineId]};
  return {...state, entry, list};
}

/** It goes back among the other works of the price list. */
export function withoutAddedWork(state: OutputState, lineId: string): OutputState {
  const added = state.list.added.filter(id => id !== lineId);
  return {...state, list: {...state.list, added}};
}

export function withNewExtra(
  lines: Readonly<OutputEntry['extraWo']>,
  taken?: OutputMaterial,
): OutputEntry['extraWo'] {
  const {material_id = null, qty} = taken ?? {};
  return [...lines, {key: newLineKey(lines), material_id, qty: qty ? qtyToInput(qty) : ''}];
}

/** The work costs from now on what the price list says. */
export function atListedPrice(state: OutputState, lineId: string): OutputState {
  const {[lineId]: _, ...prices} = state.prices;
  return {...state, prices};
}

/** `normsOf` gives the material that the norms ask for at the volumes. */
export function changeWorks(
  state: OutputState,
  edit: (old: PickedWorks) => PickedWorks,
  normsOf: (qty: Volumes) => NormMaterials,
): OutputState {
  const {entry} = state;
  const {qty, picked} = edit(entry);
  if (qty === entry.qty) return {...state, entry: {...entry, picked}};
  const followed = followVolumes(entry, normsOf(entry.qty));
  return {...state, entry: {...followed, qty: {...qty}, picked}};
}

/** What stays of the write-offs keeps in mind for which volumes it was entered. */
function followVolumes(entry: OutputEntry, norms: NormMaterials): OutputEntry {
  const own = Object.entries(entry.wo).filter(
    ([id, text]) => !isByNorm(norms, id, readQty(text).value),
  );
  return {
    ...entry,
    wo: Object.fromEntries(own),
    woFor: {...Object.fromEntries(own.map(([id]) => [id, entry.qty])), ...entry.woFor},
    extraWo: entry.extraWo.map(line => ({...line, qtyFor: line.qtyFor ?? entry.qty})),
  };
}

/** A quantity typed for a proposed material, with the volumes in view: whoever types one wants it written off. */
export function withTypedWriteoff(entry: OutputEntry, id: string, text: string): OutputEntry {
  const {[id]: _, ...woFor} = entry.woFor ?? {};
  const [wo, woOff] = [
    {...entry.wo, [id]: text},
    {...entry.woOff, [id]: false},
  ];
  return {...entry, wo, woOff, woFor};
}

/** Another material is taken for a line: what was typed there goes on as that one is counted. */
export function withSwap(
  entry: OutputEntry,
  {id, qty, material}: Pick<NormLine, 'id' | 'qty'> & {material?: Pick<Material, 'unit'>},
  taken: Pick<Material, 'id' | 'name' | 'unit'>,
): OutputEntry {
  const swapped = {...entry, woSwap: {...entry.woSwap, [id]: taken.id}};
  if (!(id in entry.wo) || !material || countsAs(material.unit, taken.unit)) return swapped;
  const counted = qty === null ? null : qtyOn(taken, {qty, unit: material.unit});
  return {...swapped, wo: {...entry.wo, [id]: counted === null ? '' : qtyToInput(counted)}};
}

/** A new material goes into the line that waits for one, else in place of that whose list of others is open. */
export function withNewMaterial(
  entry: OutputEntry,
  made: Parameters<typeof withSwap>[2],
  asking: number | null,
  swapped: Parameters<typeof withSwap>[1] | undefined,
): OutputEntry {
  if (swapped && !lineTaking(entry.extraWo, asking)) return withSwap(entry, swapped, made);
  return {...entry, extraWo: intoLine(entry.extraWo, made.id, asking, withNewExtra)};
}

/** What is missing or wrong in it, the ledger says. */
export function outputInput(
  {objectId, entry, move}: OutputState,
  items: readonly OutputLine[],
  writeoffs: readonly OutputMaterial[],
  edited: OutputForEdit | null,
): OutputInput {
  const {photos, note} = entry;
  return {
    object_id: objectId ?? '',
    work_date: parseRuDate(entry.date) ?? '',
    items,
    writeoffs,
    photo_uris: photos,
    note,
    material_checked: true,
    allow_removed_work_ids: move ? [] : edited?.items.map(line => line.object_work_id),
  };
}
