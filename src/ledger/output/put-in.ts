import {and, between, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import {dayFrom, groupBy, totalQty} from '#/domain';
import {billsInForce} from '#/ledger/bills/billing';
import {isBrigadeObject} from '#/ledger/crews/links';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {lyingInPlaceOf} from '#/ledger/stock/lying-stock';
import type {WorkVolume} from './norm-material';
import {normMaterials} from './norm-material';
import {getOutputForEdit} from './output-edits';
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

/** Parts are bought some days before their work, and a receipt is often entered by the day of its entry. */
const DAYS_AROUND = 7;

/** A work without its parts in a bill of about that day: no draft of another one asks after them any more. */
export function billedWithoutParts(db: Database, objectId: string, day: string) {
  const [from, to] = [dayFrom(day, -DAYS_AROUND), dayFrom(day, DAYS_AROUND)];
  const bill = billsInForce(db, objectId)
    .filter(sent => sent.from <= to && sent.to >= from)
    .at(-1);
  if (!bill || isBrigadeObject(db, objectId)) return null;
  const isBilled = between(outputs.work_date, bill.from, bill.to);
  const works = db
    .select({id: outputs.id})
    .from(outputs)
    .where(and(eq(outputs.object_id, objectId), isBilled, isNull(outputs.deleted_at)))
    .all();
  for (const {id} of works) {
    const {items, writeoffs} = getOutputForEdit(db, id)!;
    const putIn = putInBy(
      db,
      objectId,
      items.map(line => line.object_work_id),
    );
    const parts = partsToTake(putIn, items, writeoffs);
    if (parts.length > 0) return {id, bill, parts};
  }
  return null;
}
