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

/**
 * Whether the record, in whatever version, was first entered on another device: what it takes from the
 * warehouse or brings there is that one's. It stays on this device.
 */
export const elsewhere = flag;
