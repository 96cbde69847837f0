import type {Entity} from '#/server/formats/team-records';
import {DICTIONARIES, OBJECT_TABLES} from './entity-order';
import {syncColumn, TEAM_FIELDS, TEAM_REFERENCES} from './fields';

// Pieces of SQL. `row` is the name under which a statement sees a row: NEW, OLD or an alias.
// They are kept short: SQLite reads every trigger again at each start. The state has one row.

export const ACTIVE = '(SELECT armed = 1 AND NOT suppressed FROM _team_state)';
export const SEQ = '(SELECT sequence FROM _team_state)';
export const BUMP = 'UPDATE _team_state SET sequence = sequence + 1';
export const NOW = `strftime('%Y-%m-%dT%H:%M:%fZ', 'now')`;

/** The tables that reach their object through a parent row. */
export const PARENTS: Partial<Record<Entity, {entity: Entity; link: string}>> = {
  output_items: {entity: 'outputs', link: 'output_id'},
  output_photos: {entity: 'outputs', link: 'output_id'},
  purchase_items: {entity: 'purchases', link: 'purchase_id'},
  purchase_photos: {entity: 'purchases', link: 'purchase_id'},
  report_lines: {entity: 'reports', link: 'report_id'},
};

export const CHILDREN: Partial<Record<Entity, Entity[]>> = {};
for (const child of OBJECT_TABLES) {
  const parent = PARENTS[child];
  if (parent) (CHILDREN[parent.entity] ??= []).push(child);
}

export function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

export function literal(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

let aliases = 0;

/** Each subquery has an alias of its own, so that pieces can be nested in any way. */
function exists(table: string, condition: (row: string) => string): string {
  const row = `t${++aliases}`;
  return `EXISTS (SELECT 1 FROM ${quote(table)} ${row} WHERE ${condition(row)})`;
}

function listedIn(table: string, entity: Entity, id: string): string {
  return exists(table, () => `entity = ${literal(entity)} AND record_id = ${id}`);
}

export function hasVersion(entity: Entity, id: string): string {
  return listedIn('_team_versions', entity, id);
}

export function known(entity: Entity, id: string): string {
  return `(${hasVersion(entity, id)} OR ${listedIn('_team_dirty', entity, id)})`;
}

/** The batch in flight may have arrived. It is read once a statement; damaged, it stops no save. */
export function serverKnows(entity: Entity, id: string): string {
  const inFlight = `SELECT value ->> 'id'
    FROM _team_pending, json_each(iif(json_valid(batch), batch, NULL), '$.dirty')
    WHERE value ->> 'entity' = ${literal(entity)}`;
  return `(${hasVersion(entity, id)} OR ${id} IN (${inFlight}))`;
}

function namesRowInScope(entity: Entity, id: string): string {
  return exists(entity, row => `${row}.id = ${id} AND ${scope(entity, row)}`);
}

/** Whether the row travels. */
export function scope(entity: Entity, row: string): string {
  const parent = PARENTS[entity];
  if (parent) return namesRowInScope(parent.entity, `${row}.${parent.link}`);
  switch (entity) {
    case 'objects':
      return `${row}.shared_at IS NOT NULL`;
    case 'work_types':
    case 'materials':
      return known(entity, `${row}.id`);
    case 'consumption_norms':
      return `(${known(entity, `${row}.id`)} OR ${known('work_types', `${row}.work_type_id`)})`;
    case 'stock_moves': {
      const ends = [`${row}.from_object_id`, `${row}.to_object_id`];
      const seen = ends.map(end => `(${end} IS NULL OR ${namesRowInScope('objects', end)})`);
      return `(coalesce(${ends.join(', ')}) IS NOT NULL AND ${seen.join(' AND ')})`;
    }
    default:
      return namesRowInScope('objects', `${row}.object_id`);
  }
}

/** Deleted rows count too. */
export function ofObject(entity: Entity, row: string, objectId: string): string {
  const id = literal(objectId);
  const parent = PARENTS[entity];
  if (parent) {
    const alias = `t${++aliases}`;
    const parents = `SELECT ${alias}.id FROM ${quote(parent.entity)} ${alias}`;
    return `${row}.${parent.link} IN (${parents} WHERE ${alias}.object_id = ${id})`;
  }
  if (entity === 'stock_moves') {
    return `(${row}.from_object_id = ${id} OR ${row}.to_object_id = ${id})`;
  }
  return `${row}.${entity === 'objects' ? 'id' : 'object_id'} = ${id}`;
}

/** The references that travel as null while the row they name stays on the phone. */
export function looseReferences(entity: Entity) {
  return TEAM_REFERENCES[entity].filter(
    ({field, entity: target}) =>
      !DICTIONARIES.includes(target) && !syncColumn(entity, field).notNull,
  );
}

function flagJson(condition: string): string {
  return `json(iif(${condition}, 'true', 'false'))`;
}

function fieldJson(entity: Entity, row: string, field: string): string {
  const value = `${row}.${field}`;
  if (field === 'llm_raw') return 'NULL';
  if (syncColumn(entity, field).dataType === 'boolean') return flagJson(value);
  const target = looseReferences(entity).find(reference => reference.field === field)?.entity;
  // Only rows of shared objects are queued, so their objects need no test.
  if (!target || target === 'objects') return value;
  return `iif(${namesRowInScope(target, value)}, ${value}, NULL)`;
}

interface RecordOptions {
  /** As SQL; the row's own time when not given. */
  updatedAt?: string;
  deleted?: boolean;
}

export function recordJson(entity: Entity, row: string, options: RecordOptions = {}): string {
  const data = TEAM_FIELDS[entity].map(field => `'${field}', ${fieldJson(entity, row, field)}`);
  const deleted = options.deleted ? `json('true')` : flagJson(`${row}.deleted_at IS NOT NULL`);
  return `json_object('entity', ${literal(entity)}, 'id', ${row}.id,
    'data', json_object(${data.join(', ')}),
    'updated_at', ${options.updatedAt ?? `${row}.updated_at`}, 'deleted', ${deleted})`;
}

const REPLACE_WAITING = 'DO UPDATE SET seq = excluded.seq, body = excluded.body';

function queue(
  entity: Entity,
  row: string,
  source: string,
  options?: RecordOptions,
  whenWaiting = REPLACE_WAITING,
): string {
  return `INSERT INTO _team_dirty (entity, record_id, seq, body)
    SELECT ${literal(entity)}, ${row}.id, ${SEQ}, ${recordJson(entity, row, options)} ${source}
    ON CONFLICT ${whenWaiting}`;
}

function rowsWhere(entity: Entity, condition: string): string {
  return `FROM ${quote(entity)} r WHERE (${condition})`;
}

export function putRow(entity: Entity, row: string): string {
  // Without a WHERE the parser takes ON CONFLICT for the condition of a join.
  return queue(entity, row, 'WHERE 1');
}

/** The condition sees each row as `r`. */
export function putRows(entity: Entity, condition: string): string {
  return queue(entity, 'r', rowsWhere(entity, condition));
}

/** Queues the dictionary rows that the row needs and that nobody has heard of yet. */
export function supply(entity: Entity, row: string): string[] {
  const needed = TEAM_REFERENCES[entity]
    .filter(reference => DICTIONARIES.includes(reference.entity))
    .map(({field, entity}): [Entity, string] => [entity, `r.id = ${row}.${field}`]);
  if (entity === 'object_works') {
    const isNorm = (norm: string) =>
      `${norm}.work_type_id = ${row}.work_type_id AND ${norm}.deleted_at IS NULL`;
    needed.push(
      ['materials', `r.id IN (SELECT n.material_id FROM consumption_norms n WHERE ${isNorm('n')})`],
      ['consumption_norms', isNorm('r')],
    );
  }
  return needed.map(([dictionary, condition]) => {
    const unknown = rowsWhere(dictionary, `${condition} AND NOT ${known(dictionary, 'r.id')}`);
    return queue(dictionary, 'r', unknown, {}, 'DO NOTHING');
  });
}

/** One row with the time of its leaving, or all rows that meet a condition over `r`. */
type Selection = {row: string; updatedAt: string} | {where: string};

/** After `BUMP`. What the server knows travels as deleted; what it never learned of leaves no trace. */
export function retractRows(entity: Entity, selection: Selection): [string, string] {
  const {row, updatedAt} = 'row' in selection ? selection : {row: 'r', updatedAt: NOW};
  const source = 'row' in selection ? 'WHERE 1' : rowsWhere(entity, selection.where);
  return [
    queue(entity, row, `${source} AND ${serverKnows(entity, `${row}.id`)}`, {
      updatedAt,
      deleted: true,
    }),
    `DELETE FROM _team_dirty WHERE entity = ${literal(entity)} AND seq < ${SEQ}
      AND record_id IN (SELECT ${row}.id ${source})`,
  ];
}

export function dropUnsent(entity: Entity): string {
  return `DELETE FROM _team_dirty
    WHERE entity = ${literal(entity)} AND NOT ${serverKnows(entity, '_team_dirty.record_id')}`;
}

/** Changes nothing, but the rows are captured again. The condition sees them under the table's name. */
export function touchRows(entity: Entity, condition: string): string {
  // The trigger of materials watches only the columns that travel.
  const column = entity === 'materials' ? 'name' : 'updated_at';
  return `UPDATE ${quote(entity)} SET ${column} = ${column} WHERE ${condition}`;
}
