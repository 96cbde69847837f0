import {z} from 'zod';
import {isIsoDate} from '#/domain';
import {CalendarDay} from '#/server/formats/team/values';
import {RecordId} from '#/server/formats/team-records';

export const id = RecordId;
/** An object, or null for the warehouse or for none. */
export const place = id.nullable();
/** Whether the calendar has this day is for the ledger to say, in its own words. */
export const date = CalendarDay;
export const realDate = date.refine(isIsoDate);
export const price = z.int().min(0).max(100_000_000);
export const qty = z.number().positive().max(1_000_000);
export const name = z.string().trim().min(1).max(200);
export const unit = z.string().trim().min(1).max(20);

export const objText = (length: number) => z.string().trim().max(length).nullish();

/** A text as the cabinet's page showed it. */
export const seenText = z.string().max(2000).nullable();

export const newThing = z.strictObject({name, unit});

export const purchaseItems = z
  .array(
    z.union([
      z.strictObject({material_id: id, qty, price}),
      z.strictObject({new_material: newThing, qty, price}),
    ]),
  )
  .min(1)
  .max(100);

export const purchaseFields = {
  object_id: place,
  doc_date: date,
  supplier: z.string().max(200).optional(),
  customer: z.boolean().default(false),
  items: purchaseItems,
};

export const moveFields = {
  material_id: id,
  from_object_id: place,
  to_object_id: place,
  qty,
  move_date: date,
};

export const writeoffFields = {material_id: id, object_id: place, qty};

export const objectFields = {
  name,
  address: objText(300),
  customer_name: objText(200),
  customer_phone: objText(40),
  foreman_name: objText(200),
  foreman_phone: objText(40),
  note: objText(2000),
  start_date: date.nullish(),
  end_date: date.nullish(),
};

export const namesAField = (fields: object) => Object.keys(fields).length > 0;
