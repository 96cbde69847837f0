import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {materials, outputItems, outputs} from '#/db/schema/ledger';
import type {CalledAlso, Quantity} from '#/domain';
import {alikeMaterials, countsAs, groupBy, mapById, roundQty, totalQty} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {worksWithOwnNorm} from '#/ledger/prices/norms';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {lyingInPlaceOf} from '#/ledger/stock/lying-stock';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {WriteoffIssue, WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import type {WorkVolume} from './norm-material';
import {liveWriteoffs} from './output-edits';
import type {OutputMaterial} from './outputs';

const MOST_SORTS = 3;

type Named = CalledAlso & {unit: string};

const PUTS_IN = /установ|замен|(?<!де)монтаж/i;
const PUTS_IN_NONE = /демонтаж|^(?:снят|подтя|(?:по|про|о)?чист(?:к|ить)|(?:от)?регулиров)/i;

/** «Подтяжка крана» leaves the tap that is there, and so does its repair; that of plaster takes plaster. */
export function putsInNone({name, unit}: Named): boolean {
  const isRepair = /^ремонт/i.test(name) && countsAs('шт', unit);
  return (isRepair || PUTS_IN_NONE.test(name)) && !PUTS_IN.test(name);
}

export const isPutInBy = (work: Named, part: Named): boolean =>
  !putsInNone(work) &&
  countsAs(part.unit, work.unit) &&
  alikeMaterials(work.name, [part]).length > 0;

/** By work that has no norm for it, what lies there and is just what it puts in: «Установка автомата» takes a breaker. */
export function putInBy(db: Database, objectId: string, workIds: readonly string[]) {
  const works = objectWorksByIds(db, workIds);
  const normed = worksWithOwnNorm(
    db,
    works.map(work => work.work_type_id),
  );
  return works.map(({object_work_id, work_type_id, name, unit}) => {
    const isSilent = normed.has(work_type_id) || putsInNone({name, unit});
    const lying = isSilent ? [] : lyingInPlaceOf(db, objectId, {id: '', name, unit});
    return {object_work_id, name, unit, parts: lying.slice(0, MOST_SORTS)};
  });
}

/**
 * As much of each part as the works have put in beyond what is written off: of twelve points, five are switches. The
 * toilet that was written off lies nowhere any more, and another make is no second one.
 */
export function partsToTake(
  db: Database,
  putIn: ReturnType<typeof putInBy>,
  items: readonly WorkVolume[],
  taken: readonly OutputMaterial[],
) {
  const parts = mapById(putIn.flatMap(work => work.parts));
  if (parts.size === 0) return [];
  const used = taken.flatMap(({material_id, qty}) => {
    const card = findRow(db, materials, material_id);
    return card ? {card, qty} : [];
  });
  return [...parts.values()].flatMap(part => {
    if (taken.some(line => line.material_id === part.id)) return [];
    const works = putIn.filter(work => work.parts.some(({id}) => id === part.id));
    const done = items.filter(line =>
      works.some(work => work.object_work_id === line.object_work_id),
    );
    const putInBefore = used.filter(({card}) => works.some(work => isPutInBy(work, card)));
    const qty = roundQty(totalQty(done) - totalQty(putInBefore));
    return qty > 0 ? {...part, qty} : [];
  });
}

/** Another make that lies there in the same number, and may be what was really put in. */
export const otherMake = (
  putIn: ReturnType<typeof putInBy>,
  {name, qty}: CalledAlso & {qty: Quantity},
  taken: readonly OutputMaterial[],
) =>
  alikeMaterials(
    name,
    putIn.flatMap(work => work.parts),
  ).find(part => part.qty >= qty && !taken.some(line => line.material_id === part.id));

/** How much of the material the works of a day have put in there without any. */
function lackingOf(db: Database, objectId: string, day: string, materialId: string): Quantity {
  const {output_id, object_work_id, qty} = outputItems;
  const works = and(eq(outputs.object_id, objectId), eq(outputs.work_date, day));
  const items = db
    .select({output_id, object_work_id, qty})
    .from(outputs)
    .innerJoin(outputItems, and(eq(output_id, outputs.id), isNull(outputItems.deleted_at)))
    .where(and(works, isNull(outputs.deleted_at)))
    .all();
  const workIds = [...new Set(items.map(line => line.object_work_id))];
  const putIn = putInBy(db, objectId, workIds);
  const lacking = [...groupBy(items, line => line.output_id)].flatMap(([record, done]) =>
    partsToTake(db, putIn, done, liveWriteoffs(db, record)),
  );
  return totalQty(lacking.filter(({id}) => id === materialId));
}

/** Names the object on which the work of the day has put in just as much as the warehouse is to be corrected by. */
export function perhapsPutIn(
  db: Database,
  day: string,
  lines: readonly WriteoffLine[],
): WriteoffIssue[] {
  const isOfDay = and(eq(outputs.work_date, day), isNull(outputs.deleted_at));
  const worked = db.selectDistinct({id: outputs.object_id}).from(outputs).where(isOfDay).all();
  const own = worked.filter(({id}) => !isBrigadeObject(db, id));
  return lines.flatMap(({material_id, qty}) => {
    const site = qty > 0 && own.find(({id}) => lackingOf(db, id, day, material_id) === qty);
    if (!site) return [];
    const place = placeName(objectNames(db), site.id);
    const text = `На «${place}» за этот день поставлено столько же, а материала к работе нет. Если взяли туда, выберите в «Куда» «${place}»: иначе заказчик за него не заплатит.`;
    return {material_id, text};
  });
}
