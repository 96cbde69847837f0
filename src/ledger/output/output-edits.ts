import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive, findRow} from '#/db/find-row';
import {hasLive} from '#/db/has-rows';
import {outputItems, outputPhotos, outputs, writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Money} from '#/domain';
import {summedQty} from '#/domain';
import {assertBrigadeRecordChangeable, assertNoBrigadeMove} from '#/ledger/crews/guards';
import {takeLaborAlong} from '#/ledger/crews/labor';
import {brigadeRecordDeleting, brigadeRecordSaved} from '#/ledger/crews/record-hooks';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import {placesBefore} from '#/ledger/past/history';
import {momentOf, placeInOrder} from '#/ledger/past/records';
import {
  ensureObjectWork,
  listObjectPrice,
  objectWorksByIds,
} from '#/ledger/prices/object-price-list';
import {carriedSoFar, carryAlong} from '#/ledger/stock/given-material';
import type {History, Writeoff} from '#/ledger/stock/writeoff-booking';
import {historyOf, previewWriteoff} from '#/ledger/stock/writeoff-booking';
import {retireWriteoffs, revertWriteoffs, useInstead} from '#/ledger/stock/writeoff-edits';
import {putInTrash} from '#/ledger/trash/trash';
import {handOnUses, revertOutputUses, toolUses} from './output-tools';
import type {Output, OutputInput, OutputMaterial} from './outputs';
import {writeOutput} from './outputs';

export interface OutputForEdit {
  output: Output;
  items: (typeof outputItems.$inferSelect)[];
  writeoffs: Writeoff[];
  photos: string[];
  /** The reusable material whose use on the object it booked. */
  tools: string[];
}

/** What becomes of one work when its output moves to another object. */
export interface OutputMoveLine {
  from_object_work_id: string;
  work_type_id: string;
  name: string;
  unit: string;
  old_price: Money;
  /**
   * Of the other object's price list, unless the work was done at a price of its own. Empty, like the line below,
   * when that list lacks it.
   */
  new_price: Money | null;
  to_object_work_id: string | null;
}

export const OUTPUT_GONE = 'Выработка уже удалена';

export function liveWriteoffs(db: Database, outputId: string): Writeoff[] {
  return db
    .select()
    .from(writeoffs)
    .where(and(eq(writeoffs.output_id, outputId), isNull(writeoffs.deleted_at)))
    .orderBy(storageOrder(writeoffs))
    .all();
}

export function getOutputForEdit(db: Database, outputId: string): OutputForEdit | null {
  const output = findLive(db, outputs, outputId);
  if (!output) return null;
  return {
    output,
    items: db
      .select()
      .from(outputItems)
      .where(and(eq(outputItems.output_id, outputId), isNull(outputItems.deleted_at)))
      .orderBy(storageOrder(outputItems))
      .all(),
    writeoffs: liveWriteoffs(db, outputId),
    photos: db
      .select({uri: outputPhotos.uri})
      .from(outputPhotos)
      .where(and(eq(outputPhotos.output_id, outputId), isNull(outputPhotos.deleted_at)))
      .orderBy(storageOrder(outputPhotos))
      .all()
      .map(({uri}) => uri),
    tools: toolUses(db, outputId, output.object_id).flatMap(use =>
      use.listed ? use.material_id : [],
    ),
  };
}

/** All that the output took, for a new version that takes the same. */
export function takenMaterial({
  writeoffs,
  tools,
}: {
  writeoffs: readonly OutputMaterial[];
  tools: readonly string[];
}): OutputMaterial[] {
  return [
    ...writeoffs.map(({material_id, qty}) => ({material_id, qty})),
    ...tools.map(material_id => ({material_id, qty: 1})),
  ];
}

/** For a new version in which only some of it is another. */
export function asSaved(saved: OutputForEdit) {
  const {object_id, work_date} = saved.output;
  const items = saved.items.map(({object_work_id, qty, price}) => ({object_work_id, qty, price}));
  return {
    ...{object_id, work_date, items},
    writeoffs: takenMaterial(saved),
    photo_uris: saved.photos,
    allow_removed_work_ids: items.map(line => line.object_work_id),
  };
}

/** Takes the output back, but for its material. */
function retireOutput(tx: Database, outputId: string, deps: ServiceDeps): void {
  const isIt = eq(outputs.id, outputId);
  if (!hasLive(tx, outputs, isIt)) throw new DomainError(OUTPUT_GONE);
  const now = deps.now();
  for (const part of [outputItems, outputPhotos]) {
    deleteLive(tx, part, eq(part.output_id, outputId), now);
  }
  deleteLive(tx, outputs, isIt, now);
}

/** Part of the caller's transaction. */
export function deleteOutputTx(tx: Database, outputId: string, clock: ServiceDeps): void {
  const deps = atOneMoment(clock);
  assertBrigadeRecordChangeable(tx, 'outputs', outputId, deps);
  brigadeRecordDeleting(tx, 'outputs', outputId, deps);
  const written = liveWriteoffs(tx, outputId).map(({id}) => id);
  revertWriteoffs(tx, written, deps);
  retireOutput(tx, outputId, deps);
  revertOutputUses(tx, outputId, deps);
  putInTrash(tx, 'output', outputId, deps);
}

export function deleteOutput(db: Database, outputId: string, deps: ServiceDeps): void {
  db.transaction(tx => deleteOutputTx(tx, outputId, deps));
}

/** Of each material all is kept or none: a form adds up what several lines have used of one. */
function unchanged(written: readonly Writeoff[], renewed: readonly OutputMaterial[]): Writeoff[] {
  const sumsOf = (lines: readonly OutputMaterial[]) =>
    summedQty(lines.map(({material_id, qty}) => [material_id, Math.max(0, qty)]));
  const [before, now] = [sumsOf(written), sumsOf(renewed)];
  return written.filter(({material_id: id}) => before.get(id) === now.get(id));
}

/**
 * The new version is a record of its own, with all that the input doesn't name as it was. `moves` carries its
 * works to another object's price list.
 */
export function updateOutput(
  db: Database,
  outputId: string,
  input: OutputInput,
  clock: ServiceDeps,
  moves: readonly OutputMoveLine[] = [],
): string {
  return db.transaction(tx => {
    // The new write-offs are known by their time for those that the old ones were.
    const deps = atOneMoment(clock);
    const moved = attachOutputMove(tx, input.object_id, moves, deps);
    const items = input.items.map(line => ({
      ...line,
      object_work_id: moved.get(line.object_work_id) ?? line.object_work_id,
    }));
    const old = findRow(tx, outputs, outputId);
    if (!old) throw new DomainError(OUTPUT_GONE);
    const sameObject = old.object_id === input.object_id;
    assertNoBrigadeMove(tx, old.object_id, input.object_id);
    assertBrigadeRecordChangeable(tx, 'outputs', outputId, deps);
    const written = liveWriteoffs(tx, outputId);
    const uses = toolUses(tx, outputId, old.object_id);
    const kept = sameObject ? unchanged(written, input.writeoffs) : [];
    const isKept = (line: OutputMaterial) =>
      kept.some(writeoff => writeoff.material_id === line.material_id);
    retireOutput(tx, outputId, deps);
    if (!sameObject) revertOutputUses(tx, outputId, deps);
    retireWriteoffs(
      tx,
      kept.map(({id}) => id),
      deps,
    );
    const writeoffs = input.writeoffs
      .filter(line => line.qty > 0 && !isKept(line))
      .map(line => {
        const used = {...line, object_id: input.object_id};
        return {...line, history: historyIn(tx, old, written, used, deps)};
      });
    const recorded = sameObject ? {recorded_at: old.created_at} : {};
    const version = {...old, ...input, ...recorded, items, writeoffs, kept};
    const changed = written.filter(line => !isKept(line));
    const leaving = sameObject ? [] : written;
    const carried = carriedSoFar(tx, 'output', outputId, leaving).filter(move => !isKept(move));
    const materials = [...writeoffs, ...carried].map(({material_id}) => material_id);
    let newId = '';
    useInstead(tx, changed, materials, deps, warehouse => {
      const used = {object_id: input.object_id, date: input.work_date, lines: writeoffs};
      const given = carryAlong(tx, {id: outputId, carried}, used, deps, changed);
      const lines = given.lines.map(line => ({...line, warehouse}));
      newId = writeOutput(tx, {...version, writeoffs: lines}, deps);
      const taken = [...liveWriteoffs(tx, newId), ...toolUses(tx, newId, input.object_id)]
        .filter(({material_id}) => materials.includes(material_id))
        .map(({id}) => id);
      return {...given, stands: [...taken, ...given.stands]};
    });
    handOnUses(tx, uses, old, {...input, id: newId}, deps);
    brigadeRecordSaved(tx, 'outputs', newId, deps, outputId);
    takeLaborAlong(tx, newId);
    return newId;
  });
}

/**
 * What the output hadn't taken before stands where the output does, be it a part of a split one. But what has come to
 * its object only since is used as by a new record.
 */
function historyIn(
  tx: Database,
  output: Output,
  written: readonly Writeoff[],
  line: OutputMaterial & {object_id: string},
  deps: ServiceDeps,
): History {
  const old = written.find(({material_id}) => material_id === line.material_id);
  if (old) return historyOf(old, line.material_id);
  const beside = written.find(other => momentOf(placeInOrder(other)) === output.created_at);
  const entered_at = beside ? placeInOrder(beside) : output.created_at;
  const {elsewhere} = beside ?? written[0] ?? {};
  if (!hasComeSince(tx, line, entered_at)) return {entered_at, elsewhere};
  // What was made at the very moment of the edit, other devices place where the old version stood.
  return {elsewhere, created_at: new Date(Date.parse(deps.now()) - 1).toISOString()};
}

/** Whether the object gives more of it now than lay there then. */
function hasComeSince(
  tx: Database,
  {material_id, object_id, qty}: OutputMaterial & {object_id: string},
  at: string,
): boolean {
  const {customer, objectOwn} = previewWriteoff(tx, material_id, object_id, qty);
  const lay = placesBefore(tx, material_id, at).get(object_id) ?? {own: 0, customer: 0};
  return customer + objectOwn > Math.max(0, lay.own) + Math.max(0, lay.customer);
}

/**
 * What a move of the record to the object does to prices, to be shown before it is done. What was said aloud for a work
 * is its own price, though the list may have taken it over.
 */
export function planOutputMove(
  db: Database,
  lines: readonly {object_work_id: string; price: Money}[],
  objectId: string,
  record?: Pick<Output, 'llm_raw'>,
): OutputMoveLine[] {
  const told = record ? toldWorks(record).items : [];
  const there = new Map(listObjectPrice(db, objectId).map(line => [line.work_type_id, line]));
  const ids = lines.map(line => line.object_work_id);
  const here = new Map(objectWorksByIds(db, ids).map(line => [line.object_work_id, line]));
  // The record may have been on another object since.
  const toldIds = told.flatMap(({work_match}) => work_match ?? []);
  const typeOf = new Map(
    objectWorksByIds(db, toldIds).map(line => [line.object_work_id, line.work_type_id]),
  );
  return lines.flatMap(({object_work_id, price}) => {
    const work = here.get(object_work_id);
    if (!work) return [];
    const {work_type_id, name, unit} = work;
    const target = there.get(work_type_id);
    const isSaid = told.some(
      ({work_match, spoken_price}) =>
        typeOf.get(work_match ?? '') === work_type_id && spoken_price === price,
    );
    const isOwn = isSaid || price !== work.price;
    return {
      from_object_work_id: object_work_id,
      work_type_id,
      name,
      unit,
      old_price: price,
      new_price: target ? (isOwn ? price : target.price) : null,
      to_object_work_id: target?.object_work_id ?? null,
    };
  });
}

/** The price line on the other object for each line that moves; missing ones are added there. */
function attachOutputMove(
  tx: Database,
  objectId: string,
  moves: readonly OutputMoveLine[],
  deps: ServiceDeps,
): Map<string, string> {
  return new Map(
    moves.map(line => [
      line.from_object_work_id,
      line.to_object_work_id ??
        ensureObjectWork(tx, objectId, line.work_type_id, line.old_price, deps),
    ]),
  );
}
