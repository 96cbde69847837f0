import {z} from 'zod';
import type {Database} from '#/db/database';
import {storedJson} from '#/db/stored-json';
import {dayFrom, formatDate, mapById, parseRubles} from '#/domain';
import {crewRefusal} from '#/ledger/crews/guards';
import {getObject, listObjects} from '#/ledger/objects/objects';
import {latestManualDraft, readManualDraft} from '#/ledger/output/output-drafts';
import type {OutputForEdit} from '#/ledger/output/output-edits';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {draftWriteoffs, normMaterials} from '#/ledger/output/norm-material';
import {spentWithoutWork} from '#/ledger/output/spent-without-work';
import {listMaterials} from '#/ledger/stock/materials';
import {daysPaidForAll} from '#/reports/sending/price-for-all';
import {withVolumes} from './followed-material';
import type {OutputEntry, OutputMode, OutputState} from './output-state';
import {copiedOutput, editedOutput, newOutput, withTypedWriteoff} from './output-state';
import {recognizeSwaps} from './output-writeoffs';
import {materialLine} from './typed-over';

/** The parameters of the route. */
export interface OutputParams {
  objectId?: string;
  editId?: string;
  copyId?: string;
  /** The failed recognition job that is entered by hand here. */
  jobId?: string;
  /** The day of the work, by default today, or that of the edited record. */
  workDate?: string;
  /** A work or a material of the edited record, and how much of it there is to be. */
  lineId?: string;
  qty?: string;
  /** Of that work. */
  price?: string;
  /** The same of others that are to be put right with it, as JSON. */
  besides?: string;
  room?: string;
  /** The same in words, for the owner who has accepted the record. */
  toChange?: string;
}

/** What the form starts from. */
export interface OpenedOutput {
  mode: OutputMode;
  /** For which it was opened, whatever day a draft has. */
  day: string;
  /** The record that is edited or copied. */
  saved: OutputForEdit | null;
  /** The same, where the form writes it anew. */
  edited: OutputForEdit | null;
  start: OutputState;
  /** The form was opened for this object and offers no other. */
  objectIsGiven: boolean;
  /** The work of the record that is to be put right. */
  wrongLine?: string | undefined;
}

/** A norm that was made or changed since the record says more of today's work than what was used then. */
function withoutNewNorms(db: Database, wo: OutputEntry['wo'], {items}: OutputForEdit) {
  const norms = normMaterials(db, items);
  const savedAt = items[0]?.created_at ?? '';
  const isNew = (id: string) => (norms.get(id)?.changedAt ?? '') > savedAt;
  return Object.fromEntries(Object.entries(wo).filter(([id]) => !isNew(id)));
}

const Besides = z
  .array(z.object({lineId: z.string(), qty: z.string().optional(), price: z.string().optional()}))
  .catch([]);

/** The form begins with the figures that he says are right, and he sees the rest of the record beside them. */
function withCorrection(
  db: Database,
  state: OutputState,
  {lineId = '', qty, price, besides, room = state.entry.note, workDate}: OutputParams,
): OutputState {
  const date = workDate ? formatDate(workDate) : state.entry.date;
  const right = [{lineId, qty, price}, ...Besides.parse(storedJson(besides))];
  const priced = right.flatMap(one => {
    const price = parseRubles(one.price ?? '');
    return price === null ? [] : [[one.lineId, price] as const];
  });
  const prices = {...state.prices, ...Object.fromEntries(priced)};
  const corrected = {...state, prices, entry: {...state.entry, note: room, date}};
  const volumes: Record<string, string> = {};
  const used: [line: string, qty: string][] = [];
  for (const {lineId, qty} of right) {
    if (!qty) continue;
    const material = materialLine(state.entry, lineId);
    if (material in state.entry.wo) used.push([material, qty]);
    else volumes[lineId] = qty;
  }
  const worked =
    Object.keys(volumes).length === 0
      ? corrected
      : withVolumes(db, {mode: 'edit', start: corrected}, corrected, old => ({
          ...old,
          qty: {...old.qty, ...volumes},
        }));
  // Norms propose material for the volumes, and what he has named holds.
  const entry = used.reduce((old, line) => withTypedWriteoff(old, ...line), worked.entry);
  return {...worked, entry};
}

/** Who enters the last work of a job only next morning: its price for everything holds that, too. */
function paidYesterday(db: Database, objectId: string, today: string): string | null {
  if (getObject(db, objectId)?.status === 'active') return null;
  const yesterday = dayFrom(today, -1);
  return daysPaidForAll(db, objectId, today)?.to === yesterday ? yesterday : null;
}

/** Null when the record to edit or copy is gone. */
export function openOutput(
  db: Database,
  {objectId, editId, copyId, jobId, workDate, ...corrected}: OutputParams,
  today: string,
): OpenedOutput | null {
  const given = objectId && getObject(db, objectId) ? objectId : null;
  const savedId = editId ?? copyId;
  const late = given && !savedId ? paidYesterday(db, given, today) : null;
  const day = workDate ?? late ?? today;
  if (savedId) {
    const saved = getOutputForEdit(db, savedId);
    if (!saved) return null;
    const {entry, ...state} = editId ? editedOutput(saved) : copiedOutput(saved, today);
    const materials = mapById(listMaterials(db));
    const swaps = recognizeSwaps(entry, draftWriteoffs(db, saved.items), materials);
    if (!editId) swaps.wo = withoutNewNorms(db, swaps.wo, saved);
    // Nobody can save another figure there, so it shows its own.
    const isLocked = editId && crewRefusal(db, {entity: 'outputs', id: editId}, null) !== null;
    const asSaved = {...state, entry: {...entry, ...swaps}};
    return {
      mode: editId ? 'edit' : 'copy',
      day,
      saved,
      edited: editId ? saved : null,
      start: isLocked ? asSaved : withCorrection(db, asSaved, {...corrected, workDate}),
      objectIsGiven: !editId && given !== null,
      wrongLine: corrected.lineId,
    };
  }
  // Whoever fills in a forgotten day begins it.
  const latest =
    given || workDate ? null : latestManualDraft(db, new Set(listObjects(db).map(({id}) => id)));
  const draft = given ? readManualDraft(db, given) : (latest?.draft ?? null);
  const start = newOutput(given ?? latest?.objectId ?? null, draft, day);
  // What was dictated names its object nowhere else, and may have been said on another one.
  const objectIsGiven = given !== null && !jobId;
  const opened = {mode: 'new' as const, day, saved: null, edited: null, start, objectIsGiven};
  // A draft may be one of another day.
  if (!given || !workDate || start.entry.date !== formatDate(workDate)) return opened;
  const spent = Array.from(spentWithoutWork(db, given, workDate).keys(), id => [id, true] as const);
  const woOff = {...Object.fromEntries(spent), ...start.entry.woOff};
  return {...opened, start: {...start, entry: {...start.entry, woOff}}};
}
