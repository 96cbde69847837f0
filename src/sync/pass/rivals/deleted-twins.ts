import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {standing} from '#/ledger/trash/versions';
import type {Entity} from '#/server/formats/team-records';
import {ifAllowed} from '#/sync/pass/if-allowed';
import {untoldDeletions} from '#/sync/pass/versions';
import type {RivalVersions} from './rival-versions';
import {KINDS} from './rival-versions';

const linesOf = (table: string, link: string, what: string) => `(
  SELECT group_concat(line) FROM (
    SELECT ${what} || ' ' || qty AS line FROM ${table} WHERE ${link} = one.id ORDER BY 1))`;

/**
 * What a record says, by which the user knows it for one that he has entered twice, and its day: how many days apart
 * the same may stand in the books. New material may have two names.
 */
const SAYINGS: Partial<Record<Entity, [saying: string, day: string, apart: string]>> = {
  outputs: [
    `total || ' ' || ${linesOf('output_items', 'output_id', 'object_work_id')}`,
    ...(['work_date', '1'] as const),
  ],
  purchases: [
    `total || ' ' || ${linesOf('purchase_items', 'purchase_id', 'price')}`,
    ...(['doc_date', `${DAYS_APART}`] as const),
  ],
  writeoffs: ["iif(output_id IS NULL, material_id || ' ' || qty, NULL)", 'for_date', '0'],
  stock_moves: [
    "qty || ' ' || ifnull(from_object_id, '') || ' ' || ifnull(to_object_id, '')",
    ...(['move_date', '0'] as const),
  ],
  cash_ops: [
    "amount || ' ' || kind || ' ' || category",
    ...(['op_date', `iif(category = 'customer_payment', ${DAYS_APART - 1}, 0)`] as const),
  ],
};

/**
 * Of two records that say the same, each device may have deleted another one, to be left with one. So the one that
 * this device has deleted comes back, unless the other device has deleted that, too. Capture must be on.
 */
export function keepOneOfTwo(
  tx: Database,
  entity: Entity,
  {changed, deleted}: {changed: ReadonlyMap<string, boolean>} & Pick<RivalVersions, 'deleted'>,
  deps: ServiceDeps,
): void {
  const untold = untoldDeletions(tx, entity).filter(id => !changed.has(id));
  const ours = [...untold, ...deleted.here];
  if (ours.length === 0) return;
  const gone = [...changed].flatMap(([id, isGone]) => (isGone ? id : []));
  const theirs = [...gone, ...deleted.there];
  for (const id of theirs) {
    if (standing(tx, KINDS[entity]!, [id]).length > 0) continue;
    const [line] = tx.values<[string]>(trashOfTwin(entity, id, ours));
    // Its object or material may be gone by now.
    if (line) ifAllowed(tx, one => restoreFromTrash(one, line[0], deps));
  }
}

/** Where this device's trash has one of `ours` that says the same, and none of them stands. */
function trashOfTwin(entity: Entity, id: string, ours: readonly string[]) {
  const table = sql.identifier(entity);
  // A move has two places.
  const shared = sql.identifier(entity === 'stock_moves' ? 'material_id' : 'object_id');
  const [saying, day, apart] = SAYINGS[entity]!.map(part => sql.raw(part));
  return sql`
    WITH told AS (
      SELECT id, deleted_at, ${saying} AS saying, ${day} AS day, ${apart} AS apart FROM ${table} one
      WHERE ${shared} = (SELECT ${shared} FROM ${table} WHERE id = ${id})),
    twins AS (
      SELECT told.* FROM told JOIN told gone USING (saying)
      WHERE gone.id = ${id} AND (
        told.day = gone.day OR abs(julianday(told.day) - julianday(gone.day)) <= told.apart))
    SELECT trash.id FROM twins JOIN trash ON record_id = twins.id AND restored_at IS NULL
    WHERE ${isOneOf(sql`twins.id`, ours)} AND NOT EXISTS (SELECT 1 FROM twins WHERE deleted_at IS NULL)
    LIMIT 1`;
}
