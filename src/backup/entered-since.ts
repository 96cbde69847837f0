import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {getSetting} from '#/db/settings';

export const REPLACED_AT = 'books_replaced_at';

/** When the books were last restored or started over; null, too, where the clock ran ahead by then. */
export function replacedAt(db: Database, now: string): string | null {
  const at = getSetting(db, REPLACED_AT);
  return at && at <= now ? at : null;
}

export const DATA_TABLES = [
  'objects',
  'outputs',
  'output_items',
  'output_photos',
  'writeoffs',
  'purchases',
  'purchase_items',
  'purchase_photos',
  'cash_ops',
  'materials',
  'work_types',
  'object_works',
  'consumption_norms',
  'material_stock',
  'stock_moves',
  'reports',
  'report_lines',
  'material_uses',
  'trash',
  'buy_items',
  'llm_jobs',
  'report_templates',
] as const;

type DataTable = (typeof DATA_TABLES)[number];

const AS_SHIPPED = 'preset_key IS NOT NULL AND updated_at = created_at';

/** A new user picks a trade, which is no entry yet. */
export const SHIPPED = {
  work_types: AS_SHIPPED,
  materials: AS_SHIPPED,
  consumption_norms: `updated_at = created_at
    AND work_type_id IN (SELECT id FROM work_types WHERE preset_key IS NOT NULL)`,
} satisfies Partial<Record<DataTable, string>>;

/** Whether the user has entered or changed anything but settings after the moment. */
export function hasEnteredSince(db: Database, moment: string): boolean {
  return DATA_TABLES.some(table => {
    // A job of restored books is tried again by itself.
    const time = sql.identifier(table === 'llm_jobs' ? 'created_at' : 'updated_at');
    const shipped = sql.raw(table in SHIPPED ? SHIPPED[table as keyof typeof SHIPPED] : '0');
    const found = sql`select 1 from ${sql.identifier(table)} where ${time} > ${moment} and not (${shipped}) limit 1`;
    return db.all(found).length > 0;
  });
}
