import type {SQL} from 'drizzle-orm';
import {and, isNull, not, sql} from 'drizzle-orm';
import {materialUses, outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {isOwnObject} from '#/ledger/crews/links';

type Records = typeof outputs | typeof materialUses | typeof writeoffs | typeof purchases;

/** Live records of the report's object. A moment of its last day is later than the day's name alone. */
const held = (table: Records, day: SQL, also = sql`true`) => sql`exists (
  select 1 from ${table}
  where ${table.object_id} = ${reports.object_id} and ${table.deleted_at} is null
    and ${day} between ${reports.period_from} and ${reports.period_to} || '~' and ${also})`;

const HOLDS_ANYTHING = sql.join(
  [
    held(outputs, sql`${outputs.work_date}`),
    held(materialUses, sql`${materialUses.use_date}`),
    held(
      writeoffs,
      sql`coalesce(nullif(${writeoffs.for_date}, ''), ${writeoffs.created_at})`,
      sql`${writeoffs.output_id} is null`,
    ),
    // Who works for another bills him for what he has bought, too.
    held(purchases, sql`${purchases.doc_date}`, not(isOwnObject(purchases.object_id))),
    sql`exists (
      select 1 from ${reportLines}
      where ${reportLines.report_id} = ${reports.id} and ${reportLines.deleted_at} is null
        and ${reportLines.qty_fact} = 0)`,
  ],
  sql` or `,
);

/** Reports that wait to be sent. All work of a draft may have gone to another object since: that one doesn't. */
export const IS_WAITING_DRAFT = and(
  isNull(reports.deleted_at),
  isNull(reports.sent_at),
  sql`(${HOLDS_ANYTHING})`,
);
