import {and, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {formatDate} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {recordOrigins} from '#/ledger/crews/origins';
import {placesOf} from '#/ledger/stock/places';
import type {Purchase} from './purchases';

/** Where the rest of a purchase lies that is partly used up. */
export function whereLeft(db: Database, {object_id}: Purchase, materialId: string): string {
  if (isBrigadeObject(db, object_id)) return 'на объекте бригады';
  const places = [...placesOf(db, materialId)].flatMap(([place, {own, customer}]) =>
    own + customer > 0 ? [place] : [],
  );
  if (places.every(place => place === null)) return 'на складе';
  return places.includes(null) ? 'на складе и объектах' : 'на объекте';
}

/** What has to be undone before the purchase: a crew's work is undone by its acceptance alone. */
export function undoFirst(db: Database, {doc_date}: Purchase, materialId: string): string {
  const day = sql<string | null>`coalesce(${writeoffs.for_date}, ${outputs.work_date})`;
  const used = db
    .select({id: writeoffs.id, output: writeoffs.output_id, day})
    .from(writeoffs)
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        eq(writeoffs.material_id, materialId),
        isNull(writeoffs.deleted_at),
        sql`${day} >= ${doc_date}`,
      ),
    )
    .all();
  const idsOf = ({id, output}: (typeof used)[number]) => (output ? [id, output] : [id]);
  const origins = recordOrigins(db, used.flatMap(idsOf));
  const byCrews = used.filter(row => idsOf(row).some(id => origins.get(id)?.member_id));
  const days = [...new Set(byCrews.flatMap(row => row.day ?? []))].sort().map(formatDate);
  return days.length > 0
    ? `Сначала отмените приёмку того, на что его потратила бригада: ${days.join(', ')}.`
    : 'Сначала уменьшите списания.';
}

/** What to do where only a part of the purchase was meant for its place: what was used there was used. */
export const moveRest = ({is_customer_supplied}: Purchase, left: Quantity): string =>
  left > 0 && !is_customer_supplied
    ? 'Остаток перенесите плиткой «Переместить».'
    : 'Если списано по ошибке, исправьте списания.';
