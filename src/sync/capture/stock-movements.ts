import type {Entity} from '#/server/formats/team-records';

// Pieces of SQL that read stock from the records that move it.

type Mover = 'purchase_items' | 'writeoffs' | 'stock_moves';

/** What a record of `source` has brought to an object or taken from it. */
const MOVEMENTS: Record<Mover, (source: string) => string> = {
  purchase_items: source => `
    SELECT r.id, r.material_id, p.object_id, iif(p.is_customer_supplied, 0, r.qty) AS own,
      iif(p.is_customer_supplied, r.qty, 0) AS customer
    FROM ${source} r JOIN purchases p ON p.id = r.purchase_id`,
  writeoffs: source => `
    SELECT id, material_id, object_id, -object_own_qty AS own, -customer_qty AS customer
    FROM ${source}`,
  stock_moves: source => `
    SELECT id, material_id, from_object_id AS object_id, -qty AS own, 0 AS customer FROM ${source}
    UNION ALL SELECT id, material_id, to_object_id, qty, 0 FROM ${source}`,
};

const MOVERS = Object.keys(MOVEMENTS) as readonly Mover[];

export const MOVES_STOCK: readonly Entity[] = MOVERS;

const live = (entity: Entity) => `(SELECT * FROM ${entity} WHERE deleted_at IS NULL)`;

/** What each live record of the books does; of other entities there is nothing to tell. */
export const movementsOf = (entity: Entity) => MOVEMENTS[entity as Mover]?.(live(entity));

/** The columns that don't change without a new record. */
const LASTING: Record<Mover, string> = {
  purchase_items: 'r.purchase_id, r.qty',
  writeoffs: `r.object_id, ifnull(held.own_qty, r.object_own_qty) AS object_own_qty,
    ifnull(held.customer_qty, r.customer_qty) AS customer_qty`,
  stock_moves: 'r.from_object_id, r.to_object_id, r.qty',
};

/**
 * The records as the server has them, by what the phone last heard of it. Of what an earlier release has
 * synced only the outbox tells which deletions the server lacks.
 */
const onServer = (entity: Mover) => `(
  SELECT r.id, ifnull(held.material_id, r.material_id) AS material_id, ${LASTING[entity]}
  FROM ${entity} r
  JOIN _team_versions known ON known.entity = '${entity}' AND known.record_id = r.id
  LEFT JOIN _team_stock held ON held.record_id = r.id
  WHERE known.revision > 0 AND NOT ifnull(held.is_deleted, r.deleted_at IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM _team_dirty WHERE entity = '${entity}' AND record_id = r.id)))`;

/** What `stock` holds beyond what the records of each entity tell, by material and object. */
const beyondRecords = (stock: string, recordsOf: (entity: Mover) => string) => `
  SELECT material_id, object_id, round(total(own), 3) AS own_qty, round(total(customer), 3) AS customer_qty
  FROM (
    ${stock}
    ${MOVERS.map(entity => MOVEMENTS[entity](recordsOf(entity)))
      .map(moved => `UNION ALL SELECT material_id, object_id, -own, -customer FROM (${moved})`)
      .join('\n')}
  )
  WHERE object_id IS NOT NULL GROUP BY 1, 2 HAVING own_qty <> 0 OR customer_qty <> 0`;

const ON_SERVER = beyondRecords(
  `SELECT here.material_id, here.object_id, held.own_qty AS own, held.customer_qty AS customer
    FROM material_stock here JOIN _team_stock held ON held.record_id = here.id
    UNION ALL
    SELECT body ->> '$.data.material_id', body ->> '$.data.object_id', held.own_qty, held.customer_qty
    FROM _team_dirty gone JOIN _team_stock held USING (record_id)
    WHERE gone.entity = 'material_stock' AND json_valid(body)
      AND record_id NOT IN (SELECT id FROM material_stock)`,
  onServer,
);

const HERE = beyondRecords(
  `SELECT material_id, object_id, own_qty AS own, customer_qty AS customer FROM ${live('material_stock')}`,
  live,
);

/** Of an object that a restored phone hasn't met on the server yet, it knows what its copy has told. */
const IS_KNOWN = `
  object_id IN (SELECT record_id FROM _team_versions WHERE entity = 'objects' AND revision > 0)`;

/** To be run while the phone still knows what the server holds, for the copy that is to forget it. */
export const NOTE_COMMON_STOCK = [
  `DELETE FROM _team_unrecorded WHERE ${IS_KNOWN}`,
  `INSERT INTO _team_unrecorded (material_id, object_id, own_qty, customer_qty)
  SELECT * FROM (${ON_SERVER}) WHERE ${IS_KNOWN}`,
];

/**
 * To be run once it has forgotten that: the server can't have heard of what changes from now on. Unless
 * `isCommonNoted`, it isn't known what the two have in common.
 */
export function noteOwnStock({isCommonNoted}: {isCommonNoted: boolean}): string[] {
  const common = isCommonNoted ? '0, 0' : 'NULL, NULL';
  const moment = `(SELECT ifnull(max(updated_at), '') FROM purchase_items)`;
  return [
    isCommonNoted
      ? `UPDATE _team_unrecorded SET own_here = 0, customer_here = 0, noted_at = ${moment}`
      : 'DELETE FROM _team_unrecorded',
    `INSERT INTO _team_unrecorded
    SELECT material_id, object_id, ${common}, own_qty, customer_qty, ${moment} FROM (${HERE}) WHERE 1
    ON CONFLICT DO UPDATE SET own_here = excluded.own_here, customer_here = excluded.customer_here`,
  ];
}
