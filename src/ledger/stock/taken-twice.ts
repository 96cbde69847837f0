import type {SQL} from 'drizzle-orm';
import {and, desc, eq, gte, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {writeoffs} from '#/db/schema/ledger';
import {unindexed} from '#/db/unindexed';
import type {Quantity, RepeatedEntry} from '#/domain';
import {formatDate, groupBy, qtyWithUnit, roundQty, writeoffDay} from '#/domain';
import {isCarriedForCrew} from '#/ledger/crews/carried-material';
import {isBrigadeObject} from '#/ledger/crews/links';
import {isHandoverMove} from '#/ledger/crews/reserve';
import {elsewhere, HAD_OTHER_DEVICE, orElse} from './elsewhere';
import type {Material} from './materials';
import {getMaterialOrThrow} from './materials';
import {objectNames, placeName} from './place-names';
import type {PlaceId} from './places';
import {placeQty} from './places';
import type {WriteoffIssue, WriteoffLine} from './writeoff-warnings';

/** Spares a search of all the years where the other device is only read on. */
const hasOthers = sql`EXISTS (
  SELECT 1 FROM writeoffs WHERE output_id IS NULL AND elsewhere
  UNION ALL SELECT 1 FROM stock_moves WHERE elsewhere)`;

interface Taken {
  screen: 'writeoff' | 'move';
  place: string | null;
  material_id: string;
  name: string;
  unit: string;
  qty: Quantity;
  date: string;
  times: number;
  /** On every device the same one: each may delete it, and the other stands. */
  id: string;
}

/** By id: only the phone knows on which of its days a moment fell. */
function daysOfUndated(db: Database): string {
  const {id, for_date, created_at, output_id} = writeoffs;
  const undated = db
    .select({id, for_date, created_at})
    .from(writeoffs)
    .where(and(isNull(output_id), or(isNull(for_date), eq(for_date, ''))))
    .all();
  return JSON.stringify(Object.fromEntries(undated.map(one => [one.id, writeoffDay(one)])));
}

const isByHand = sql`+output_id IS NULL`;

/**
 * Material that this device and another one have each written off by hand or moved on one day, in the same quantity:
 * without a network both may tell of the same. One device takes the same twice on purpose. Of `used` material one may
 * have done so with its work.
 */
export function takenTwice(db: Database, which = hasOthers, used = isByHand): Taken[] {
  const taken = db.all<Taken>(sql`
    WITH taken AS (
      SELECT 'writeoff' AS screen, id, object_id AS place, material_id, qty, created_at, elsewhere,
        coalesce((SELECT work_date FROM outputs WHERE outputs.id = output_id),
          nullif(for_date, ''), ${daysOfUndated(db)} ->> id) AS date, ${isByHand} AS by_hand
      FROM writeoffs WHERE ${used} AND deleted_at IS NULL
      UNION ALL SELECT 'move', id, coalesce(from_object_id, to_object_id), material_id, qty,
        created_at, elsewhere, move_date, 1
      FROM stock_moves WHERE deleted_at IS NULL
    ), twice AS (
      SELECT screen, place, material_id, qty, date, count(*) AS times,
        substr(max(by_hand || created_at || id), -36) AS id
      FROM taken WHERE ${which} AND ${HAD_OTHER_DEVICE}
      GROUP BY date, screen, place, material_id, qty
      HAVING min(elsewhere) <> max(elsewhere) AND max(by_hand)
    )
    SELECT twice.*, name, unit FROM twice JOIN materials ON materials.id = material_id
    ORDER BY screen, place, material_id, qty, date`);
  return taken.filter(({id}) => !isHandoverMove(db, id) && !isCarriedForCrew(db, id));
}

/** What to do about a material that two devices have written off, where there is less than none. */
export function writtenOffTwice(db: Database, materialId: string): string | null {
  const isOfIt = sql`material_id = ${materialId}`;
  const [twice] = takenTwice(db, sql`${isOfIt} AND screen = 'writeoff'`, isOfIt);
  if (!twice) return null;
  const said = `«${twice.name}»: списание от ${formatDate(twice.date)} внесено с двух устройств`;
  return `${said}. Удалите лишнее, закупку не вносите`;
}

/**
 * Names the object where another device has used the most out of its warehouse, as it may be this one that lacks it: once
 * it is moved there, it is used up. What was used before the last correction is settled by that.
 */
export function usedByOther(db: Database, lines: readonly WriteoffLine[]): WriteoffIssue[] {
  return lines.flatMap(({material_id}) => {
    const isOfIt = sql`material_id = ${material_id} AND deleted_at IS NULL`;
    const used = db.all<{place: string; qty: Quantity}>(sql`
      SELECT object_id AS place, total(qty - customer_qty - object_own_qty) AS qty FROM writeoffs
      WHERE ${isOfIt} AND elsewhere AND object_id IS NOT NULL AND coalesce(entered_at, created_at) > (
        SELECT coalesce(max(coalesce(entered_at, created_at)), '') FROM writeoffs
        WHERE ${isOfIt} AND NOT elsewhere AND object_id IS NULL)
      GROUP BY object_id`);
    const [most] = used
      .map(({place, qty}) => {
        const lying = Math.max(0, placeQty(db, material_id, place).own);
        return {place, qty: roundQty(qty - lying)};
      })
      .filter(({place, qty}) => qty > 0 && !isBrigadeObject(db, place))
      .sort((one, other) => other.qty - one.qty);
    if (!most) return [];
    const {name, unit} = getMaterialOrThrow(db, material_id);
    const there = `${qtyWithUnit(most.qty, unit)} на «${placeName(objectNames(db), most.place)}»`;
    const text = `«${name}»: ${there} списано с другого вашего устройства. Если взяли с этого склада, переместите туда, а не списывайте: иначе спишется дважды.`;
    return [{material_id, text}];
  });
}

/**
 * What to do about a material that lay on the object, was written off there as used up, and is then told with the work that
 * has used it. Without a place that work is booked.
 */
export function usedUpBefore(
  db: Database,
  place: PlaceId,
  material: Pick<Material, 'id' | 'name' | 'unit'> & {lacking: Quantity},
): string | null {
  const {object_id, material_id, output_id, deleted_at, created_at, object_own_qty} = writeoffs;
  const hasLackedSince = sql`EXISTS (SELECT 1 FROM writeoffs work WHERE work.material_id = ${material_id}
    AND work.object_id = ${object_id} AND work.output_id IS NOT NULL AND work.deleted_at IS NULL
    AND work.created_at > ${created_at} AND work.qty > work.customer_qty + work.object_own_qty)`;
  const [before] = db
    .select()
    .from(writeoffs)
    .where(
      and(
        ...[eq(material_id, material.id), isNull(output_id), isNull(deleted_at)],
        gte(object_own_qty, material.lacking),
        place ? eq(unindexed(object_id), place) : hasLackedSince,
      ),
    )
    .orderBy(desc(created_at))
    .limit(1)
    .all();
  if (!before) return null;
  const used = `${formatDate(writeoffDay(before))} уже списано ${qtyWithUnit(before.qty, material.unit)} отдельно от работ`;
  return `${used}. Если это тот же материал, уменьшите то списание${orElse(elsewhere(db, place, material))}`;
}

/** One entry for all that was taken from a place on a day. */
export function repeatedTaking(db: Database, which?: SQL): RepeatedEntry[] {
  const acts = groupBy(takenTwice(db, which), ({screen, place, date}) =>
    [screen, place, date].join(),
  );
  return Array.from(acts.values(), ([first, ...others]) => {
    const {screen, id, place: object_id, date, times, name, qty, unit} = first;
    const what = `${screen === 'move' ? 'Перемещение' : 'Списание'} · ${name} ${qtyWithUnit(qty, unit)}`;
    const more = others.length > 0 ? ` и ещё ${others.length}` : '';
    return {name: what + more, date, object_id, amount: 0, times, target: {screen, id}};
  });
}
