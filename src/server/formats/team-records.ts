import {z} from 'zod';

/** Stricter than the library's check, which lets the nil and the max UUID through. */
export const TEAM_UUID = /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
export const RecordId = z.string().regex(TEAM_UUID);

/** The most records that one push or one page holds. */
export const BATCH_RECORDS = 200;

/** The tables that travel. Each refers only to those before it. */
export const EntityValue = z.enum([
  'work_types',
  'materials',
  'objects',
  'consumption_norms',
  'object_works',
  'outputs',
  'purchases',
  'reports',
  'output_items',
  'output_photos',
  'purchase_items',
  'purchase_photos',
  'writeoffs',
  'cash_ops',
  'material_stock',
  'stock_moves',
  'material_uses',
  'report_lines',
  'buy_items',
]);
export type Entity = z.infer<typeof EntityValue>;

/** One row on its way. What `data` must hold is known to `validateTeamRecord`. */
export const WireRecord = z.strictObject({
  entity: EntityValue,
  id: RecordId,
  data: z.record(z.string(), z.unknown()),
  updated_at: z.iso.datetime({offset: true}),
  deleted: z.boolean(),
});
export type WireRecord = z.infer<typeof WireRecord>;

export const RemoteRecord = WireRecord.extend({revision: z.int().min(1)});
export type RemoteRecord = z.infer<typeof RemoteRecord>;

/** `base_revision` is the one that the phone last knew, 0 for a row never confirmed. */
export const PushChange = WireRecord.extend({base_revision: z.int().min(0)});
export type PushChange = z.infer<typeof PushChange>;

export const PushBatch = z.object({
  batch_id: RecordId,
  changes: z.array(PushChange).min(1).max(BATCH_RECORDS),
});
export type PushBatch = z.infer<typeof PushBatch>;

export const PushResult = z.object({
  saved: z.array(z.object({entity: EntityValue, id: RecordId, revision: z.int().min(1)})),
  server_revision: z.int().min(0),
});
export type PushResult = z.infer<typeof PushResult>;

export const PullResult = z.object({
  records: z.array(RemoteRecord).max(BATCH_RECORDS),
  cursor: z.int().min(0),
  has_more: z.boolean(),
  server_revision: z.int().min(0),
});
export type PullResult = z.infer<typeof PullResult>;

/** A batch as the phone keeps it until it is confirmed: change i was made of outbox row i of `dirty`. */
export const PendingBatch = z.strictObject({
  batch: PushBatch,
  dirty: z
    .array(z.object({entity: EntityValue, id: RecordId, seq: z.int().min(1)}))
    .min(1)
    .max(BATCH_RECORDS),
});
export type PendingBatch = z.infer<typeof PendingBatch>;
