import {and, desc, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {formatDate, qtyWithUnit, writeoffDay} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {recordOrigins} from '#/ledger/crews/origins';
import type {Material} from '#/ledger/stock/materials';
import {placesOf} from '#/ledger/stock/places';
import type {Purchase} from './purchases';

/** Where the rest of a purchase lies that is partly used up. */
function whereLeft(db: Database, {object_id}: Purchase, materialId: string): string {
  if (isBrigadeObject(db, object_id)) return 'на объекте бригады';
  const places = [...placesOf(db, materialId)].flatMap(([place, {own, customer}]) =>
    own + customer > 0 ? [place] : [],
  );
  if (places.every(place => place === null)) return 'на складе';
  if (places.includes(null)) return 'на складе и объектах';
  return places.length > 1 ? 'на объектах' : 'на объекте';
}

export const usedText = (
  db: Database,
  purchase: Purchase,
  {material: {id, name, unit}, left}: {material: Material; left: Quantity},
): string =>
  `«${name}» из этой закупки уже израсходован: ${whereLeft(db, purchase, id)} ` +
  qtyWithUnit(Math.max(0, left), unit);

/** What has used the material since the day of the purchase: first on its object, and the last first. */
export function usesSince(db: Database, {doc_date, object_id}: Purchase, materialId: string) {
  const {id, for_date, created_at, output_id: output, qty} = writeoffs;
  const {work_date} = outputs;
  const day = sql`coalesce(${work_date}, nullif(${for_date}, ''), ${created_at})`;
  const used = db
    .select({id, output, for_date, created_at, work_date, qty, object_id: writeoffs.object_id})
    .from(writeoffs)
    .leftJoin(outputs, eq(outputs.id, output))
    .where(
      and(
        eq(writeoffs.material_id, materialId),
        isNull(writeoffs.deleted_at),
        sql`${day} >= ${doc_date}`,
      ),
    )
    .orderBy(desc(sql`${writeoffs.object_id} IS ${object_id}`), desc(day))
    .all();
  const idsOf = ({id, output}: (typeof used)[number]) => (output ? [id, output] : [id]);
  const origins = recordOrigins(db, used.flatMap(idsOf));
  return used.map(use => {
    const isOfCrew = idsOf(use).some(id => Boolean(origins.get(id)?.member_id));
    return {...use, day: use.work_date ?? writeoffDay(use), isOfCrew};
  });
}

/** The record that has too much of the material once the purchase brings less; a crew's isn't corrected there. */
export const lastUse = (db: Database, purchase: Purchase, materialId: string) =>
  usesSince(db, purchase, materialId).find(({isOfCrew}) => !isOfCrew);

/** What has to be undone before the purchase: a crew's work is undone by its acceptance alone. */
export function undoFirst(db: Database, purchase: Purchase, materialId: string): string {
  const byCrews = usesSince(db, purchase, materialId).filter(({isOfCrew}) => isOfCrew);
  const days = [...new Set(byCrews.map(({day}) => day))].sort().map(formatDate);
  return days.length > 0
    ? `Сначала отмените приёмку того, на что его потратила бригада: ${days.join(', ')}.`
    : 'Сначала уменьшите списания. Если они верны, внесите закупку, которой не хватает.';
}

/** What to do where only a part of the purchase was meant for its place: what was used there was used. */
export const moveRest = ({is_customer_supplied}: Purchase, left: Quantity): string =>
  left > 0 && !is_customer_supplied
    ? 'Остаток перенесите плиткой «Переместить».'
    : 'Если списано по ошибке, исправьте списания.';
