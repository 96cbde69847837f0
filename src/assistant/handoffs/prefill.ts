import {MAX_BULK_PRICE} from '#/assistant/prices/price-ops';
import type {AssistantProposal, MatchedLine, PulledWork} from '#/assistant/proposals/proposal';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {Money} from '#/domain';
import {bookDay, lineAmount, roundMoney, roundQty, rublesToKopecks, unitsAgree} from '#/domain';
import {assertNotBrigadePrice} from '#/ledger/crews/links';
import {getObject} from '#/ledger/objects/objects';
import {missingObjectWorks} from '#/ledger/prices/object-price-list';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {listMaterials} from '#/ledger/stock/materials';
import {idNow} from '#/ledger/successors';
import {matchMaterial} from '#/recognition/matching';
import type {VoiceBuyDraft} from '#/recognition/voice-buys';
import {boughtPack} from '#/recognition/bought-pack';
import {voiceBuyDrafts} from '#/recognition/voice-buys';
import type {ToolArgs} from '#/server/formats/assistant';
import type {ReceiptItem, ReceiptResult} from '#/server/formats/receipts';
import {totalOrNone} from '#/ui/numbers/typed-numbers';
import type {ChosenPlace} from '#/widgets/places/place-options';

type SaidLine = ToolArgs<'propose_receipt'>['lines'][number];
type SaidBuy = ToolArgs<'propose_buy_add'>['lines'][number];
type NamedObject = {id: string; name: string};

const SOME_ARE_NEW =
  'Часть позиций не нашёл на складе - станут новыми материалами, проверьте названия';

/** Low enough for the line to be marked for a look. */
const UNMATCHED_CONFIDENCE = 0.5;
const DOUBTFUL_CONFIDENCE = 0.6;

/** The object that a form is to write to; null for none. */
export function draftObject(db: Database, objectId: string): NamedObject;
export function draftObject(db: Database, objectId: string | null | undefined): NamedObject | null;
export function draftObject(db: Database, objectId: string | null | undefined): NamedObject | null {
  if (!objectId) return null;
  const object = getObject(db, objectId);
  if (!object) throw new DomainError(`Объекта ${objectId} нет - возьмите id из list_objects`);
  if (object.status !== 'active') {
    throw new DomainError(
      `Объект «${object.name}» завершён или в архиве - записывать на него нельзя`,
    );
  }
  return {id: object.id, name: object.name};
}

/**
 * What a form on a proposal starts from as the books are by now: a material may have been merged or
 * deleted since, and where the object is gone no place is chosen.
 */
export function proposedFields<Line extends {material_id: string | null}>(
  db: Database,
  objectId: string | null,
  lines: readonly Line[],
): {place: ChosenPlace; lines: Line[]} {
  const live = new Set(listMaterials(db).map(({id}) => id));
  return {
    place: objectId === null ? null : getObject(db, objectId)?.id,
    lines: lines.map(line => {
      const id = line.material_id && idNow(db, line.material_id);
      return {...line, material_id: id && live.has(id) ? id : null};
    }),
  };
}

export function pullWorks(db: Database, objectId: string): PulledWork[] {
  assertNotBrigadePrice(db, objectId);
  return missingObjectWorks(db, objectId).map(({work_type_id, ...work}) => ({
    workTypeId: work_type_id,
    ...work,
  }));
}

/** A line with a said price, or in another unit than its material, is never a sure one. */
export function matchLines(
  db: Database,
  lines: readonly SaidLine[],
  purpose: 'receipt' | 'writeoff',
  objectId: string | null = null,
): MatchedLine[] {
  const isReceipt = purpose === 'receipt';
  const meant = nameableMaterials(db, isReceipt ? null : objectId);
  const materials = meant.filter(material => isReceipt || !material.is_reusable);
  return lines.map(line => {
    const name = line.name.trim();
    const unit = line.unit.trim();
    const {material, confidence} = matchMaterial(name, materials);
    const said = isReceipt ? saidPrice(name, line.price_rub) : null;
    const average = isReceipt && material ? roundMoney(material.avg_price) : 0;
    const isDoubtful = said !== null || (material !== null && !unitsAgree(unit, material.unit));
    return {
      name,
      qty: roundQty(line.qty),
      unit: unit || (material?.unit ?? 'шт'),
      materialId: material?.id ?? null,
      materialName: material?.name ?? null,
      materialUnit: material?.unit ?? null,
      confidence: isDoubtful ? Math.min(DOUBTFUL_CONFIDENCE, confidence || 1) : confidence,
      price: said ?? (average > 0 ? average : null),
      priceSaid: said !== null,
    };
  });
}

function saidPrice(name: string, rubles: number | undefined): Money | null {
  if (rubles === undefined) return null;
  const price = rublesToKopecks(rubles);
  if (price > MAX_BULK_PRICE) throw new DomainError(`Цена слишком большая: «${name}»`);
  return price;
}

/** An item is tied to a material by its very name only: a purchase of that material closes it. */
export function buyPrefill(
  db: Database,
  lines: readonly SaidBuy[],
  dueDate: string | null,
  today: string,
): VoiceBuyDraft[] {
  const buys = lines.map(({name, qty = null, unit, who = 'self'}) => ({
    ...{name, qty, who, unit: unit?.trim() || null},
    ...{material_match: null, due_date: dueDate, note: null},
  }));
  return voiceBuyDrafts(buys, nameableMaterials(db), today, id => boughtPack(db, id));
}

/** The assistant's lines as if they had been read from a receipt. */
export function receiptPrefill({
  lines,
  supplier,
  doc_date = bookDay(new Date()),
}: Pick<AssistantProposal<'receipt'>, 'lines' | 'supplier' | 'doc_date'>): ReceiptResult {
  return {
    supplier: supplier ?? null,
    doc_date,
    total: null,
    source: 'voice',
    transcript: null,
    warnings: lines.some(line => !line.materialId) ? [SOME_ARE_NEW] : [],
    items: lines.map(receiptItem),
  };
}

function receiptItem({name, qty, unit, materialUnit, ...line}: MatchedLine): ReceiptItem {
  const price = line.price ?? 0;
  return {
    name,
    material_match: line.materialId,
    qty,
    unit: materialUnit && unitsAgree(unit, materialUnit) ? materialUnit : unit,
    price,
    // The form refuses such a line by its name; it has to open for that.
    amount: totalOrNone(() => lineAmount(qty, price)) ?? 0,
    confidence: line.confidence || UNMATCHED_CONFIDENCE,
  };
}
