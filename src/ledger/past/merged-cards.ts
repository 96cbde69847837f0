import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {roundQty} from '#/domain';
import type {PurchaseItem, PurchaseLine} from '#/ledger/buying/purchases';

// A merge leaves one card, but what was entered on the other one had stock and a price of its own till then.

/** What a record remembers of its card once that is merged into another one. */
export function afterMerge(earlier: SQLiteColumn | SQL, now: string): SQL {
  return sql`coalesce(${earlier} || ' ', '') || ${now}`;
}

/** What tells one card from another at that moment, though both are one by now: the merges that were still to come. */
export const cardAt = (merged: SQL, at: SQL): SQL =>
  sql`(SELECT group_concat(value, ' ') FROM json_each('["' || replace(${merged}, ' ', '","') || '"]')
    WHERE value >= ${at})`;

/** The lines of a corrected purchase stay with the cards on which they were entered, as far as they can be told. */
export function withCards(
  old: readonly PurchaseItem[],
  lines: readonly PurchaseLine[],
): PurchaseLine[] {
  const left = [...old];
  const cards = new Map<PurchaseLine, string | null>();
  for (const sameFigures of [2, 1, 0]) {
    for (const line of lines) {
      const isIt = ({material_id, qty, price}: PurchaseItem) =>
        material_id === line.material_id &&
        Number(qty === roundQty(line.qty)) + Number(price === line.price) >= sameFigures;
      const found = cards.has(line) ? -1 : left.findIndex(isIt);
      if (found >= 0) cards.set(line, left.splice(found, 1)[0]!.merged_at);
    }
  }
  return lines.map(line => ({...line, merged_at: cards.get(line) ?? null}));
}
