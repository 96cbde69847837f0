import {and, between, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputItems, outputs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Period, Quantity} from '#/domain';
import {dayFrom, groupBy, totalQty} from '#/domain';
import type {CountedReport} from '#/ledger/bills/billing';
import {readReportsInForce} from '#/ledger/bills/billing';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import {isBrigadeObject} from '#/ledger/crews/links';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {lyingInPlaceOf} from '#/ledger/stock/lying-stock';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {WriteoffIssue, WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import type {WorkVolume} from './norm-material';
import {normMaterials} from './norm-material';
import {liveWriteoffs} from './output-edits';
import type {OutputMaterial} from './outputs';

const MOST_SORTS = 3;

export const isTakenOut = (work: string): boolean => /демонтаж/i.test(work);

/** By work without a norm, what lies there and is just what it puts in: «Установка автомата» takes a breaker. */
export const putInBy = (db: Database, objectId: string, workIds: readonly string[]) =>
  objectWorksByIds(db, workIds).flatMap(({object_work_id, name, unit}) => {
    const isNormed = normMaterials(db, [{object_work_id, qty: 1}]).size > 0;
    const lying =
      isNormed || isTakenOut(name) ? [] : lyingInPlaceOf(db, objectId, {id: '', name, unit});
    return {object_work_id, parts: lying.slice(0, MOST_SORTS)};
  });

/** As much of each part as all the works put in, but for those of which one is written off already. */
export function partsToTake(
  putIn: ReturnType<typeof putInBy>,
  items: readonly WorkVolume[],
  taken: readonly OutputMaterial[],
) {
  const parts = putIn.flatMap(({object_work_id: id, parts: own}) => {
    const isTaken = own.some(part => taken.some(line => line.material_id === part.id));
    const qty = totalQty(items.filter(line => line.object_work_id === id));
    return isTaken ? [] : own.map(part => ({...part, qty}));
  });
  return Array.from(groupBy(parts, ({id}) => id).values(), same => {
    return {...same[0], qty: totalQty(same)};
  });
}

interface Lacking {
  /** The records of work that lack some of them. */
  records: readonly string[];
  parts: readonly {id: string; name: string; qty: Quantity}[];
}

/** Which of these materials the works of a period have put in, though none is written off there. */
function lackingParts(
  db: Database,
  objectId: string,
  {from, to}: Period,
  materialIds: readonly string[],
): Lacking | null {
  const {output_id, object_work_id, qty} = outputItems;
  const works = and(eq(outputs.object_id, objectId), between(outputs.work_date, from, to));
  const items = db
    .select({output_id, object_work_id, qty})
    .from(outputs)
    .innerJoin(outputItems, and(eq(output_id, outputs.id), isNull(outputItems.deleted_at)))
    .where(and(works, isNull(outputs.deleted_at)))
    .orderBy(outputs.work_date, storageOrder(outputs))
    .all();
  const workIds = [...new Set(items.map(line => line.object_work_id))];
  const putIn = putInBy(db, objectId, workIds).filter(work =>
    work.parts.some(({id}) => materialIds.includes(id)),
  );
  if (putIn.length === 0) return null;
  const lacking = [...groupBy(items, line => line.output_id)].flatMap(([record, done]) =>
    partsToTake(putIn, done, liveWriteoffs(db, record))
      .filter(part => part.qty > 0 && materialIds.includes(part.id))
      .map(part => ({...part, record})),
  );
  if (lacking.length === 0) return null;
  const parts = Array.from(groupBy(lacking, ({id}) => id).values(), same => {
    return {...same[0], qty: totalQty(same)};
  });
  return {parts, records: [...new Set(lacking.map(({record}) => record))]};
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
    const lacks = ({id}: {id: string}) =>
      lackingParts(db, id, {from: day, to: day}, [material_id])?.parts[0]!.qty === qty;
    const site = qty > 0 && own.find(lacks);
    if (!site) return [];
    const place = placeName(objectNames(db), site.id);
    const text = `На «${place}» за этот день поставлено столько же, а материала к работе нет. Если взяли туда, выберите в «Куда» «${place}»: иначе заказчик за него не заплатит.`;
    return {material_id, text};
  });
}

export interface WithoutParts extends Lacking {
  bill: CountedReport;
}

/**
 * Which of these materials the works of a bill of about that day have put in, though none is written off there: no
 * draft of another bill asks after them any more.
 */
export function billedWithoutParts(
  db: Database,
  day: string,
  bought: readonly string[],
  objectIds?: readonly string[],
): WithoutParts[] {
  // Parts are bought some days before their work, and a receipt is often entered by the day of its entry.
  const [from, to] = [dayFrom(day, -DAYS_APART), dayFrom(day, DAYS_APART)];
  const around = readReportsInForce(db, objectIds).filter(
    bill => bill.from <= to && bill.to >= from && !isBrigadeObject(db, bill.objectId),
  );
  return around.flatMap(bill => {
    const lacking = lackingParts(db, bill.objectId, bill, bought);
    return lacking ? {bill, ...lacking} : [];
  });
}
