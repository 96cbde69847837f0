import {and, isNull} from 'drizzle-orm';
import {workWithoutMaterial} from '#/assistant/audit/missing-material';
import type {Handoff} from '#/assistant/handoffs/handoffs';
import {proposedFields} from '#/assistant/handoffs/prefill';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findLive} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {outputItems, writeoffs} from '#/db/schema/ledger';
import {forgottenWorkId, writeoffDay} from '#/domain';
import type {StoredRecord} from '#/entry/record/deletion';
import {crewRefusal} from '#/ledger/crews/guards';
import {hideFinding} from '#/ledger/dismissed-findings';
import type {NormMaterials} from '#/ledger/output/norm-material';
import {normMaterials} from '#/ledger/output/norm-material';
import {lyingStock} from '#/ledger/stock/lying-stock';
import {placeQty} from '#/ledger/stock/places';
import {getUse} from '#/ledger/stock/reusable';
import type {ManualWriteoffInput, Writeoff} from '#/ledger/stock/writeoff-booking';
import {createManualWriteoffs} from '#/ledger/stock/writeoff-booking';
import {boughtByCrews, leftToOwner} from '#/reports/lines/lying-material';
import {keyedAs} from '#/ui/forms/follow';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {Filled} from '#/widgets/forms/form-state';
import {withDate} from '#/widgets/forms/form-state';
import type {WriteoffEntry} from './writeoff-form';
import {proposedLines, lyingLines} from './writeoff-form';

/** What the form starts from, read once. */
export interface OpenedWriteoff {
  edited: StoredRecord | null;
  /** What the edited record took off the stock, and gives back once it is saved. */
  taken: readonly Writeoff[];
  date: string;
  start: WriteoffEntry;
}

export function newWriteoff(today: string): OpenedWriteoff {
  const start = {material_id: null, place: null, qty: '', reusableMode: 'use' as const};
  return {edited: null, taken: [], date: today, start};
}

/** What the assistant proposes to write off, as the books are by now. */
export function readProposed(db: Database, {objectId, lines}: Handoff<'writeoff'>) {
  return (today: string) =>
    withDate({date: today, start: proposedFields(db, objectId, proposedLines(lines))});
}

/** The user's own that lies on the object, but for what its crews have bought; null once nothing does. */
export function readLying(db: Database, objectId: string, date: string | undefined) {
  return (today: string, filled?: Filled<ProposedWriteoffs> | null): ProposedWriteoffs | null => {
    const lying = lyingStock(db, objectId);
    const left = leftToOwner(lying, boughtByCrews(db, objectId, lying));
    if (left.length === 0) return null;
    const read = lyingLines(left, normsUnmet(db, objectId));
    const before = {start: filled?.start.lines ?? [], current: filled?.fields.lines ?? []};
    const lines = keyedAs(read, before, line => line.material_id);
    return withDate({date: date ?? today, start: {place: objectId, lines}});
  };
}

/** What the norms ask for, for the work there that has taken none of it: a crew's came before the receipt. */
function normsUnmet(db: Database, objectId: string): NormMaterials {
  const works = workWithoutMaterial(db).flatMap(({id, object_id}) =>
    object_id === objectId ? id : [],
  );
  const {output_id, object_work_id, qty, deleted_at} = outputItems;
  const done = db
    .select({object_work_id, qty})
    .from(outputItems)
    .where(and(isOneOf(output_id, works), isNull(deleted_at)))
    .all();
  return normMaterials(db, done);
}

/**
 * It was used by earlier work, and nobody has forgotten any, also once the work of its day has moved. The form names the
 * user's own, so that is what is taken, though some of the customer's lies beside it.
 */
export function bookLying(
  db: Database,
  used: readonly ManualWriteoffInput[],
  deps: ServiceDeps,
): void {
  db.transaction(tx => {
    const ownOf = (line: ManualWriteoffInput) =>
      line.object_id ? placeQty(tx, line.material_id, line.object_id).own : 0;
    const own = used.map(line =>
      line.qty <= ownOf(line) ? {...line, taken: {customer: 0, objectOwn: line.qty}} : line,
    );
    createManualWriteoffs(tx, own, deps);
    for (const {object_id, for_date: date} of used) {
      if (object_id && date) hideFinding(tx, forgottenWorkId({object_id, date}), deps);
    }
  });
}

export type ProposedWriteoffs = ReturnType<ReturnType<typeof readProposed>>;

function openedForEdit(
  edited: StoredRecord,
  entry: Pick<WriteoffEntry, 'material_id' | 'qty'>,
  taken: readonly Writeoff[] = [],
): OpenedWriteoff {
  const {date, objectId: place} = edited;
  return {edited, taken, date, start: {...entry, place, reusableMode: 'use'}};
}

/** `right` is what the quantity is to be. Null when it is gone, or belongs to an output and changes with that only. */
export function openWriteoff(db: Database, id: string, right?: string): OpenedWriteoff | null {
  const writeoff = findLive(db, writeoffs, id);
  if (!writeoff || writeoff.output_id) return null;
  const {object_id: objectId, material_id, qty} = writeoff;
  const edited = {kind: 'writeoff' as const, id, objectId, date: writeoffDay(writeoff)};
  const isLocked = crewRefusal(db, {entity: 'writeoffs', id}, null) !== null;
  const shown = (!isLocked && right) || qtyToInput(qty);
  return openedForEdit(edited, {material_id, qty: shown}, [writeoff]);
}

/** Null when it is gone. */
export function openUse(db: Database, id: string): OpenedWriteoff | null {
  const use = getUse(db, id);
  if (!use) return null;
  const edited = {kind: 'use' as const, id, objectId: use.object_id, date: use.use_date};
  return openedForEdit(edited, {material_id: use.material_id, qty: ''});
}
