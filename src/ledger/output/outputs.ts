import {and, desc, eq, inArray, isNotNull, isNull} from 'drizzle-orm';
import {addRow} from '#/db/add-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {
  materials,
  objects,
  objectWorks,
  outputItems,
  outputPhotos,
  outputs,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Money, OutputSource, Quantity} from '#/domain';
import {groupBy, isIsoDate, mapById, roundQty, summedQty} from '#/domain';
import {assertPlaceWritable} from '#/ledger/crews/guards';
import {isBrigadeObject} from '#/ledger/crews/links';
import {brigadeRecordSaved} from '#/ledger/crews/record-hooks';
import {lineAmountToStore, totalToStore} from '#/ledger/limits';
import {OBJECT_GONE, placeToStore} from '#/ledger/objects/place-to-store';
import {useOnObject} from '#/ledger/stock/reusable';
import type {Writeoff, WriteoffInput} from '#/ledger/stock/writeoff-booking';
import {copyWriteoff, writeoffMaterial} from '#/ledger/stock/writeoff-booking';

/** The longest note an output keeps. */
export const NOTE_MAX = 300;

export type Output = typeof outputs.$inferSelect;

export interface OutputLine {
  /** The work's line in the object's price list. */
  object_work_id: string;
  qty: Quantity;
  /** Without one, the price of the object's price list. */
  price?: Money;
}

export type OutputMaterial = Pick<
  WriteoffInput,
  'material_id' | 'qty' | 'history' | 'taken' | 'warehouse'
>;

/** What several lines have of each material. */
export const qtyByMaterial = (lines: readonly Pick<OutputMaterial, 'material_id' | 'qty'>[]) =>
  summedQty(lines.map(({material_id, qty}) => [material_id, qty]));

export interface OutputInput {
  object_id: string;
  work_date: string;
  items: readonly OutputLine[];
  writeoffs: readonly OutputMaterial[];
  /** Write-offs of an earlier version that this one has as they were. */
  kept?: readonly Writeoff[];
  photo_uris?: readonly string[] | null;
  source?: OutputSource | null;
  transcript?: string | null;
  llm_raw?: string | null;
  note?: string | null;
  /** Whoever entered it has seen what the norms ask for: what is missing was left out on purpose. */
  material_checked?: boolean;
  /** Works that an earlier version of the record holds, though they have left the price list since. */
  allow_removed_work_ids?: readonly string[] | null;
  /** The output that an edit takes out for this one. */
  replaces?: string | null;
  /** Where it keeps its place among the records of the day: when an earlier version was recorded. */
  recorded_at?: string;
}

type ListedOutput = Pick<Output, 'id' | 'object_id' | 'work_date' | 'total' | 'source' | 'note'> & {
  object_name: string;
};

export interface OutputDetails {
  items: {
    object_work_id: string;
    name: string;
    unit: string;
    qty: Quantity;
    price: Money;
    amount: Money;
  }[];
  writeoffs: {
    material_id: string;
    name: string;
    unit: string;
    qty: Quantity;
    cost: Money;
    is_consumable: boolean;
  }[];
}

const isPrice = (price: Money) => Number.isInteger(price) && price >= 0;

const NO_VOLUME = 'Объём работ должен быть больше нуля';

/** For a form, whose works have names: those among them whose volumes can't be recorded. */
export function requireVolumes(refused: readonly string[]): void {
  if (refused.length === 0) return;
  const works = refused.map(name => `«${name}»`).join(', ');
  throw new DomainError(`${NO_VOLUME}. Проверьте число: ${works}`);
}

function workedLines({work_date, items}: OutputInput): OutputLine[] {
  if (!isIsoDate(work_date)) throw new DomainError('Некорректная дата работ');
  const lines = items
    .filter(line => line.qty !== 0)
    .map(line => ({...line, qty: roundQty(line.qty)}));
  if (lines.length === 0) throw new DomainError('Укажите объём хотя бы по одной работе');
  if (lines.some(line => !(line.qty > 0))) {
    throw new DomainError(NO_VOLUME);
  }
  if (lines.some(line => line.price !== undefined && !isPrice(line.price))) {
    throw new DomainError('Цена должна быть в рублях и не меньше нуля');
  }
  return lines;
}

/** On a crew object the owner's prices hold, whatever was typed. */
function priceLines(
  db: Database,
  {object_id, allow_removed_work_ids}: OutputInput,
  lines: readonly OutputLine[],
) {
  const ownerPrices = isBrigadeObject(db, object_id);
  const ids = lines.map(line => line.object_work_id);
  const works = mapById(db.select().from(objectWorks).where(inArray(objectWorks.id, ids)).all());
  return lines.map(({object_work_id, qty, price: typed}) => {
    const work = works.get(object_work_id);
    if (work?.object_id !== object_id) {
      throw new DomainError('Работа не из прайса этого объекта');
    }
    if (work.deleted_at && !allow_removed_work_ids?.includes(work.id)) {
      throw new DomainError('Работа убрана из прайса объекта - верните её в прайсе объекта');
    }
    const price = ownerPrices ? work.price : (typed ?? work.price);
    return {object_work_id, qty, price, amount: lineAmountToStore(qty, price)};
  });
}

export function createOutput(db: Database, input: OutputInput, deps: ServiceDeps): string {
  return db.transaction(tx => {
    const id = writeOutput(tx, input, deps);
    brigadeRecordSaved(tx, 'outputs', id, deps, input.replaces);
    return id;
  });
}

/**
 * The one way an output is written: by hand, dictated, edited or brought back. It is reported to the owner of a crew
 * object once it is settled where its material came from, which is the caller's last step.
 */
export function writeOutput(db: Database, input: OutputInput, deps: ServiceDeps): string {
  const worked = workedLines(input);
  return db.transaction(tx => {
    const {object_id, work_date} = input;
    if (!placeToStore(tx, object_id, deps)) throw new DomainError(OBJECT_GONE);
    assertPlaceWritable(tx, object_id, deps);
    const lines = priceLines(tx, input, worked);

    const output = {
      ...stamp(deps),
      ...(input.recorded_at && {created_at: input.recorded_at}),
      object_id,
      work_date,
      source: input.source ?? ('manual' as const),
      transcript: input.transcript ?? null,
      llm_raw: input.llm_raw ?? null,
      note: input.note?.trim().slice(0, NOTE_MAX) || null,
      total: totalToStore(lines),
      material_checked: input.material_checked ?? false,
    };
    tx.insert(outputs).values(output).run();
    const ofOutput = {output_id: output.id};
    for (const line of lines) addRow(tx, outputItems, {...ofOutput, ...line}, deps);
    for (const uri of input.photo_uris ?? []) addRow(tx, outputPhotos, {...ofOutput, uri}, deps);
    for (const old of input.kept ?? []) copyWriteoff(tx, old, ofOutput, deps);
    for (const used of input.writeoffs) takeMaterial(tx, output, used, deps);
    return output.id;
  });
}

function takeMaterial(
  tx: Database,
  output: Pick<Output, 'id' | 'object_id' | 'work_date'>,
  {material_id, qty, history, taken, warehouse}: OutputMaterial,
  deps: ServiceDeps,
): void {
  if (qty <= 0) return;
  const place = {material_id, object_id: output.object_id, output_id: output.id};
  if (findRow(tx, materials, material_id)?.is_reusable) {
    const entered_at = history?.entered_at;
    useOnObject(tx, {...place, use_date: output.work_date, entered_at}, deps);
  } else {
    writeoffMaterial(tx, {...place, qty, history, taken, warehouse}, deps);
  }
}

/** Newest days first; without an object, those of all objects. */
export function listOutputs(db: Database, objectId?: string | null, limit = 50): ListedOutput[] {
  return db
    .select({
      id: outputs.id,
      object_id: outputs.object_id,
      object_name: objects.name,
      work_date: outputs.work_date,
      total: outputs.total,
      source: outputs.source,
      note: outputs.note,
    })
    .from(outputs)
    .innerJoin(objects, eq(objects.id, outputs.object_id))
    .where(and(isNull(outputs.deleted_at), objectId ? eq(outputs.object_id, objectId) : undefined))
    .orderBy(desc(outputs.work_date), desc(outputs.created_at))
    .limit(limit)
    .all();
}

/** The works and the material written off, also of records that `areGone`; uses of reusable material are no part of it. */
export function outputDetails(
  db: Database,
  outputIds: readonly string[],
  {areGone = false} = {},
): (outputId: string) => OutputDetails {
  const isRead = areGone ? isNotNull : isNull;
  const items = db
    .select({
      output_id: outputItems.output_id,
      object_work_id: outputItems.object_work_id,
      name: workTypes.name,
      unit: workTypes.unit,
      qty: outputItems.qty,
      price: outputItems.price,
      amount: outputItems.amount,
    })
    .from(outputItems)
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(and(isOneOf(outputItems.output_id, outputIds), isRead(outputItems.deleted_at)))
    .orderBy(storageOrder(outputItems))
    .all();
  const used = db
    .select({
      output_id: writeoffs.output_id,
      material_id: writeoffs.material_id,
      name: materials.name,
      unit: materials.unit,
      qty: writeoffs.qty,
      cost: writeoffs.cost,
      is_consumable: materials.is_consumable,
    })
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .where(and(isOneOf(writeoffs.output_id, outputIds), isRead(writeoffs.deleted_at)))
    .orderBy(storageOrder(writeoffs))
    .all();
  const itemsOf = groupBy(items, item => item.output_id);
  const usedFor = groupBy(used, writeoff => writeoff.output_id);
  const bare = <Row extends {output_id: unknown}>({output_id: _, ...row}: Row) => row;
  return outputId => ({
    items: itemsOf.get(outputId)?.map(bare) ?? [],
    writeoffs: usedFor.get(outputId)?.map(bare) ?? [],
  });
}

export function getOutputDetails(db: Database, outputId: string): OutputDetails {
  return outputDetails(db, [outputId])(outputId);
}
