import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {Money, Quantity, RepeatedEntry} from '#/domain';
import {customerZone, inLine, qtyWithUnit} from '#/domain';
import {isOtherRoom} from './output/same-room';
import {HAD_OTHER_DEVICE} from './stock/elsewhere';

interface Line {
  screen: 'output';
  id: string;
  /** The other device's record. */
  first: string;
  object_id: string;
  date: string;
  name: string;
  unit: string;
  qty: Quantity;
  amount: Money;
  note: string | null;
  firstNote: string | null;
}

const madeElsewhere = (entity: 'outputs' | 'purchases', id: SQL) =>
  sql`EXISTS (SELECT 1 FROM _team_versions WHERE entity = ${entity} AND record_id = ${id} AND NOT made_here)`;

/**
 * Single works and materials that this device and another one have entered for one day: two who work together tell of
 * it in other parts, so that their records as a whole differ.
 */
export function linesOfBoth(
  db: Database,
  {objectId = null, since = ''}: {objectId?: string | null; since?: string},
): RepeatedEntry[] {
  const isMeant = (object: SQL, day: SQL) =>
    sql`${HAD_OTHER_DEVICE} AND ${day} >= ${since} AND ifnull(${objectId}, ifnull(${object}, '')) = ifnull(${object}, '')`;
  const lines = db.all<Line>(sql`
    SELECT 'output' AS screen, here.id, there.id AS first, here.object_id, here.work_date AS date, name, unit,
      own.qty, own.amount, here.note, there.note AS firstNote
    FROM outputs there
    JOIN output_items line ON line.output_id = there.id AND line.deleted_at IS NULL
    JOIN outputs here ON here.object_id = there.object_id AND here.work_date = there.work_date
      AND here.total <> there.total AND here.deleted_at IS NULL
    JOIN output_items own ON own.output_id = here.id AND own.deleted_at IS NULL
      AND own.object_work_id = line.object_work_id AND own.qty = line.qty
    JOIN object_works ON object_works.id = own.object_work_id JOIN work_types ON work_types.id = work_type_id
    WHERE ${isMeant(sql`there.object_id`, sql`there.work_date`)} AND there.deleted_at IS NULL
      AND ${madeElsewhere('outputs', sql`there.id`)} AND NOT ${madeElsewhere('outputs', sql`here.id`)}
    UNION ALL
    SELECT 'purchase', here.id, there.id, here.object_id, here.doc_date, name, unit,
      own.qty, round(own.qty * own.price), NULL, NULL
    FROM purchases there
    JOIN purchase_items line ON line.purchase_id = there.id AND line.deleted_at IS NULL AND line.price > 0
    JOIN purchases here ON here.doc_date = there.doc_date AND here.object_id IS there.object_id
      AND here.total <> there.total AND here.deleted_at IS NULL
    JOIN purchase_items own ON own.purchase_id = here.id AND own.deleted_at IS NULL
      AND own.material_id = line.material_id AND own.qty = line.qty
      AND abs(own.price - line.price) * 100 <= line.price
    JOIN materials ON materials.id = own.material_id
    WHERE ${isMeant(sql`there.object_id`, sql`there.doc_date`)} AND there.deleted_at IS NULL
      AND there.elsewhere AND NOT here.elsewhere`);
  // Each may have put in one lamp.
  const isOne = ({qty, note, firstNote}: Line) =>
    !isOtherRoom(firstNote, note) &&
    (qty !== 1 || Boolean(customerZone(note) && customerZone(firstNote)));
  return lines.filter(isOne).map(({screen, id, first, object_id, date, amount, ...line}) => ({
    ...{
      name: inLine(line.name, qtyWithUnit(line.qty, line.unit)),
      date,
      object_id,
      amount,
      times: 2,
    },
    ...{isLine: true, records: [first, id], target: {screen, id, object_id}},
  }));
}
