/*
 * Takes the books' figures as plain values, so that two states of the books can be compared:
 * stock, average prices, money and the journal.
 */
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {getJournal} from '#/ledger/feeds/journal';
import {getMonthSummary} from '#/ledger/money/cash';
import {getObjectsFinance} from '#/ledger/objects/object-finance';

export function stockOf(db: Database) {
  // Rows are sorted so that equal books give equal lists. Places where both quantities are zero
  // are left out, so an emptied place looks like one never used.
  return {
    cards: db.all(sql`select id, stock_qty, customer_qty from materials order by id`),
    places: db.all(sql`
      select material_id, object_id, own_qty, customer_qty from material_stock
      where own_qty <> 0 or customer_qty <> 0 order by material_id, object_id`),
  };
}

export function averagesOf(db: Database): number[] {
  const cards = db.all<{avg_price: number}>(sql`select avg_price from materials order by id`);
  return cards.map(card => card.avg_price);
}

export function moneyOf(db: Database) {
  const months = {from: '2026-01-01', to: '2026-12-31'};
  return {objects: getObjectsFinance(db), months: getMonthSummary(db, months)};
}

/** The journal as a reader sees it, without the ids behind it. */
export function journalOf(db: Database): unknown {
  const days = getJournal(db, {kind: 'all', from: '2026-01-01', to: '2026-12-31'});
  // A reviver that returns undefined drops the key, at whatever depth it stands.
  return JSON.parse(JSON.stringify(days), (key, value: unknown) =>
    key === 'id' || key === 'output_id' ? undefined : value,
  );
}
