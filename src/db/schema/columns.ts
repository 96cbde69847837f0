import {integer, text} from 'drizzle-orm/sqlite-core';

/** The columns every ledger row begins with; a row is live while `deleted_at` is empty. */
export const recordColumns = {
  id: text().primaryKey().notNull(),
  created_at: text().notNull(),
  updated_at: text().notNull(),
  deleted_at: text(),
};

/**
 * The moments at which the card that a record was entered on was merged into another one, the first one
 * first. They stay on this device, and empty where the card has always been the one that is named.
 */
export const mergedAt = () => text();

export const flag = () => integer({mode: 'boolean'}).notNull().default(false);
