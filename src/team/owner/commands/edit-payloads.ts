/*
 * Sets the shape of every owner edit command: the `EDIT_PAYLOADS` map holds one zod schema for
 * each kind, built from shared field sets. The `seen…` sets pair a record's id with the values
 * that the page showed, and edits put the new values beside them at the top level. The objects are
 * strict, so an unknown key is refused and not dropped. `EditKind` and `EDIT_KINDS` come from the
 * keys of the map, so a new kind starts here.
 */
import {z} from 'zod';
import {ALL_WORK_UNITS, MAX_MARKUP_PCT, OBJECT_STATUSES} from '#/domain';
import {
  date,
  id,
  moveFields,
  name,
  namesAField,
  objectFields,
  objText,
  place,
  price,
  purchaseFields,
  qty,
  realDate,
  seenText,
  unit,
  writeoffFields,
} from './fields';

const total = z.int().min(0);
const workUnit = z.enum(ALL_WORK_UNITS);
const percent = z.number().min(0).max(MAX_MARKUP_PCT);
const photoOwner = z.enum(['outputs', 'purchases']);

/**
 * The keys in `expected` are all required. A note may be null but not left out, so the page has to
 * say what it showed.
 */
const seenOutput = {
  output_id: id,
  expected: z.strictObject({object_id: id, work_date: date, total, note: seenText}),
};

const seenPurchase = {
  purchase_id: id,
  expected: z.strictObject({
    object_id: place,
    doc_date: date,
    supplier: seenText,
    total,
    is_customer_supplied: z.boolean(),
  }),
};

/**
 * `for_date` in `expected` is an ordinary `date`, while the new one in `writeoff_edit` must pass
 * `realDate`.
 */
const seenWriteoff = {
  writeoff_id: id,
  expected: z.strictObject({...writeoffFields, for_date: date.nullable()}),
};

/**
 * `expected` repeats the names of the new fields, and the nesting keeps old and new values apart
 * in `stock_move_edit`.
 */
const seenMove = {move_id: id, expected: z.strictObject(moveFields)};

// No defaults here: zod fills them in even inside `partial`, and an edit would reset the card.
const materialFields = z
  .strictObject({
    name,
    unit,
    is_consumable: z.boolean(),
    low_stock_threshold: z.number().min(0).max(1_000_000).nullable(),
    bill_price: price.nullable(),
    is_reusable: z.boolean(),
    resource_objects: z.int().min(1).max(1000),
  })
  .partial();

/**
 * The name has no minimum length, because an item that names a material may leave it empty. This
 * stays unrefined so that `buy_item_edit` can extend it first and then apply the same rule.
 */
const buyItem = z.strictObject({
  name: z.string().trim().max(200),
  material_id: id.nullish(),
  qty: qty.nullish(),
  unit: objText(20),
  object_id: place,
  who: z.enum(['self', 'customer']),
  due_date: realDate.nullish(),
  note: objText(300),
});

/**
 * A name of spaces is trimmed to '' before this runs, so it passes only together with a
 * `material_id`.
 */
const saysWhatToBuy = (item: z.infer<typeof buyItem>) => Boolean(item.name || item.material_id);

/**
 * Null and 0 count as given; only undefined does not. A markup of 0 is thus a full command.
 */
const anyGiven = (...values: unknown[]) => values.some(value => value !== undefined);

/**
 * Rules across fields sit in `refine`. An object's dates are compared only when both are given,
 * and equal ones pass. `work_type_edit` makes its fields optional before it adds the id, so the id
 * stays required. `material_create` puts back the required name and unit, and a default that
 * `material_edit` must not have.
 */
export const EDIT_PAYLOADS = {
  output_delete: z.strictObject(seenOutput),
  purchase_edit: z.strictObject({...seenPurchase, ...purchaseFields}),
  purchase_delete: z.strictObject(seenPurchase),
  writeoff_edit: z.strictObject({...seenWriteoff, ...writeoffFields, for_date: realDate.nullish()}),
  writeoff_delete: z.strictObject(seenWriteoff),
  stock_move_edit: z.strictObject({...seenMove, ...moveFields}),
  stock_move_delete: z.strictObject(seenMove),
  object_create: z
    .strictObject(objectFields)
    .refine(({start_date, end_date}) => !start_date || !end_date || start_date <= end_date),
  object_status: z.strictObject({object_id: id, status: z.enum(OBJECT_STATUSES)}),
  object_markup: z
    .strictObject({object_id: id, works_pct: percent.optional(), materials_pct: percent.optional()})
    .refine(markup => anyGiven(markup.works_pct, markup.materials_pct)),
  object_work_add: z.union([
    z.strictObject({object_id: id, work_type_id: id, price}),
    z.strictObject({
      object_id: id,
      new_work_type: z.strictObject({name, unit: workUnit}),
      price,
      also_default: z.boolean().default(true),
    }),
  ]),
  object_work_remove: z.strictObject({object_work_id: id}),
  work_type_create: z.strictObject({name, unit: workUnit, price}),
  work_type_edit: z
    .strictObject({name, unit: workUnit, price})
    .partial()
    .extend({work_type_id: id})
    .refine(work => anyGiven(work.name, work.unit, work.price)),
  work_type_delete: z.strictObject({work_type_id: id}),
  work_price_cascade: z.strictObject({
    work_type_id: id,
    expected_price: price,
    price,
    object_works: z.array(z.strictObject({object_work_id: id, expected_price: price})).max(200),
  }),
  material_create: materialFields.extend({name, unit, is_consumable: z.boolean().default(false)}),
  material_edit: z.strictObject({material_id: id, fields: materialFields.refine(namesAField)}),
  norm_set: z.strictObject({work_type_id: id, material_id: id, qty_per_unit: qty}),
  norm_delete: z.strictObject({norm_id: id}),
  buy_item_add: buyItem.refine(saysWhatToBuy),
  buy_item_edit: buyItem.extend({buy_item_id: id}).refine(saysWhatToBuy),
  buy_item_done: z.strictObject({buy_item_id: id, done: z.boolean()}),
  buy_item_delete: z.strictObject({buy_item_id: id}),
  attach_photo: z.strictObject({entity: photoOwner, record_id: id, file_id: id}),
  detach_photo: z.strictObject({entity: photoOwner, photo_id: id}),
};

export type EditKind = keyof typeof EDIT_PAYLOADS;

/**
 * `Object.keys` is typed as plain strings, hence the cast.
 */
export const EDIT_KINDS = Object.keys(EDIT_PAYLOADS) as EditKind[];
