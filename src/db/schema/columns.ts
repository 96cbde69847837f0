import {integer, text} from 'drizzle-orm/sqlite-core';

/** The columns every ledger row begins with; a row is live while `deleted_at` is empty. */
export const recordColumns = {
  id: text().primaryKey().notNull(),
  created_at: text().notNull(),
  updated_at: text().notNull(),
  deleted_at: text(),
};

export const flag = () => integer({mode: 'boolean'}).notNull().default(false);
