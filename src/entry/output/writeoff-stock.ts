import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {
  alikeMaterials,
  countsAs,
  formatRub,
  qtyOn,
  qtyWithUnit,
  roundQty,
  totalQty,
  usedForNorm,
} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {takenMaterial} from '#/ledger/output/output-edits';
import type {OutputLine} from '#/ledger/output/outputs';
import {qtyByMaterial} from '#/ledger/output/outputs';
import type {NormedWork} from '#/ledger/output/corrected-material';
import {
  normOffByDefault,
  normedWork,
  staleQtyText,
  takenThen,
} from '#/ledger/output/corrected-material';
import type {DraftWriteoff} from '#/ledger/output/norm-material';
import {draftWriteoffs} from '#/ledger/output/norm-material';
import {unlikelyUse} from '#/ledger/output/unlikely-use';
import {inPlaceOf, usualInstead} from '#/ledger/output/usual-material';
import type {Material} from '#/ledger/stock/materials';
import {lyingInPlaceOf, sourceOrLying} from '#/ledger/stock/lying-stock';
import {issuesOnObject} from '#/ledger/stock/object-issues';
import type {PlaceId} from '#/ledger/stock/places';
import {availableForObject, placeQty} from '#/ledger/stock/places';
import {previewWriteoff} from '#/ledger/stock/writeoff-booking';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {sourceText} from '#/ledger/stock/writeoff-warnings';
import {readQty} from '#/ui/numbers/typed-numbers';
import type {OpenedOutput} from './open-output';
import type {OutputEntry, OutputState} from './output-state';
import {volumesOf} from './output-works';
import type {NormLine, Returned} from './output-writeoffs';
import {
  linesToCheck,
  normLines,
  NOTHING_RETURNED,
  returnedMaterial,
  writeoffLines,
} from './output-writeoffs';

/** The proposals that the opened record had left out. */
export function leftOut(
  db: Database,
  {saved, start, mode}: OpenedOutput,
  items: readonly OutputLine[],
): Readonly<Record<string, Quantity>> {
  if (!saved) return {};
  const used = takenMaterial(saved).map(line => line.material_id);
  const taken = new Set([...used, ...Object.keys(start.entry.woSwap)]);
  return normOffByDefault(db, saved, taken, items, mode === 'copy');
}

/** What the form takes off the stock: the lines for the norms, and all that is written off. */
export function formWriteoffs(
  db: Database,
  opened: OpenedOutput,
  {objectId, entry}: Pick<OutputState, 'objectId' | 'entry'>,
  items: readonly OutputLine[],
  materials: ReadonlyMap<string, Material>,
): {norms: NormLine[]; lines: WriteoffLine[]; byHand: Readonly<Record<string, string>>} {
  const off = leftOut(db, opened, items);
  const isRecorded = opened.saved !== null;
  const proposals = draftWriteoffs(db, items);
  const usual = objectId ? insteadOf(db, opened, objectId, proposals, materials) : {};
  const woSwap = {...usual, ...entry.woSwap};
  // Another quantity than the norm's was typed for what was really used.
  const isGuess = ({material_id: id, qty}: DraftWriteoff) =>
    !(id in woSwap) && (!(id in entry.wo) || readQty(entry.wo[id]!).value === qty);
  const own = proposals.filter(isGuess);
  const byHand = objectId ? addedInstead(db, opened, objectId, own, entry, materials) : {};
  const replaced = Object.fromEntries(Object.keys(byHand).map(id => [id, true]));
  const choices = {...entry, woSwap, woOff: {...replaced, ...entry.woOff}};
  const norms = normLines(proposals, choices, materials, off, isRecorded);
  return {norms, lines: writeoffLines(norms, entry.extraWo), byHand};
}

/**
 * What new work takes in place of what the norms propose, and corrected work where only its wrong volume needed more
 * than there was.
 */
function insteadOf(
  db: Database,
  {saved, edited}: OpenedOutput,
  objectId: string,
  proposals: readonly DraftWriteoff[],
  materials: ReadonlyMap<string, Material>,
): Record<string, string> {
  const usual = (asked: readonly DraftWriteoff[]) =>
    usualInstead(db, objectId, asked, materials, edited?.output.id);
  if (!saved) return usual(proposals);
  if (!edited) return {};
  const before = usual(draftWriteoffs(db, edited.items));
  const returned = returnedMaterial(edited.writeoffs, objectId, true);
  const isUsed = ({material_id: id, qty}: DraftWriteoff) =>
    returned.has(id) && availableAt(db, id, objectId, returned.get(id)) >= qty;
  const kept = new Set([
    ...Object.keys(before),
    ...proposals.filter(isUsed).map(line => line.material_id),
  ]);
  return Object.fromEntries(Object.entries(usual(proposals)).filter(([id]) => !kept.has(id)));
}

/** By what the norms propose though there is none of it, what the user has added himself: both would be billed. */
function addedInstead(
  db: Database,
  {edited}: OpenedOutput,
  objectId: string,
  proposals: readonly DraftWriteoff[],
  {extraWo}: OutputEntry,
  materials: ReadonlyMap<string, Material>,
): Record<string, string> {
  const lines = writeoffLines([], extraWo);
  if (lines.length === 0) return {};
  const added = qtyByMaterial(lines);
  const returned = returnedMaterial(edited?.writeoffs ?? [], objectId, true);
  const likely = ({material_id}: DraftWriteoff) =>
    lyingForMissing(db, materials.get(material_id)!, objectId, returned);
  return inPlaceOf(proposals, materials, likely, id => added.get(id) ?? 0);
}

/** What lies there and may have been used for material of which there isn't as much: not what is `taken` for itself. */
export function lyingForMissing(
  db: Database,
  material: Material,
  objectId: string,
  returned: ReturnedMaterial,
  {qty = 0, taken = []}: {qty?: Quantity | null; taken?: readonly WriteoffLine[]} = {},
) {
  const available = availableAt(db, material.id, objectId, returned.get(material.id));
  if ((available > 0 && available >= (qty ?? 0)) || material.is_reusable) return [];
  const isTaken = ({id}: {id: string}) => taken.some(line => line.material_id === id);
  return lyingInPlaceOf(db, objectId, material).filter(card => !isTaken(card));
}

/**
 * What was typed, with the material whose norm tells how much the work takes: itself, or one that was left out, in
 * whose place it is used.
 */
function typedMaterial(
  materials: ReadonlyMap<string, Material>,
  norms: readonly NormLine[],
  {wo, woFor = {}, extraWo}: OutputEntry,
  {norms: asked}: NormedWork,
) {
  const left = norms.flatMap(({id, off}) => (off && asked.has(id) && materials.get(id)) || []);
  const typed = norms.flatMap(({id, material_id, qty, off}) =>
    off || !(id in wo) ? [] : {id, material_id, qty, since: woFor[id]},
  );
  const extra = extraWo.map(({material_id, qty, qtyFor}) => {
    return {id: null, material_id: material_id ?? '', qty: readQty(qty).value, since: qtyFor};
  });
  return [...typed, ...extra].flatMap(({id, material_id, qty, since}) => {
    const material = materials.get(material_id);
    if (!material || qty === null) return [];
    const isAsked = id !== null && asked.has(id);
    const normOf = isAsked ? id : (alikeMaterials(material.name, left)[0]?.id ?? id);
    return {id, material, qty, since, normOf};
  });
}

/** Names the quantities that stayed though the work that they were entered for is another by now. */
export function staleQuantities(
  db: Database,
  materials: ReadonlyMap<string, Material>,
  norms: readonly NormLine[],
  entry: OutputEntry,
  now: NormedWork,
): string[] {
  const typed = typedMaterial(materials, norms, entry, now);
  const isAsked = ({normOf}: (typeof typed)[number]) => normOf !== null && now.norms.has(normOf);
  const added = typed.filter(line => !isAsked(line));
  // Two sections of a cable share what the norm asks of one.
  const sharedBy = ({material}: (typeof typed)[number]) => {
    const {name, unit} = material;
    const used = usedForNorm(unit)(
      name,
      added.map(line => line.material),
    );
    return added.filter(line => used.includes(line.material) && line.material.unit === unit);
  };
  const shared = typed.filter(isAsked).map(line => [line, ...sharedBy(line)]);
  const rest = added.filter(line => !shared.flat().includes(line));
  const sorts = partsTogether(db, rest);
  const alone = rest.filter(line => !sorts.flat().includes(line)).map(line => [line]);
  const texts = [...shared, ...sorts, ...alone].flatMap(lines => {
    const [{material, normOf}] = lines as [(typeof typed)[number]];
    const name = lines.map(line => line.material.name).join(' и ');
    const together = {qty: totalQty(lines), normOf};
    const texts = lines.flatMap(({since}) => {
      const before = since && normedWork(db, volumesOf(since));
      return (before && staleQtyText({...material, name}, together, before, now)) ?? [];
    });
    return texts.slice(0, 1);
  });
  return [...new Set(texts)];
}

/** One mixer of each make, for two that were put in. */
function partsTogether(db: Database, typed: ReturnType<typeof typedMaterial>) {
  if (typed.length < 2) return [];
  const since = typed.find(line => line.since)?.since;
  const before = normedWork(db, volumesOf(since ?? {}));
  return before.works.flatMap(({object_work_id, name, unit}) => {
    const cards = typed.map(line => line.material).filter(card => countsAs(unit, card.unit));
    const like = alikeMaterials(name, cards);
    const parts = typed.filter(line => like.includes(line.material));
    const isAll = totalQty(parts) === before.volumes.get(object_work_id);
    return isAll && parts.length > 1 ? [parts] : [];
  });
}

/** Names typed quantities that are hardly right, and what is added by hand though the work takes it by its norm. */
export function typedDoubts(
  db: Database,
  {saved, start}: Pick<OpenedOutput, 'saved' | 'start'>,
  materials: ReadonlyMap<string, Material>,
  norms: readonly NormLine[],
  entry: OutputEntry,
  work: NormedWork,
): string[] {
  const typed = typedMaterial(materials, norms, entry, work);
  return typed.flatMap(({id, material, qty, normOf}) => {
    const {name, unit, is_reusable} = material;
    if (is_reusable) return [];
    const taken = norms.find(line => !line.off && line.material_id === material.id);
    if (id === null && taken?.qty) {
      const [byNorm, more] = [taken.qty, qty].map(some => qtyWithUnit(some, unit));
      return `«${name}»: по норме уже списывается ${byNorm}, а вы добавили ещё ${more}.`;
    }
    // What the record came with was asked about when it was entered.
    if (saved && id !== null && entry.wo[id] === start.entry.wo[id]) return [];
    const norm = work.norms.get(normOf ?? '');
    const asked = norm ? qtyOn(material, {qty: norm.qty, unit: norm.material.unit}) : null;
    const others = typed.flatMap(other => (other.material === material ? [] : other.material));
    const isAlone = alikeMaterials(material.name, others).length === 0;
    return unlikelyUse(db, material, qty, asked, isAlone) ?? [];
  });
}

/** A tool counts once on each object, however many pieces are typed. */
export const toolDoubts = (
  materials: ReadonlyMap<string, Material>,
  typed: readonly WriteoffLine[],
): string[] =>
  typed.flatMap(({material_id, qty}) => {
    const material = materials.get(material_id);
    if (!material?.is_reusable || qty <= 1) return [];
    const pieces = qtyWithUnit(qty, material.unit);
    return `«${material.name}»: многоразовое считается на объекте один раз, а не ${pieces}. Чтобы вошло всё, заведите комплект одним материалом.`;
  });

/** What the customer pays for a tool: its use costs the object only a share of that. */
export function toolPriceText(
  db: Database,
  {is_reusable, bill_price, avg_price}: Material,
  objectId: string,
): string | null {
  const price = bill_price ?? avg_price;
  if (!is_reusable || price === 0 || isBrigadeObject(db, objectId)) return null;
  const isOwn = bill_price !== null;
  return `Заказчику в отчёт один раз за объект: ${formatRub(price)}${isOwn ? '' : ', вся цена покупки. Другую задайте в карточке материала'}`;
}

type ReturnedMaterial = ReadonlyMap<string, Returned>;

/** What the place can give once an edit has given `back` what it took. */
export function availableAt(
  db: Database,
  materialId: string,
  place: PlaceId,
  back: Returned = NOTHING_RETURNED,
): Quantity {
  const {customer, objectOwn} = back.again;
  // What comes back makes up for what was taken without being there, before it can be taken again.
  const madeUpFor = (at: PlaceId, qty: Quantity) =>
    Math.min(qty, Math.max(0, -placeQty(db, materialId, at).own));
  const missing = madeUpFor(place, objectOwn) + madeUpFor(null, back.qty - customer - objectOwn);
  return roundQty(availableForObject(db, materialId, place) + back.qty - missing);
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
  const back = returned.get(id);
  // What was used on another object without being there may have come from here.
  const inAll = Math.max(0, roundQty(stock_qty + (back?.qty ?? 0)));
  const available = Math.min(inAll, availableAt(db, id, place, back));
  const behind = isBrigadeObject(db, place) ? 'На объекте бригады' : 'На объекте и складе';
  const where = place ? behind : 'На складе';
  return `${where} ${qtyWithUnit(available, unit)}, ${price}`;
}

/** Tells where the quantity will come from, and whether there is enough. */
export function sourceLine(
  db: Database,
  material: Pick<Material, 'id' | 'name' | 'unit'>,
  objectId: string,
  qty: Quantity | null,
  returned: ReturnedMaterial,
): string {
  const {id, unit} = material;
  const back = returned.get(id) ?? NOTHING_RETURNED;
  const available = availableAt(db, id, objectId, back);
  if (qty === null || qty <= 0) return `всего ${qtyWithUnit(available, unit)}`;
  const {at, again} = back;
  const isOther = qty !== roundQty(again.customer + again.objectOwn + again.warehouse);
  const taken =
    at && isOther && !isBrigadeObject(db, objectId)
      ? takenThen(db, id, objectId, qty, {at, again})
      : previewWriteoff(db, id, objectId, qty, again);
  const isShort = qty > available && !back.isElsewhere;
  const source = sourceText(taken, unit) + (isShort ? ' - не хватает' : '');
  return sourceOrLying(db, objectId, material, taken, source);
}

/** Litres can't be told in cans whose size the card doesn't name. */
export function toCountAnew({qty, asked}: NormLine, {unit}: Pick<Material, 'unit'>): string | null {
  if (qty !== null || asked.qty === 0 || countsAs(asked.unit, unit)) return null;
  return `по норме ${qtyWithUnit(asked.qty, asked.unit)} - пересчитайте количество в ${unit}`;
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
