import type {SQL, SQLWrapper} from 'drizzle-orm';
import {sql} from 'drizzle-orm';

/** The values of a group in one list: fetching them row by row takes several times as long. */
export function packed<Value = string>(values: SQLWrapper): SQL<Value[]> {
  return sql`json_group_array(${values})`.mapWith((text: string) => JSON.parse(text) as Value[]);
}
