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

export const MOVES_STOCK = Object.keys(MOVEMENTS) as readonly Entity[];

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

/** The records as the server has them, by what the phone last heard of it. */
const onServer = (entity: Mover) => `(
  SELECT r.id, ifnull(held.material_id, r.material_id) AS material_id, ${LASTING[entity]}
  FROM ${entity} r
  JOIN _team_versions known ON known.entity = '${entity}' AND known.record_id = r.id
  LEFT JOIN _team_stock held ON held.record_id = r.id
  WHERE known.revision > 0 AND NOT ifnull(held.is_deleted, r.deleted_at IS NOT NULL))`;

/** What the server's stock rows hold, less what its records tell, by material and object. */
const UNRECORDED = `
  SELECT material_id, object_id, round(total(own), 3) AS own_qty, round(total(customer), 3) AS customer_qty
  FROM (
    SELECT here.material_id, here.object_id, held.own_qty AS own, held.customer_qty AS customer
    FROM material_stock here JOIN _team_stock held ON held.record_id = here.id
    UNION ALL
    SELECT body ->> '$.data.material_id', body ->> '$.data.object_id', held.own_qty, held.customer_qty
    FROM _team_dirty gone JOIN _team_stock held USING (record_id)
    WHERE gone.entity = 'material_stock' AND json_valid(body)
      AND record_id NOT IN (SELECT id FROM material_stock)
    ${Object.entries(MOVEMENTS)
      .map(([entity, moved]) => moved(onServer(entity as Mover)))
      .map(moved => `UNION ALL SELECT material_id, object_id, -own, -customer FROM (${moved})`)
      .join('\n')}
  )
  WHERE object_id IS NOT NULL GROUP BY 1, 2 HAVING own_qty <> 0 OR customer_qty <> 0`;

/** Of an object that a restored phone hasn't met on the server yet, it knows what its copy has told. */
const IS_KNOWN = `
  object_id IN (SELECT record_id FROM _team_versions WHERE entity = 'objects' AND revision > 0)`;

export const NOTE_UNRECORDED = `
  DELETE FROM _team_unrecorded WHERE ${IS_KNOWN};
  INSERT INTO _team_unrecorded (material_id, object_id, own_qty, customer_qty)
  SELECT * FROM (${UNRECORDED}) WHERE ${IS_KNOWN};`;
