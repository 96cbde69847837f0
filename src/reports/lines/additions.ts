import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {Money, Period, Quantity, ReportLine} from '#/domain';
import {
  kopecks,
  localDay,
  markAdjusted,
  markupPrice,
  qtyWithUnit,
  roomInBill,
  roundQty,
} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {deleteOutput, getOutputForEdit} from '#/ledger/output/output-edits';
import {createOutput, getOutputDetails} from '#/ledger/output/outputs';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {ListedMaterial, Material} from '#/ledger/stock/materials';
import {getMaterialOrThrow, listMaterials} from '#/ledger/stock/materials';
import {availableForObject, placeQty} from '#/ledger/stock/places';
import {BrigadeShortError, writeoffMaterial} from '#/ledger/stock/writeoff-booking';
import {correctWriteoffQty, getWriteoff, revertWriteoffs} from '#/ledger/stock/writeoff-edits';
import {periodZoneCount} from './period-model';

interface StockMaterialInput {
  objectId: string;
  period: Period;
  materialId: string;
  qty: Quantity;
  /** Whether it is written off to the object as well, or only billed. */
  writeoff: boolean;
  markupPct: number;
}

interface PeriodWorkInput {
  objectId: string;
  period: Period;
  objectWorkId: string;
  qty: Quantity;
  markupPct: number;
  /** Where on the site. */
  note?: string | null;
  /** Whether the report is split by zones. */
  zones?: boolean;
}

/** What a report adds to the books belongs to its days: today, else the nearest of them. */
function recordDay({from, to}: Period, deps: ServiceDeps): string {
  const today = localDay(deps.now());
  if (today < from) return from;
  return today > to ? to : today;
}

function addedLine(
  fact: {source_id: string; name: string; unit: string; qty: Quantity; price: Money},
  markupPct: number,
): Omit<ReportLine, 'kind'> {
  return {
    source_id: fact.source_id,
    name: fact.name,
    unit: fact.unit,
    qty_fact: fact.qty,
    price_fact: fact.price,
    qty_billed: fact.qty,
    price_billed: markupPrice(fact.price, markupPct),
    is_adjusted: markupPct !== 0,
  };
}

export interface StockChoice extends ListedMaterial {
  available: Quantity;
}

/** What a report of the object can take from stock: nothing that lies on other objects. */
export function stockFor(db: Database, objectId: string): StockChoice[] {
  return listMaterials(db)
    .filter(({own_qty}) => own_qty > 0)
    .map(material => ({...material, available: availableForObject(db, material.id, objectId)}))
    .filter(({available}) => available > 0);
}

function requireOwn(tx: Database, {id, name}: Material, objectId: string): void {
  if (placeQty(tx, id, objectId).customer === 0) return;
  throw new DomainError(
    `«${name}» на объекте есть от заказчика - его не выставляют. Спишите выработкой или вручную.`,
  );
}

function requireAvailable(tx: Database, material: Material, objectId: string, qty: Quantity): void {
  const available = availableForObject(tx, material.id, objectId);
  if (qty <= available) return;
  if (isBrigadeObject(tx, objectId)) {
    throw new BrigadeShortError(tx, material, objectId, roundQty(qty - available));
  }
  throw new DomainError(
    `На объекте и складе ${qtyWithUnit(available, material.unit)} - больше не списать. Материал на другом объекте сначала переместите.`,
  );
}

/** Material from earlier purchases that goes into this report. */
export function addStockMaterial(
  db: Database,
  {objectId, period, materialId, writeoff, markupPct, ...input}: StockMaterialInput,
  deps: ServiceDeps,
): ReportLine {
  const qty = roundQty(input.qty);
  if (!(qty > 0)) throw new DomainError('Количество должно быть больше нуля');
  return db.transaction(tx => {
    const material = getMaterialOrThrow(tx, materialId);
    const {name, unit, avg_price, is_reusable} = material;
    requireOwn(tx, material, objectId);
    if (!writeoff) {
      const billed = addedLine(
        {source_id: materialId, name, unit, qty, price: avg_price},
        markupPct,
      );
      const unknownToBooks = {qty_fact: 0, price_fact: 0, price_base: avg_price, is_adjusted: true};
      return {kind: 'material', stock: true, ...billed, ...unknownToBooks};
    }

    if (is_reusable) {
      throw new DomainError(
        `«${name}» - многоразовое: отметьте использование в дни отчёта («Склад» → «Списать»), и оно встанет в отчёт.`,
      );
    }
    requireAvailable(tx, material, objectId, qty);
    const for_date = recordDay(period, deps);
    const taken = {material_id: materialId, qty, object_id: objectId, for_date, from_report: true};
    const id = writeoffMaterial(tx, taken, deps);
    const price = kopecks(Math.round(getWriteoff(tx, id).cost / qty));
    const line = addedLine({source_id: materialId, name, unit, qty, price}, markupPct);
    return {kind: 'material', stock: true, ...line, writeoff_ids: [id]};
  });
}

/** Work that was done in the period and forgotten in the books; its line stands in the zone where they have it. */
export function addPeriodWork(
  db: Database,
  {objectId, period, objectWorkId, markupPct, note, zones, ...input}: PeriodWorkInput,
  deps: ServiceDeps,
): ReportLine {
  const qty = roundQty(input.qty);
  if (!(qty > 0)) throw new DomainError('Объём должен быть больше нуля');
  return db.transaction(tx => {
    const output = {
      object_id: objectId,
      work_date: recordDay(period, deps),
      items: [{object_work_id: objectWorkId, qty}],
      writeoffs: [],
      note,
    };
    const id = createOutput(tx, output, deps);
    const [work] = getOutputDetails(tx, id).items;
    const [priced] = objectWorksByIds(tx, [objectWorkId]);
    const fact = {...work!, source_id: priced!.work_type_id};
    // With it the work may have come to stand in a zone, and so to be split.
    const zone = zones &&
      periodZoneCount(tx, objectId, period) > 0 && {
        zone: roomInBill(note),
      };
    return {kind: 'work', ...zone, ...addedLine(fact, markupPct), output_ids: [id]};
  });
}

/** Takes the work that the line added out of the books, all or none; returns how much it was. */
export function removePeriodWork(
  db: Database,
  {output_ids = []}: ReportLine,
  deps: ServiceDeps,
): Quantity {
  return db.transaction(tx => {
    let removed = 0;
    for (const id of output_ids) {
      const output = getOutputForEdit(tx, id);
      if (!output) continue;
      deleteOutput(tx, id, deps);
      for (const {qty} of output.items) removed = roundQty(removed + qty);
    }
    return removed;
  });
}

/** Gives back the material that the line wrote off. */
export function removeStockMaterial(
  db: Database,
  {writeoff_ids = []}: ReportLine,
  deps: ServiceDeps,
): void {
  db.transaction(tx => revertWriteoffs(tx, writeoff_ids, deps));
}

/** The line has written off what it bills. Of several write-offs the last ones give or take the difference. */
export function writeOffAsBilled<Line extends ReportLine>(
  db: Database,
  objectId: string,
  line: Line,
  deps: ServiceDeps,
): Line {
  const {writeoff_ids = [], qty_billed, qty_fact} = line;
  return db.transaction(tx => {
    let missing = roundQty(qty_billed - qty_fact);
    if (missing > 0) {
      const material = getMaterialOrThrow(tx, line.source_id!);
      requireOwn(tx, material, objectId);
      requireAvailable(tx, material, objectId, missing);
    }
    const ids: string[] = [];
    for (const id of [...writeoff_ids].reverse()) {
      const {qty: before} = getWriteoff(tx, id);
      const qty = Math.max(0, roundQty(before + missing));
      missing = roundQty(missing - (qty - before));
      if (qty === 0) revertWriteoffs(tx, [id], deps);
      else ids.unshift(qty === before ? id : correctWriteoffQty(tx, id, qty, deps));
    }
    return markAdjusted({...line, qty_fact: qty_billed, writeoff_ids: ids});
  });
}
