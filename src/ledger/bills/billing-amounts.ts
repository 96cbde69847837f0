import type {SQL, SQLWrapper} from 'drizzle-orm';
import {sql} from 'drizzle-orm';

/**
 * The sum of `lineAmount` over the rows of a group, worked out by the database: reading every line
 * of ten years takes five times as long. Each product is rounded as `lineAmount` does it, to
 * fifteen digits and then with halves up, also below zero, where a cast would cut towards zero.
 */
export function sumOfLineAmounts(qty: SQLWrapper, price: SQLWrapper): SQL<number> {
  const raised = sql`(cast(printf('%.15g', ${qty} * ${price}) as real) + 0.5)`;
  const cut = sql`cast(${raised} as integer)`;
  return sql<number>`coalesce(sum(case when ${qty} * ${price} >= 0 then ${cut} else ${cut} - (${cut} > ${raised}) end), 0)`;
}
