import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {Money, Quantity, RepeatedEntry} from '#/domain';
import {crewInNote, customerZone, inLine, mapById, qtyWithUnit, repeatedId} from '#/domain';
import {mayBeOneRoom} from './output/same-room';
import {HAD_OTHER_DEVICE} from './stock/elsewhere';

type Entered = [id: string, at: string, note?: string | null];

interface Line {
  screen: 'output';
  /** The records of this device and of the other one. */
  here: string;
  there: string;
  object_id: string;
  date: string;
  name: string;
  unit: string;
  qty: Quantity;
  amount: Money;
}

/** None of what was never sent. */
const madeHere = (output: SQL) =>
  sql`(SELECT made_here FROM _team_versions WHERE entity = 'outputs' AND record_id = ${output})`;

/**
 * Single works and materials that this device and another one have entered for one day: two who work together tell of
 * it in other parts, so that their records as a whole differ.
 */
export function linesOfBoth(
  db: Database,
  {objectId, since = ''}: {objectId?: string; since?: string},
): RepeatedEntry[] {
  const isMeant = (object: SQL, day: SQL) =>
    sql`${HAD_OTHER_DEVICE} AND ${day} >= ${since} AND ${objectId ? sql`${object} = ${objectId}` : sql`1`}`;
  // Records of one day and place come first: one material or work has thousands of lines.
  const lines = db.all<Line>(sql`
    SELECT 'output' AS screen, json_array(here.id, here.created_at, here.note) AS here,
      json_array(there.id, there.created_at, there.note) AS there,
      here.object_id, here.work_date AS date, name, unit, own.qty, own.amount
    FROM outputs there
    CROSS JOIN outputs here ON here.object_id = there.object_id AND here.work_date = there.work_date
      AND here.total <> there.total AND here.deleted_at IS NULL
    CROSS JOIN output_items line ON line.output_id = there.id AND line.deleted_at IS NULL
    CROSS JOIN output_items own ON own.output_id = here.id AND own.deleted_at IS NULL
      AND +own.object_work_id = line.object_work_id AND own.qty = line.qty
    JOIN object_works ON object_works.id = own.object_work_id JOIN work_types ON work_types.id = work_type_id
    WHERE ${isMeant(sql`there.object_id`, sql`there.work_date`)} AND there.deleted_at IS NULL
      AND ${madeHere(sql`there.id`)} = 0 AND ${madeHere(sql`here.id`)} IS NOT 0
    UNION ALL
    SELECT 'purchase', json_array(here.id, here.created_at), json_array(there.id, there.created_at),
      here.object_id, here.doc_date, name, unit, own.qty, round(own.qty * own.price)
    FROM purchases there
    CROSS JOIN purchases here ON here.doc_date = there.doc_date AND here.object_id IS there.object_id
      AND here.total <> there.total AND here.deleted_at IS NULL
    CROSS JOIN purchase_items line ON line.purchase_id = there.id AND line.deleted_at IS NULL AND line.price > 0
    CROSS JOIN purchase_items own ON own.purchase_id = here.id AND own.deleted_at IS NULL
      AND +own.material_id = line.material_id AND own.qty = line.qty
      AND abs(own.price - line.price) * 100 <= line.price
    JOIN materials ON materials.id = own.material_id
    WHERE ${isMeant(sql`there.object_id`, sql`there.doc_date`)} AND there.deleted_at IS NULL
      AND there.elsewhere AND NOT here.elsewhere`);
  const entries = lines.flatMap(({screen, here, there, object_id, date, amount, ...line}) => {
    const both = [here, there].map(record => JSON.parse(record) as Entered);
    // Both devices name the one that came last: else each would lose its own. A crew is paid for its record.
    const [first, last] = both.sort(byCrewAndTime) as [Entered, Entered];
    const [[, , firstNote], [id, , note]] = [first, last];
    // Each may have put in one lamp.
    const isSeveral = line.qty !== 1 || Boolean(customerZone(note) && customerZone(firstNote));
    if (!mayBeOneRoom(firstNote, note) || !isSeveral || crewInNote(note)) return [];
    return {
      ...{name: inLine(line.name, qtyWithUnit(line.qty, line.unit)), date, object_id, amount},
      ...{times: 2, isLine: true, records: [first[0], id], target: {screen, id, object_id}},
    } as const;
  });
  return [...mapById(entries.map(entry => ({...entry, id: repeatedId(entry)}))).values()];
}

const byCrewAndTime = ([id, at, note]: Entered, [otherId, otherAt, otherNote]: Entered) =>
  Number(!crewInNote(note)) - Number(!crewInNote(otherNote)) ||
  (at + id < otherAt + otherId ? -1 : 1);
