import {and, eq, gt, isNull, lte, max, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {materials, materialStock, outputs, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {
  alikeMaterials,
  dayInWords,
  isAboutSame,
  localDay,
  qtyWithUnit,
  roundQty,
  totalQty,
  unitsAgree,
  writeoffDay,
} from '#/domain';
import type {Material} from '#/ledger/stock/materials';
import type {WriteoffIssue, WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {qtyByMaterial} from './outputs';

const workOf = (objectId: string, day: string) =>
  and(eq(outputs.object_id, objectId), eq(outputs.work_date, day));

/** What was written off by hand for a day whose work was never entered, but for the one that is `edited`. */
export function spentWithoutWork(
  db: Database,
  objectId: string,
  day: string,
  edited = '',
): Map<string, Quantity> {
  return hasLive(db, outputs, and(workOf(objectId, day), ne(outputs.id, edited)))
    ? new Map<string, Quantity>()
    : spentByHand(db, objectId, day);
}

/** What was written off by hand for a day, by material. */
export const spentByHand = (db: Database, objectId: string, day: string): Map<string, Quantity> =>
  sumByHand(writeoffsByHand(db, objectId, day));

const sumByHand = (lines: ReturnType<typeof allByHand>) =>
  qtyByMaterial(lines.filter(line => !line.from_report));

/** Without a work, from the draft of a bill, too. */
const writeoffsByHand = (db: Database, objectId: string, day: string) =>
  allByHand(db, objectId).filter(line => writeoffDay(line) === day);

/** How much of a material was written off by hand for the day and later ones. */
export const spentSince = (db: Database, objectId: string, id: string, day: string): Quantity =>
  totalQty(
    allByHand(db, objectId).filter(line => line.material_id === id && writeoffDay(line) >= day),
  );

/** All, or those entered since the day. */
function allByHand(db: Database, objectId: string, day = '') {
  const {id, material_id, qty, for_date, created_at, from_report, object_id} = writeoffs;
  const {name, unit} = materials;
  const isByHand = and(isNull(writeoffs.output_id), isNull(writeoffs.deleted_at));
  return db
    .select({id, material_id, qty, for_date, created_at, from_report, material: {name, unit}})
    .from(writeoffs)
    .innerJoin(materials, and(eq(materials.id, material_id), eq(materials.is_reusable, false)))
    .where(and(eq(object_id, objectId), gt(created_at, day), isByHand))
    .all();
}

type Card = Pick<Material, 'name' | 'unit'>;

const isAlike = (a: Card | undefined, b: Card) =>
  a !== undefined && unitsAgree(a.unit, b.unit) && alikeMaterials(a.name, [b]).length > 0;

const spentAlready = (
  {name, unit}: Card,
  qty: Quantity,
  when: string,
  by: 'вручную' | 'с работой',
) => `«${name}»: ${qtyWithUnit(qty, unit)} ${when} уже списано ${by}.`;

interface TakenTwice extends WriteoffIssue, WriteoffLine {
  /** The record would take it from another card, which may be another material. */
  isOther: boolean;
}

/**
 * Names what the record entered now would take a second time: the work, or a write-off by hand. A norm may
 * name another card than the one that was really used.
 */
export function takenTwice(
  spent: ReadonlyMap<string, Quantity>,
  cards: ReadonlyMap<string, Card>,
  lines: readonly WriteoffLine[],
  when: 'за этот день' | 'после этого дня' = 'за этот день',
): TakenTwice[] {
  const taken = lines.filter(line => line.qty > 0).map(line => line.material_id);
  return [...spent].flatMap(([id, qty]) => {
    const card = cards.get(id);
    if (!card) return [];
    const again =
      taken.find(other => other === id) ?? taken.find(other => isAlike(cards.get(other), card));
    if (!again) return [];
    const text = `${spentAlready(card, qty, when, 'вручную')} Не спишите второй раз.`;
    return [{material_id: again, qty, text, isOther: again !== id}];
  });
}

/**
 * Names what the work of a day would take a second time. Whoever writes off all that was used, as a bill advises, does
 * so under the last day that has work, and this one may be entered later.
 */
export function spentBeforeWork(
  db: Database,
  objectId: string,
  day: string,
  cards: ReadonlyMap<string, Card>,
  lines: readonly WriteoffLine[],
  spent = spentWithoutWork(db, objectId, day),
): TakenTwice[] {
  const ofDay = takenTwice(spent, cards, lines);
  if (hasLive(db, outputs, workOf(objectId, day))) return ofDay;
  const since = allByHand(db, objectId, day).filter(
    line => writeoffDay(line) < day && day < localDay(line.created_at),
  );
  return [...ofDay, ...takenTwice(sumByHand(since), cards, lines, 'после этого дня')];
}

/** What one answer can leave out of the record. Of two cables only the user knows whether he has used both. */
export const surelySpent = (again: readonly TakenTwice[]): readonly WriteoffLine[] =>
  again.some(({isOther}) => isOther) ? [] : again;

/** What the lines take beyond what was written off for them before. */
export function beyondSpent(
  lines: readonly WriteoffLine[],
  spent: readonly WriteoffLine[] = [],
): WriteoffLine[] {
  const left = qtyByMaterial(spent);
  return lines.flatMap(line => {
    const before = left.get(line.material_id) ?? 0;
    if (before === 0) return line;
    left.set(line.material_id, Math.max(0, roundQty(before - line.qty)));
    return line.qty > before ? {...line, qty: roundQty(line.qty - before)} : [];
  });
}

const lastWorkedOn = (db: Database, objectId: string, day: string): string | null =>
  db
    .select({last: max(outputs.work_date)})
    .from(outputs)
    .where(
      and(eq(outputs.object_id, objectId), lte(outputs.work_date, day), isNull(outputs.deleted_at)),
    )
    .get()?.last ?? null;

/**
 * Names what the work of the day has taken already, with the record that holds it; on a day without any, just as much
 * that the last work took: «спиши три решётки, что в пятницу поставили». About as much of another size
 * was used in place of what the norm names; anything else came on top. Without a day the lines are of what lies on the
 * object, and only another size is looked for, in all work since they came there.
 */
export function takenByWork(
  db: Database,
  objectId: string,
  day: string | null,
  cards: ReadonlyMap<string, Card>,
  lines: readonly WriteoffLine[],
): WriteoffIssue[] {
  const {material_id, qty, created_at, deleted_at, output_id} = writeoffs;
  const worked = day && (lastWorkedOn(db, objectId, day) ?? day);
  const isEarlier = worked !== day;
  const spent = db
    .select({record: outputs.id, material_id, qty, created_at})
    .from(outputs)
    .innerJoin(writeoffs, and(eq(output_id, outputs.id), isNull(deleted_at)))
    .innerJoin(materials, and(eq(materials.id, material_id), eq(materials.is_reusable, false)))
    .where(
      and(
        worked ? workOf(objectId, worked) : eq(outputs.object_id, objectId),
        isNull(outputs.deleted_at),
      ),
    )
    .orderBy(created_at)
    .all();
  return [...qtyByMaterial(lines)].flatMap(([id, qty]) => {
    const card = cards.get(id);
    if (!card || qty <= 0) return [];
    const since = day ? '' : cameThere(db, objectId, id);
    const taken = spent.filter(line => line.created_at > since);
    const byMaterial = qtyByMaterial(taken);
    const recordOf = (material: string) =>
      taken.filter(line => line.material_id === material).at(-1)?.record;
    const same = byMaterial.get(id);
    // Whoever goes to correct the record takes the figure along.
    const here = `Здесь - ${qtyWithUnit(qty, card.unit)}.`;
    if (worked && same !== undefined) {
      if (isEarlier && same !== qty) return [];
      const when = isEarlier ? `за ${dayInWords(worked)}` : 'за этот день';
      const text = `${spentAlready(card, same, when, 'с работой')} Не спишите второй раз. ${here}`;
      return {material_id: id, text, record: recordOf(id)};
    }
    const instead = [...byMaterial].find(
      ([other, used]) => other !== id && isAlike(cards.get(other), card) && isAboutSame(used, qty),
    );
    if (!instead || isEarlier) return [];
    const [other, used] = instead;
    const when = day ? 'за этот день' : 'здесь';
    const text = `${spentAlready(cards.get(other)!, used, when, 'с работой')} Если вместо него взяли «${card.name}», замените материал в записи работы. ${here}`;
    return {material_id: id, text, record: recordOf(other)};
  });
}

/** When the material was first brought to the object. */
function cameThere(db: Database, objectId: string, materialId: string): string {
  const {object_id, material_id, created_at} = materialStock;
  const isThere = and(eq(object_id, objectId), eq(material_id, materialId));
  return db.select({created_at}).from(materialStock).where(isThere).get()?.created_at ?? '';
}
