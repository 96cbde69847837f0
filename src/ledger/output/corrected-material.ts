import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {materials} from '#/db/schema/ledger';
import type {CalledAlso, Quantity, WriteoffAllocation} from '#/domain';
import {
  alikeMaterials,
  allocateWriteoff,
  countsAs,
  isAboutSame,
  likeFirst,
  mapById,
  qtyOn,
  qtyWithUnit,
  roundQty,
  unitsAgree,
} from '#/domain';
import {placesBefore} from '#/ledger/past/history';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {lyingAs} from '#/ledger/stock/elsewhere';
import type {Material} from '#/ledger/stock/materials';
import {listMaterials, reusableOf} from '#/ledger/stock/materials';
import {isKnownToLack} from '#/ledger/stock/object-issues';
import {availableForObject, objectPlaceStock} from '#/ledger/stock/places';
import {isInUse} from '#/ledger/stock/reusable';
import type {DraftWriteoff, NormMaterials, WorkVolume} from './norm-material';
import {draftWriteoffs, normMaterials, qtyByWork, workTypes} from './norm-material';
import type {OutputForEdit} from './output-edits';
import {takenMaterial} from './output-edits';
import {putsInNone} from './put-in';
import type {OutputMaterial} from './outputs';
import {getOutputDetails, qtyByMaterial} from './outputs';

/**
 * A quantity that equals the norm times the volume was typed by nobody: it follows the volume and goes
 * with its work. Any other quantity stays. Nobody types how much of a tool is used.
 */
export function isByNorm(norms: NormMaterials, materialId: string, qty: Quantity | null): boolean {
  const norm = norms.get(materialId);
  return norm !== undefined && (norm.material.is_reusable || norm.qty === qty);
}

/** Work with the material that it takes by the norms. */
export interface NormedWork {
  works: readonly (CalledAlso & Pick<WorkVolume, 'object_work_id'> & {unit: string})[];
  volumes: ReadonlyMap<string, Quantity>;
  norms: NormMaterials;
}

export function normedWork(db: Database, volumes: readonly WorkVolume[]): NormedWork {
  const worked = volumes.filter(line => line.qty > 0);
  const sums = qtyByWork(worked);
  const works = objectWorksByIds(db, [...sums.keys()]);
  return {works, volumes: sums, norms: normMaterials(db, worked)};
}

/**
 * What to say of a quantity that stayed, though the work `before`, for which it was entered, is another
 * by now. `normOf` is the material whose norm would tell it: another may be taken in its place.
 */
export function staleQtyText(
  {name, unit, is_reusable}: Pick<Material, 'name' | 'unit' | 'is_reusable'>,
  {qty, normOf}: {qty: Quantity; normOf: string | null},
  before: NormedWork,
  now: NormedWork,
): string | null {
  // What was entered before any work was entered for work to come, and what is left of all work stands for itself.
  if (is_reusable || before.volumes.size === 0 || now.volumes.size === 0) return null;
  const [old, norm] = [before, now].map(({norms}) => {
    const asked = norms.get(normOf ?? '');
    return asked && (qtyOn({name, unit}, {qty: asked.qty, unit: asked.material.unit}) ?? undefined);
  });
  // Without a norm only its name tells that it goes with the work, or a quantity like 24 lamps for the 24 mounted.
  const isCalledLike = ({works}: NormedWork) => alikeMaterials(name, works).length > 0;
  const ofVolume = before.works.filter(work => before.volumes.get(work.object_work_id) === qty);
  const own = alikeMaterials(name, ofVolume);
  const served = own.length > 0 ? own : ofVolume;
  // For 30 m of laying he has used 31 m of cable.
  const ofUnit = before.works.filter(work => unitsAgree(work.unit, unit));
  const [measured] = alikeMaterials(name, ofUnit)
    .map(({object_work_id: id}) => [before.volumes.get(id) ?? 0, now.volumes.get(id) ?? 0] as const)
    // Nearer to the volume of now, it was typed for that, and the one before was a slip.
    .filter(
      ([volume, volumeNow]) => volume > 0 && Math.abs(qty - volume) < Math.abs(qty - volumeNow),
    );
  const isOther =
    old === undefined && norm === undefined
      ? (isCalledLike(before) && !isCalledLike(now)) ||
        measured !== undefined ||
        (served.length > 0 && served.every(work => now.volumes.get(work.object_work_id) !== qty))
      : old !== norm && !isAboutSame(qty, norm ?? 0);
  if (!isOther) return null;
  // Whoever had used more or less than the norm says does so again.
  const [usedFor, neededFor] = old && norm !== undefined ? [old, norm] : (measured ?? [0, 0]);
  const isOwn = neededFor > 0 && !isAboutSame(qty, old ?? 0);
  const asNorm = norm === undefined ? '' : `, по норме - ${qtyWithUnit(norm, unit)}`;
  const asBefore = isOwn
    ? `, а при таком же расходе нужно ${qtyWithUnit(roundQty((qty * neededFor) / usedFor), unit)}${asNorm}`
    : '';
  const byNorm = norm === undefined ? '' : `, а по норме нужно ${qtyWithUnit(norm, unit)}`;
  return `«${name}»: объём работ изменился, списание осталось прежним - ${qtyWithUnit(qty, unit)}${asBefore || byNorm}.`;
}

/**
 * Where a record takes so much from once it is corrected: from what lay there when it was entered, and where it lacked
 * some then, from what has come there since. An edit gives back what it took `before`.
 */
export function takenThen(
  db: Database,
  material_id: string,
  objectId: string,
  qty: Quantity,
  {at, again: before}: {at: string; again: WriteoffAllocation},
): WriteoffAllocation {
  const lay = placesBefore(db, material_id, at);
  const {own = 0, customer = 0} = lay.get(objectId) ?? {};
  const first = allocateWriteoff({objectOwn: own, objectCustomer: customer}, qty);
  const warehouse = Math.max(0, lay.get(null)?.own ?? 0);
  // What came later may have been there by the day of the work, and spared the warehouse.
  const isServedSince = before.customer + before.objectOwn > first.customer + first.objectOwn;
  const given = isServedSince ? Math.min(warehouse, before.warehouse) : warehouse;
  const lacking = roundQty(first.warehouse - given);
  if (lacking <= 0) return first;
  const now = objectPlaceStock(db, material_id, objectId);
  const objectCustomer = now.objectCustomer + before.customer - first.customer;
  const objectOwn = now.objectOwn + before.objectOwn - first.objectOwn;
  const since = allocateWriteoff({...now, objectCustomer, objectOwn}, lacking);
  return {
    customer: roundQty(first.customer + since.customer),
    objectOwn: roundQty(first.objectOwn + since.objectOwn),
    warehouse: roundQty(first.warehouse - since.customer - since.objectOwn),
  };
}

type Proposal = Pick<DraftWriteoff, 'material_id' | 'name' | 'qty' | 'unit'>;
type Card = Pick<Material, 'id' | 'name' | 'unit' | 'is_reusable'>;

/**
 * A record holds what was taken, not in place of what. Where a proposed material is missing, another
 * one written off in the very quantity that the norm gave for the work was taken instead. Whatever
 * else was written off is the user's own line, however alike the names.
 */
export function takenInstead(
  used: ReadonlyMap<string, Quantity | null>,
  proposals: readonly Proposal[],
  materials: ReadonlyMap<string, Card>,
): Map<string, string> {
  const instead = new Map<string, string>();
  const known = new Set(proposals.map(line => line.material_id));
  for (const {material_id, name, qty, unit} of proposals) {
    if (used.has(material_id) || materials.get(material_id)?.is_reusable) continue;
    const others = [...used].flatMap(([id, usedQty]) => {
      const material = materials.get(id);
      if (!material || material.is_reusable || known.has(id)) return [];
      return usedQty !== null && usedQty === qtyOn(material, {qty, unit}) ? material : [];
    });
    const taken = likeFirst(name, others)[0];
    if (!taken) continue;
    known.add(taken.id);
    instead.set(material_id, taken.id);
  }
  return instead;
}

/**
 * The material that the saved output had left out, with what its works would take of it now. It stays
 * out whatever becomes of their volumes; only another work brings it back.
 */
export function normOffByDefault(
  db: Database,
  {output, items}: Pick<OutputForEdit, 'output' | 'items'>,
  /** Proposed materials that it took, or took another for. */
  taken: ReadonlySet<string>,
  volumes: readonly WorkVolume[],
  isCopy = false,
): Readonly<Record<string, Quantity>> {
  const typeOf = workTypes(db, [...items, ...volumes]);
  const held = new Set(items.map(line => typeOf.get(line.object_work_id)));
  const recorded = volumes.filter(line => held.has(typeOf.get(line.object_work_id)));
  const left = [...normMaterials(db, recorded)].filter(
    ([id, {madeAt}]) =>
      !taken.has(id) &&
      // Nobody can have left out what no norm asked for yet: done again, the work takes it.
      (!isCopy || madeAt <= output.created_at) &&
      // Other work may have brought a tool to the object first, and then this one used it for nothing.
      !isInUse(db, id, output.object_id),
  );
  return Object.fromEntries(left.map(([id, {qty}]) => [id, qty]));
}

/** By the material that was used, its card and the one whose norm gives its quantity. What was typed has none. */
function normsBehind(
  db: Database,
  used: ReadonlyMap<string, Quantity>,
  volumes: readonly WorkVolume[],
): Map<string, {card: Material; normOf: string}> {
  const norms = normMaterials(db, volumes);
  const cards = mapById(listMaterials(db));
  const instead = takenInstead(used, draftWriteoffs(db, volumes), cards);
  return new Map(
    [
      ...[...used].flatMap(([id, qty]) => (isByNorm(norms, id, qty) ? [[id, id] as const] : [])),
      ...instead,
    ].map(([normOf, taken]) => [taken, {card: cards.get(taken)!, normOf}]),
  );
}

/** What a record has used that nobody has typed. */
export function takenByNorm(db: Database, record: string) {
  const {items, writeoffs} = getOutputDetails(db, record);
  const used = qtyByMaterial(writeoffs);
  return Array.from(normsBehind(db, used, items), ([material_id, {card}]) => {
    return {record, material_id, qty: used.get(material_id)!, name: card.name, unit: card.unit};
  });
}

export type TakenByNorm = ReturnType<typeof takenByNorm>[number];

/** Glue may go twice as far, but nobody lays sixty metres or sockets of fifty: there the receipt is still to come. */
const leastOfNorm = (unit: string): number =>
  ['м', 'м²', 'шт'].some(measure => countsAs(measure, unit)) ? 0.8 : 0.5;

/**
 * What the norms ask for beyond what there is, where most of it is there: a norm only guesses. The rest of what lies
 * there under another name was used all the same. Nothing as long as anything else is short: the user is told that he
 * writes off what there is.
 */
export function beyondStock(
  db: Database,
  objectId: string,
  lines: readonly OutputMaterial[],
  volumes: readonly WorkVolume[],
  thereIs = (id: string): Quantity => availableForObject(db, id, objectId),
): OutputMaterial[] {
  const used = qtyByMaterial(lines);
  const tools = reusableOf(db, lines);
  const lacking = [...used].flatMap(([material_id, qty]) => {
    const there = thereIs(material_id);
    const isAsked = there < qty && !tools.includes(material_id);
    return isAsked && !isKnownToLack(db, objectId, material_id) ? {material_id, there, qty} : [];
  });
  if (lacking.length === 0) return [];
  const byNorm = normsBehind(db, used, volumes);
  const isGuess = ({material_id, there, qty}: (typeof lacking)[number]) => {
    const card = byNorm.get(material_id)?.card;
    return card && there >= qty * leastOfNorm(card.unit) && !lyingAs(db, objectId, card);
  };
  return lacking.every(isGuess)
    ? lacking.map(({material_id, there, qty}) => ({material_id, qty: roundQty(qty - there)}))
    : [];
}

/** Names it: a record that takes less than before is warned of nothing else. */
export function beyondStockText(db: Database, lacking: readonly OutputMaterial[]): string {
  const cards = mapById(listMaterials(db));
  const lines = lacking.flatMap(({material_id, qty}) => {
    const card = cards.get(material_id);
    return card ? `«${card.name}» - ${qtyWithUnit(qty, card.unit)}` : [];
  });
  return `По норме не хватает: ${lines.join(', ')}. Если столько и взяли, а чек ещё не внесён, нажмите «Провести всё равно»: чек покроет недостачу.`;
}

/** What was used for the work `before`, for other volumes of the same works. */
export function usedForVolumes(
  db: Database,
  used: ReadonlyMap<string, Quantity>,
  before: readonly WorkVolume[],
  volumes: readonly WorkVolume[],
): Map<string, Quantity> {
  const behind = normsBehind(db, used, before);
  const norms = normMaterials(db, volumes);
  const qtyFor = (id: string) => {
    const {card, normOf} = behind.get(id) ?? {};
    const norm = norms.get(normOf ?? '');
    if (!card || !norm || norm.material.is_reusable) return undefined;
    return qtyOn(card, {qty: norm.qty, unit: norm.material.unit});
  };
  return new Map([...used].map(([id, qty]) => [id, qtyFor(id) ?? qty]));
}

/**
 * Two basins for two that were put in, 60 m of cable for 60 m that were laid: what was used in the very number of a work
 * that is called like it was told with the work, whatever its norm, and goes with it.
 */
export function partFor(
  db: Database,
  id: string,
  qty: Quantity | null,
  before: NormedWork,
  now: NormedWork,
): Quantity | null {
  const card = findRow(db, materials, id);
  if (!card || card.is_reusable) return null;
  const asMany = before.works.filter(work => {
    const isAsMany = before.volumes.get(work.object_work_id) === qty;
    return isAsMany && countsAs(work.unit, card.unit) && !putsInNone(work);
  });
  const putIn = alikeMaterials(card.name, asMany).map(work => now.volumes.get(work.object_work_id));
  const [volume = null, ...others] = new Set(putIn);
  return others.length === 0 ? volume : null;
}

/** What a saved output takes once its works are others, where nobody looks at its material. */
export function correctedMaterial(
  db: Database,
  saved: OutputForEdit,
  volumes: readonly WorkVolume[],
): OutputMaterial[] {
  const used = qtyByMaterial(takenMaterial(saved));
  const behind = normsBehind(db, used, saved.items);
  const own = new Map([...used].filter(([id]) => !behind.has(id)));
  const [before, now] = [normedWork(db, saved.items), normedWork(db, volumes)];
  const takenFor = new Map(Array.from(behind.values(), ({card, normOf}) => [normOf, card]));

  const taken = new Set([...used.keys(), ...takenFor.keys()]);
  const left = normOffByDefault(db, saved, taken, volumes);
  const byNorm = draftWriteoffs(db, volumes).filter(
    line => !own.has(line.material_id) && left[line.material_id] !== line.qty,
  );
  return [
    ...Array.from(own, ([material_id, qty]) => {
      return {material_id, qty: partFor(db, material_id, qty, before, now) ?? qty};
    }),
    ...byNorm.map(({material_id, ...asked}) => {
      const card = takenFor.get(material_id);
      return {material_id: card?.id ?? material_id, qty: (card && qtyOn(card, asked)) ?? asked.qty};
    }),
  ];
}
