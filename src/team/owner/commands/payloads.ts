/*
 * Declares the payload each cabinet command must carry, as zod schemas keyed by command kind, and
 * derives from them the list of kinds, the kind guard and the payload types. The types are
 * inferred from the schemas, so changing a schema changes what its handler is given. The strict
 * objects refuse keys they don't list, instead of dropping them.
 */
import {z} from 'zod';
import {CASH_KINDS} from '#/domain';
import {isCategoryAllowed, MANUAL_CATEGORIES} from '#/ledger/money/cash';
import {OBJECT_EDIT_FIELDS} from '#/ledger/objects/objects';
import {NOTE_MAX} from '#/ledger/output/outputs';
import {EDIT_KINDS, EDIT_PAYLOADS} from './edit-payloads';
import {
  date,
  id,
  moveFields,
  name,
  namesAField,
  newThing,
  objectFields,
  place,
  price,
  purchaseFields,
  qty,
  realDate,
  seenText,
  writeoffFields,
} from './fields';

const note = z.string().max(NOTE_MAX).optional();

const output = z.strictObject({
  object_id: id,
  work_date: date,
  items: z
    .array(z.strictObject({object_work_id: id, qty, price: price.optional()}))
    .min(1)
    .max(100),
  note,
});

const cashOp = z.strictObject({
  kind: z.enum(CASH_KINDS),
  category: z.enum(MANUAL_CATEGORIES),
  amount: z.int().min(1).max(10_000_000_000),
  op_date: date,
  object_id: place,
  note,
});

/**
 * The id and the values that the sender last saw. In an edit they stand beside the new values, and
 * only the new ones go through fitsItsCategory.
 */
const seenCash = {cash_op_id: id, expected: cashOp.extend({note: seenText})};

function fitsItsCategory({kind, category, object_id}: z.infer<typeof cashOp>): boolean {
  const lacksObject = category === 'customer_payment' && object_id === null;
  return isCategoryAllowed(kind, category) && !lacksObject;
}

/**
 * Both shapes are strict, so a line that gives both an id and a new work matches neither.
 */
const priceLine = z.union([
  z.strictObject({work_type_id: id, price}),
  z.strictObject({new_work_type: newThing, price}),
]);

/**
 * Sorted, so that key order doesn't matter: {note, name} and {name, note} both give "name,note".
 */
const fieldNames = (fields: object) => Object.keys(fields).sort().join();

const BASE_PAYLOADS = {
  work_type_price: z.strictObject({work_type_id: id, price}),
  object_work_price: z.strictObject({object_work_id: id, price}),
  output_create: output,
  output_edit: output.extend({output_id: id}),
  purchase_create: z.strictObject({...purchaseFields, file_id: id.optional()}),
  stock_move: z.strictObject(moveFields),
  writeoff: z.strictObject({...writeoffFields, for_date: realDate.optional()}),
  price_import: z.strictObject({object_id: place, items: z.array(priceLine).min(1).max(500)}),
  object_rename: z.strictObject({object_id: id, name}),
  cash_op_create: cashOp.refine(fitsItsCategory),
  cash_op_edit: cashOp.extend(seenCash).refine(fitsItsCategory),
  cash_op_delete: z.strictObject(seenCash),
  object_edit: z
    .strictObject({
      object_id: id,
      fields: z.strictObject(objectFields).partial().refine(namesAField),
      expected: z.partialRecord(z.enum(OBJECT_EDIT_FIELDS), z.string().max(5000).nullable()),
    })
    .refine(({fields, expected}) => fieldNames(fields) === fieldNames(expected)),
};

export const COMMAND_PAYLOADS = {...BASE_PAYLOADS, ...EDIT_PAYLOADS};

export type BaseKind = keyof typeof BASE_PAYLOADS;
export type CommandKind = keyof typeof COMMAND_PAYLOADS;
export type Payloads = {[Kind in CommandKind]: z.infer<(typeof COMMAND_PAYLOADS)[Kind]>};

export const OWNER_COMMAND_KINDS: readonly CommandKind[] = [
  ...(Object.keys(BASE_PAYLOADS) as BaseKind[]),
  ...EDIT_KINDS,
];

/**
 * The kind is any string here. Names inherited from Object.prototype, such as "constructor", must
 * not pass, hence hasOwn and not "in".
 */
export function isCommandKind(kind: string): kind is CommandKind {
  return Object.hasOwn(COMMAND_PAYLOADS, kind);
}
