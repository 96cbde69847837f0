/*
 * Describes which columns of each table travel in a team record, which of them point to other
 * records, and which name files. The lists are plain data keyed by entity; `fieldsOf` and
 * `namedBy` derive from them what one record must carry and what its table depends on. `syncTable`
 * and `syncColumn` lead from the names in a record to the Drizzle table and column. An entity name
 * has to equal its SQL table name for that to work.
 */
import {getTableColumns, getTableName} from 'drizzle-orm';
import type {SQLiteColumn, SQLiteTable} from 'drizzle-orm/sqlite-core';
import {DomainError} from '#/db/domain-error';
import {schema} from '#/db/schema';
import type {Entity, WireRecord} from '#/server/formats/team-records';

/** The receiving phone counts them itself. */
export const MATERIAL_CACHES = ['stock_qty', 'customer_qty', 'avg_price'] as const;

/**
 * Paired with the field lists below, these give three file columns: `photo_uri` of purchases, and
 * `uri` of output photos and of purchase photos. A file column under another name would not be
 * found.
 */
export const FILE_FIELDS = ['uri', 'photo_uri'] as const;
export type FileField = (typeof FILE_FIELDS)[number];

/** The capture triggers are made of this, so a change needs a new `TRIGGER_PREFIX`. */
// prettier-ignore
export const TEAM_FIELDS: Record<Entity, readonly string[]> = {
  work_types: ['created_at', 'name', 'unit', 'default_price', 'preset_key'],
  materials: [
    'created_at', 'name', 'unit', 'is_consumable', 'low_stock_threshold', 'preset_key',
    'is_reusable', 'resource_objects', 'bill_price',
  ],
  objects: [
    'created_at', 'name', 'address', 'customer_name', 'customer_phone', 'foreman_name',
    'foreman_phone', 'status', 'note', 'markup_works_pct', 'markup_materials_pct', 'start_date',
    'end_date',
  ],
  consumption_norms: ['created_at', 'work_type_id', 'material_id', 'qty_per_unit'],
  object_works: ['created_at', 'object_id', 'work_type_id', 'price'],
  outputs: [
    'created_at', 'object_id', 'work_date', 'source', 'transcript', 'llm_raw', 'total', 'note',
  ],
  purchases: [
    'created_at', 'object_id', 'supplier', 'doc_date', 'total', 'source', 'photo_uri', 'llm_raw',
    'is_customer_supplied', 'no_document',
  ],
  reports: [
    'created_at', 'object_id', 'period_from', 'period_to', 'total_fact', 'total_billed', 'sent_at',
    'format', 'link_id', 'link_url', 'link_status', 'accepted_by', 'accepted_at', 'comments_json',
    'edited_at',
  ],
  output_items: ['created_at', 'output_id', 'object_work_id', 'qty', 'price', 'amount'],
  output_photos: ['created_at', 'output_id', 'uri'],
  purchase_items: ['created_at', 'purchase_id', 'material_id', 'qty', 'price'],
  purchase_photos: ['created_at', 'purchase_id', 'uri', 'position'],
  writeoffs: [
    'created_at', 'output_id', 'object_id', 'material_id', 'qty', 'cost', 'customer_qty',
    'for_date', 'from_report', 'object_own_qty',
  ],
  cash_ops: [
    'created_at', 'kind', 'amount', 'op_date', 'category', 'object_id', 'purchase_id', 'note',
    'report_id',
  ],
  material_stock: ['created_at', 'material_id', 'object_id', 'own_qty', 'customer_qty'],
  stock_moves: ['created_at', 'material_id', 'from_object_id', 'to_object_id', 'qty', 'move_date'],
  material_uses: ['created_at', 'material_id', 'object_id', 'output_id', 'use_date', 'cost'],
  report_lines: [
    'created_at', 'report_id', 'kind', 'source_id', 'name', 'unit', 'qty_fact', 'qty_billed',
    'price_fact', 'price_billed', 'is_adjusted', 'price_overridden', 'is_stock',
  ],
  buy_items: [
    'created_at', 'name', 'material_id', 'qty', 'unit', 'object_id', 'who', 'due_date', 'note',
    'done_at', 'done_purchase_id',
  ],
};

/** Where rows name files. */
export const FILE_COLUMNS = (Object.keys(TEAM_FIELDS) as Entity[]).flatMap(entity =>
  FILE_FIELDS.filter(field => TEAM_FIELDS[entity].includes(field)).map(field => ({entity, field})),
);

/** What builds before these fields don't send: a record without one leaves its column as it is. */
export const OPTIONAL_FIELDS: Partial<Record<Entity, readonly string[]>> = {
  reports: ['split_zones', 'sent_words'],
  report_lines: ['zone'],
};

/** The fields that the record has to have. */
export function fieldsOf({entity, data}: Pick<WireRecord, 'entity' | 'data'>): readonly string[] {
  // An optional field counts once its key is in `data`, even when the value is null. A report with
  // `split_zones` but no `sent_words` thus has to have the usual fields and `split_zones`.
  const optional = OPTIONAL_FIELDS[entity];
  if (!optional) return TEAM_FIELDS[entity];
  // Keeps a field from being demanded, or listed twice, if it stands in both lists.
  const required = TEAM_FIELDS[entity].filter(field => !optional.includes(field));
  return [...required, ...optional.filter(field => field in data)];
}

/**
 * The column `field` holds the id of a record of `entity`.
 */
export interface Reference {
  field: string;
  entity: Entity;
}

/**
 * Shared by the tables that use the usual column name. A column named otherwise, such as
 * `to_object_id`, is spelled out in its own entry.
 */
const MATERIAL: Reference = {field: 'material_id', entity: 'materials'};
const OBJECT: Reference = {field: 'object_id', entity: 'objects'};
const OUTPUT: Reference = {field: 'output_id', entity: 'outputs'};
const PURCHASE: Reference = {field: 'purchase_id', entity: 'purchases'};
const REPORT: Reference = {field: 'report_id', entity: 'reports'};
const WORK_TYPE: Reference = {field: 'work_type_id', entity: 'work_types'};

/**
 * The references must form no cycle, as `namedBy` follows them without a stop of its own. The
 * empty lists of work types, materials and objects are where it ends.
 */
export const TEAM_REFERENCES: Record<Entity, readonly Reference[]> = {
  work_types: [],
  materials: [],
  objects: [],
  consumption_norms: [MATERIAL, WORK_TYPE],
  object_works: [WORK_TYPE, OBJECT],
  outputs: [OBJECT],
  purchases: [OBJECT],
  reports: [OBJECT],
  output_items: [{field: 'object_work_id', entity: 'object_works'}, OUTPUT],
  output_photos: [OUTPUT],
  purchase_items: [MATERIAL, PURCHASE],
  purchase_photos: [PURCHASE],
  writeoffs: [MATERIAL, OBJECT, OUTPUT],
  cash_ops: [PURCHASE, OBJECT, REPORT],
  material_stock: [OBJECT, MATERIAL],
  stock_moves: [
    {field: 'to_object_id', entity: 'objects'},
    {field: 'from_object_id', entity: 'objects'},
    MATERIAL,
  ],
  material_uses: [OUTPUT, OBJECT, MATERIAL],
  report_lines: [REPORT],
  buy_items: [{field: 'done_purchase_id', entity: 'purchases'}, OBJECT, MATERIAL],
};

/** The entities that its records name, and what those name in turn. */
export function namedBy(entity: Entity): Entity[] {
  // For `output_items` the walk gives object_works, work_types, objects, outputs and objects
  // again, and the set drops the repeat. The entity itself is not in the result, and the order is
  // that of the walk, not `ENTITY_ORDER`.
  const named = TEAM_REFERENCES[entity].flatMap(({entity}) => [entity, ...namedBy(entity)]);
  return [...new Set(named)];
}

/**
 * Keyed by the SQL name, since the export names in the schema may differ from it.
 */
const TABLES = new Map<string, SQLiteTable>(
  Object.values(schema).map(table => [getTableName(table), table]),
);

/**
 * Looks through the whole schema and not just the entities that travel, so a caller with a name
 * from outside has to check it against `EntityValue` first.
 */
export function syncTable(entity: string): SQLiteTable {
  const table = TABLES.get(entity);
  if (!table) throw new DomainError('Неизвестная таблица синхронизации');
  return table;
}

/** Type, nullability and value list of a field are those of its column. */
export function syncColumn(entity: Entity, field: string): SQLiteColumn {
  // The keys are the property names of the schema, so a field must be spelled as the property is.
  // For an unknown one the result is undefined in spite of the return type.
  const columns: Record<string, SQLiteColumn> = getTableColumns(syncTable(entity));
  return columns[field]!;
}
