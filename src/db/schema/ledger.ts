/*
 * Declares the tables of the books: objects and the works agreed for them, materials and where
 * they lie, purchases, finished work, write-offs, moves and money. Rows refer to one another by
 * text ids. No reference cascades, so whatever depends on a deleted row must be handled by the
 * code that deletes it. Deleting sets a mark and keeps the row, which is why several unique
 * indexes count live rows alone. A change here needs a migration that does the same to existing
 * databases, down to column order, defaults and index conditions.
 */
import {isNotNull, isNull, sql} from 'drizzle-orm';
import {index, integer, real, sqliteTable, text, uniqueIndex} from 'drizzle-orm/sqlite-core';
import type {WorkUnit} from '#/domain/enumerations';
import {
  CASH_CATEGORIES,
  CASH_KINDS,
  OBJECT_STATUSES,
  OUTPUT_SOURCES,
  PURCHASE_SOURCES,
  WORK_UNITS,
} from '#/domain/enumerations';
import {elsewhere, flag, mergedAt, recordColumns} from './columns';

// Columns stand in their physical order. Money is in kopecks; an empty place is the warehouse.
// Crews and the server accept a record only with the types and value lists declared here.

export const objects = sqliteTable(
  'objects',
  {
    ...recordColumns,
    name: text().notNull(),
    address: text(),
    customer_name: text(),
    customer_phone: text(),
    foreman_name: text(),
    foreman_phone: text(),
    status: text({enum: OBJECT_STATUSES}).notNull().default('active'),
    note: text(),
    markup_works_pct: real().notNull().default(0),
    markup_materials_pct: real().notNull().default(0),
    start_date: text(),
    end_date: text(),
    shared_at: text(),
  },
  t => [index('objects_status_idx').on(t.status)],
);

/**
 * `$type` sets only the TypeScript type, and drizzle makes no CHECK from `enum`, so SQLite itself
 * takes any text as a unit. Nor is the name unique: two live works may share one.
 */
export const workTypes = sqliteTable('work_types', {
  ...recordColumns,
  name: text().notNull(),
  // An owner's command may bring an extra unit; such a work stays on this phone.
  unit: text({enum: WORK_UNITS}).$type<WorkUnit>().notNull(),
  default_price: integer().notNull(),
  preset_key: text(),
});

/**
 * An object has a work at most once among live rows. A removed work can be entered again as a new
 * row, but the old row can't be revived while the new one lives. The unique index begins with the
 * object and so can't serve a search by work type alone, for which there is a second one.
 */
export const objectWorks = sqliteTable(
  'object_works',
  {
    ...recordColumns,
    object_id: text()
      .notNull()
      .references(() => objects.id),
    work_type_id: text()
      .notNull()
      .references(() => workTypes.id),
    price: integer().notNull(),
  },
  t => [
    uniqueIndex('object_works_object_work_uq')
      .on(t.object_id, t.work_type_id)
      .where(isNull(t.deleted_at)),
    index('object_works_work_type_idx').on(t.work_type_id),
  ],
);

/**
 * Quantities are real and prices whole kopecks. `low_stock_threshold` and `bill_price` have no
 * default, so a value that was never set can be told from 0. Unlike that of a work, the unit is
 * free text.
 */
export const materials = sqliteTable('materials', {
  ...recordColumns,
  name: text().notNull(),
  unit: text().notNull(),
  is_consumable: flag(),
  avg_price: integer().notNull().default(0),
  stock_qty: real().notNull().default(0),
  low_stock_threshold: real(),
  preset_key: text(),
  customer_qty: real().notNull().default(0),
  is_reusable: flag(),
  resource_objects: integer().notNull().default(4),
  bill_price: integer(),
  /** When another card was last merged into this one. */
  merged_at: text(),
});

/**
 * One row holds what lies of a material at one place, the own and the customer's share side by
 * side. Both unique indexes count deleted rows, too, unlike those of `objectWorks` and
 * `consumptionNorms`: where a deleted row exists for a material and a place, it must be updated,
 * as inserting a second one fails.
 */
export const materialStock = sqliteTable(
  'material_stock',
  {
    ...recordColumns,
    material_id: text()
      .notNull()
      .references(() => materials.id),
    object_id: text().references(() => objects.id),
    own_qty: real().notNull().default(0),
    customer_qty: real().notNull().default(0),
  },
  t => [
    uniqueIndex('material_stock_object_uq').on(t.material_id, t.object_id),
    // Empty places don't collide in the index above.
    uniqueIndex('material_stock_warehouse_uq').on(t.material_id).where(isNull(t.object_id)),
    index('material_stock_object_idx').on(t.object_id),
  ],
);

/**
 * At most one live norm joins a work and a material. To replace one by a new row, mark the old as
 * deleted first; in the other order the insert breaks the unique index.
 */
export const consumptionNorms = sqliteTable(
  'consumption_norms',
  {
    ...recordColumns,
    work_type_id: text()
      .notNull()
      .references(() => workTypes.id),
    material_id: text()
      .notNull()
      .references(() => materials.id),
    qty_per_unit: real().notNull(),
  },
  t => [
    uniqueIndex('consumption_norms_work_material_uq')
      .on(t.work_type_id, t.material_id)
      .where(isNull(t.deleted_at)),
    index('consumption_norms_material_idx').on(t.material_id),
  ],
);

/**
 * `doc_date` is kept apart from `created_at`, and each has its index, as a purchase may be entered
 * on another day than its document bears. No constraint ties `total` to the sum of the items. The
 * index on `deleted_at` holds deleted rows alone and so stays small.
 */
export const purchases = sqliteTable(
  'purchases',
  {
    ...recordColumns,
    object_id: text().references(() => objects.id),
    supplier: text(),
    doc_date: text().notNull(),
    total: integer().notNull(),
    source: text({enum: PURCHASE_SOURCES}).notNull(),
    photo_uri: text(),
    llm_raw: text(),
    is_customer_supplied: flag(),
    no_document: flag(),
    /** Its place among the entries, where that is not the time of making. */
    entered_at: text(),
    elsewhere: elsewhere(),
  },
  t => [
    index('purchases_object_idx').on(t.object_id),
    index('purchases_date_idx').on(t.doc_date),
    index('purchases_created_idx').on(t.created_at),
    index('purchases_gone_idx').on(t.deleted_at).where(isNotNull(t.deleted_at)),
  ],
);

/**
 * The index by material carries price, purchase, deletion mark and quantity, so a query that needs
 * no more than these never touches the rows. One more column in such a query brings the row
 * lookups back. `material_id` must stay first, as the search goes by it.
 */
export const purchaseItems = sqliteTable(
  'purchase_items',
  {
    ...recordColumns,
    purchase_id: text()
      .notNull()
      .references(() => purchases.id),
    material_id: text()
      .notNull()
      .references(() => materials.id),
    qty: real().notNull(),
    price: integer().notNull(),
    merged_at: mergedAt(),
  },
  t => [
    index('purchase_items_purchase_idx').on(t.purchase_id),
    index('purchase_items_material_idx').on(
      t.material_id,
      t.price,
      t.purchase_id,
      t.deleted_at,
      t.qty,
    ),
    index('purchase_items_merged_idx').on(t.material_id, t.merged_at).where(isNotNull(t.merged_at)),
  ],
);

/**
 * `position` is 0 unless given and need not be unique, so sorting by it alone leaves photos with
 * equal places in no fixed order.
 */
export const purchasePhotos = sqliteTable(
  'purchase_photos',
  {
    ...recordColumns,
    purchase_id: text()
      .notNull()
      .references(() => purchases.id),
    uri: text().notNull(),
    position: integer().notNull().default(0),
  },
  t => [index('purchase_photos_purchase_idx').on(t.purchase_id)],
);

/**
 * Work always belongs to an object, whereas a purchase may name none. `deleted_at` stands in the
 * object's index so that deleted rows can be left out of a sum without being looked up.
 */
export const outputs = sqliteTable(
  'outputs',
  {
    ...recordColumns,
    object_id: text()
      .notNull()
      .references(() => objects.id),
    work_date: text().notNull(),
    source: text({enum: OUTPUT_SOURCES}).notNull(),
    transcript: text(),
    llm_raw: text(),
    total: integer().notNull(),
    note: text(),
    /** The user has seen what the norms ask for. It stays on this device. */
    material_checked: flag(),
  },
  t => [
    // Answers sums by day without the rows themselves.
    index('outputs_object_idx').on(t.object_id, t.work_date, t.total, t.deleted_at),
    index('outputs_date_idx').on(t.work_date),
    index('outputs_gone_idx').on(t.deleted_at).where(isNotNull(t.deleted_at)),
  ],
);

/**
 * The price is the row's own: a later change in `object_works` doesn't reach it. `qty` is real, so
 * its product with the price may be no whole number: 2.5 at 333 kopecks makes 832.5. It must be
 * rounded before it is stored, as SQLite would keep the fraction even in an integer column.
 */
export const outputItems = sqliteTable(
  'output_items',
  {
    ...recordColumns,
    output_id: text()
      .notNull()
      .references(() => outputs.id),
    object_work_id: text()
      .notNull()
      .references(() => objectWorks.id),
    qty: real().notNull(),
    price: integer().notNull(),
    amount: integer().notNull(),
  },
  t => [
    index('output_items_output_idx').on(t.output_id),
    index('output_items_object_work_idx').on(t.object_work_id),
  ],
);

/**
 * Has no `position`, unlike the photos of purchases; an order can come only from the common
 * columns.
 */
export const outputPhotos = sqliteTable(
  'output_photos',
  {
    ...recordColumns,
    output_id: text()
      .notNull()
      .references(() => outputs.id),
    uri: text().notNull(),
  },
  t => [index('output_photos_output_idx').on(t.output_id)],
);

/**
 * Both the work and the object may be empty. SQLite takes a partial index only where the query's
 * own condition implies that of the index, so a query must itself say `deleted_at IS NULL`, and
 * name the cost where the index does. The two indexes on cost share no row: a live write-off of
 * 1500 kopecks stands in `writeoffs_sums_idx`, one of 0 in `writeoffs_free_idx`, and a deleted one
 * in neither.
 */
export const writeoffs = sqliteTable(
  'writeoffs',
  {
    ...recordColumns,
    output_id: text().references(() => outputs.id),
    object_id: text().references(() => objects.id),
    material_id: text()
      .notNull()
      .references(() => materials.id),
    qty: real().notNull(),
    cost: integer().notNull(),
    customer_qty: real().notNull().default(0),
    for_date: text(),
    from_report: flag(),
    object_own_qty: real().notNull().default(0),
    entered_at: text(),
    merged_at: mergedAt(),
    /** When it got its price, if not all of it was known at its place in the order. */
    priced_at: text(),
    elsewhere: elsewhere(),
  },
  t => [
    index('writeoffs_object_idx').on(t.object_id, t.updated_at),
    index('writeoffs_output_idx').on(t.output_id, t.for_date),
    index('writeoffs_by_hand_idx')
      .on(t.object_id, t.created_at)
      .where(sql`${t.output_id} IS NULL AND ${t.deleted_at} IS NULL`),
    index('writeoffs_material_idx').on(t.material_id),
    // Two devices tell by these moments what an edit has made of which record.
    index('writeoffs_created_idx').on(t.created_at),
    index('writeoffs_gone_idx').on(t.deleted_at).where(isNotNull(t.deleted_at)),
    index('writeoffs_material_changed_idx').on(t.material_id, t.updated_at),
    // Answers a sum without the rows themselves; `isNonzero` asks for it.
    index('writeoffs_sums_idx')
      .on(t.object_id, t.cost)
      .where(sql`${t.cost} <> 0 AND ${t.deleted_at} IS NULL`),
    index('writeoffs_free_idx')
      .on(t.cost)
      .where(sql`${t.cost} = 0 AND ${t.deleted_at} IS NULL`),
    index('writeoffs_merged_idx').on(t.material_id, t.merged_at).where(isNotNull(t.merged_at)),
    index('writeoffs_priced_idx').on(t.material_id, t.priced_at).where(isNotNull(t.priced_at)),
  ],
);

/**
 * A material has at most one live use at an object, whichever work it came with; another needs the
 * first to be marked as deleted. The unique index begins with the material, so finding an object's
 * uses takes the other one.
 */
export const materialUses = sqliteTable(
  'material_uses',
  {
    ...recordColumns,
    material_id: text()
      .notNull()
      .references(() => materials.id),
    object_id: text()
      .notNull()
      .references(() => objects.id),
    output_id: text().references(() => outputs.id),
    use_date: text().notNull(),
    cost: integer().notNull(),
    entered_at: text(),
    merged_at: mergedAt(),
  },
  t => [
    index('material_uses_object_idx').on(t.object_id),
    uniqueIndex('material_uses_material_object_uq')
      .on(t.material_id, t.object_id)
      .where(isNull(t.deleted_at)),
  ],
);

/**
 * Either end may be the warehouse, and the table doesn't forbid that both ends are the same;
 * whoever writes a move must see to that. Where 10 were asked for and 7 lay there, `qty` is 7 and
 * `asked_qty` 10.
 */
export const stockMoves = sqliteTable(
  'stock_moves',
  {
    ...recordColumns,
    material_id: text()
      .notNull()
      .references(() => materials.id),
    from_object_id: text().references(() => objects.id),
    to_object_id: text().references(() => objects.id),
    qty: real().notNull(),
    move_date: text().notNull(),
    entered_at: text(),
    /** What was to be moved, where less lay there: `qty` is what was carried. */
    asked_qty: real(),
    merged_at: mergedAt(),
    elsewhere: elsewhere(),
  },
  t => [
    index('stock_moves_from_idx').on(t.from_object_id),
    index('stock_moves_to_idx').on(t.to_object_id),
    index('stock_moves_created_idx').on(t.created_at),
    index('stock_moves_gone_idx').on(t.deleted_at).where(isNotNull(t.deleted_at)),
    index('stock_moves_material_changed_idx').on(t.material_id, t.updated_at),
    index('stock_moves_merged_idx').on(t.material_id, t.merged_at).where(isNotNull(t.merged_at)),
  ],
);

/**
 * `report_id` is plain text without a reference, so SQLite accepts an id that no report has. The
 * category stands in the condition of `cash_ops_paid_idx` as a literal, because an index can hold
 * no parameters. The index by creation leaves out operations that belong to a purchase, so a query
 * must say `purchase_id IS NULL` to be given it.
 */
export const cashOps = sqliteTable(
  'cash_ops',
  {
    ...recordColumns,
    kind: text({enum: CASH_KINDS}).notNull(),
    amount: integer().notNull(),
    op_date: text().notNull(),
    category: text({enum: CASH_CATEGORIES}).notNull(),
    object_id: text().references(() => objects.id),
    purchase_id: text().references(() => purchases.id),
    note: text(),
    report_id: text(),
  },
  t => [
    index('cash_ops_object_idx').on(t.object_id),
    index('cash_ops_purchase_idx').on(t.purchase_id),
    index('cash_ops_date_idx').on(t.op_date),
    index('cash_ops_created_idx').on(t.created_at).where(isNull(t.purchase_id)),
    index('cash_ops_gone_idx').on(t.deleted_at).where(isNotNull(t.deleted_at)),
    index('cash_ops_paid_idx')
      .on(t.object_id, t.amount)
      .where(sql`${t.category} = 'customer_payment' AND ${t.deleted_at} IS NULL`),
  ],
);

/**
 * A thing to buy needs only a name: material, quantity, unit and object may stay empty. An open
 * one has both `done_at` and `deleted_at` empty, which the index finds as one run of entries. It
 * can be done without naming a purchase.
 */
export const buyItems = sqliteTable(
  'buy_items',
  {
    ...recordColumns,
    name: text().notNull(),
    material_id: text().references(() => materials.id),
    qty: real(),
    unit: text(),
    object_id: text().references(() => objects.id),
    who: text({enum: ['self', 'customer']})
      .notNull()
      .default('self'),
    due_date: text(),
    note: text(),
    done_at: text(),
    done_purchase_id: text().references(() => purchases.id),
  },
  t => [index('buy_items_open_idx').on(t.done_at, t.deleted_at)],
);
