import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {formatRub, qtyWithUnit, roundQty} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {OutputLine} from '#/ledger/output/outputs';
import {draftWriteoffs} from '#/ledger/output/outputs';
import type {Material} from '#/ledger/stock/materials';
import {issuesOnObject} from '#/ledger/stock/object-issues';
import type {PlaceId} from '#/ledger/stock/places';
import {availableForObject} from '#/ledger/stock/places';
import {previewWriteoff} from '#/ledger/stock/writeoff-booking';
import {isInUse} from '#/ledger/stock/reusable';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {sourceText} from '#/ledger/stock/writeoff-warnings';
import {readQty} from '#/ui/numbers/typed-numbers';
import type {OpenedOutput} from './open-output';
import type {OutputMove} from './output-state';
import type {Volumes} from './output-works';
import type {Returned} from './output-writeoffs';
import {linesToCheck, normOffByDefault, NOTHING_RETURNED} from './output-writeoffs';

/** The materials that norms propose for volumes as typed. */
export function proposedMaterials(db: Database, qty: Volumes): string[] {
  const items = Object.entries(qty).map(([object_work_id, text]) => ({
    object_work_id,
    qty: readQty(text).value ?? 0,
  }));
  return draftWriteoffs(db, items).map(line => line.material_id);
}

/**
 * The proposals that the opened record had left out. They stay out whatever becomes of its volumes,
 * in an edit and in a copy; only another work brings them back.
 */
export function leftOut(
  db: Database,
  {saved, start}: OpenedOutput,
  move: OutputMove | null,
  items: readonly OutputLine[],
): Readonly<Record<string, Quantity>> {
  if (!saved) return {};
  const works = new Set(move?.works ?? saved.items.map(line => line.object_work_id));
  const recorded = items.filter(line => works.has(line.object_work_id));
  return normOffByDefault(draftWriteoffs(db, recorded), new Set(Object.keys(start.entry.wo)), id =>
    isInUse(db, id, saved.output.object_id),
  );
}

type ReturnedMaterial = ReadonlyMap<string, Returned>;

function availableAt(db: Database, materialId: string, place: PlaceId, back: Returned): Quantity {
  return roundQty(availableForObject(db, materialId, place) + back.qty);
}

/** What the place can give, and at what price. */
export function stockLine(
  db: Database,
  material: Material,
  place: PlaceId,
  returned: ReturnedMaterial,
): string {
  const {id, unit, avg_price, is_reusable, stock_qty} = material;
  const price = `средняя ${formatRub(avg_price)}`;
  // A tool serves every object, wherever it lies.
  if (is_reusable) return `Всего ${qtyWithUnit(stock_qty, unit)}, ${price}`;
  const available = availableAt(db, id, place, returned.get(id) ?? NOTHING_RETURNED);
  const behind = isBrigadeObject(db, place) ? 'На объекте бригады' : 'На объекте и складе';
  const where = place ? behind : 'На складе';
  return `${where} ${qtyWithUnit(available, unit)}, ${price}`;
}

/** Tells where the quantity will come from, and whether there is enough. */
export function sourceLine(
  db: Database,
  {id, unit}: Pick<Material, 'id' | 'unit'>,
  objectId: string,
  qty: Quantity | null,
  returned: ReturnedMaterial,
): string {
  const back = returned.get(id) ?? NOTHING_RETURNED;
  const available = availableAt(db, id, objectId, back);
  if (qty === null || qty <= 0) return `всего ${qtyWithUnit(available, unit)}`;
  const source = sourceText(previewWriteoff(db, id, objectId, qty, back.again), unit);
  return qty > available ? `${source} - не хватает` : source;
}

/** What deserves a second look before the write-offs are booked. */
export function writeoffWarnings(
  db: Database,
  materials: ReadonlyMap<string, Material>,
  lines: readonly WriteoffLine[],
  objectId: PlaceId,
  returned: ReturnedMaterial,
): string[] {
  return issuesOnObject(db, objectId, materials, linesToCheck(lines, returned)).map(
    issue => issue.text,
  );
}
