import type {SqlRunner} from '#/backup/sql-runner';
import {hasColumn} from '#/backup/sql-runner';
import {NEW_ROW} from '#/db/migrations/new-row';

/** What each record has brought to the warehouse. */
const BROUGHT = {
  writeoffs: 'object_own_qty + customer_qty - qty',
  stock_moves: 'qty * ((to_object_id IS NULL) - (from_object_id IS NULL))',
};

type Used = [table: keyof typeof BROUGHT, ids: string][];

/**
 * What this phone has used, and the one that made the copy took for another device's: it left that out of its warehouse,
 * which is this phone's from now on. Only a phone that never bought for a warehouse of its own has used that one.
 */
export function usedHere(runner: SqlRunner): Used {
  if (!hasColumn(runner, 'writeoffs', 'elsewhere', 'bak')) return [];
  const hasBought = (books: 'main' | 'bak') =>
    runner.all(`SELECT 1 FROM ${books}.purchases WHERE object_id IS NULL LIMIT 1`).length > 0;
  if (hasBought('main') || !hasBought('bak')) return [];
  return (['writeoffs', 'stock_moves'] as const).map(table => {
    const [used] = runner.all<{ids: string}>(`
      SELECT json_group_array(there.id) AS ids FROM bak.${table} there JOIN main.${table} here USING (id)
      WHERE there.elsewhere AND NOT here.elsewhere`);
    return [table, used!.ids];
  });
}

export function takeFromWarehouse(runner: SqlRunner, used: Used): void {
  for (const [table, ids] of used) {
    const isUsed = 'id IN (SELECT value FROM json_each(?))';
    const brought = `SELECT material_id, sum(${BROUGHT[table]}) AS qty FROM main.${table}
      WHERE ${isUsed} AND deleted_at IS NULL GROUP BY 1`;
    runner.run(
      `INSERT INTO main.material_stock (id, created_at, updated_at, material_id, own_qty, customer_qty)
      SELECT ${NEW_ROW}, material_id, 0, 0 FROM (${brought}) used WHERE NOT EXISTS (
        SELECT 1 FROM main.material_stock here
        WHERE here.material_id = used.material_id AND here.object_id IS NULL)`,
      [ids],
    );
    runner.run(
      `UPDATE main.material_stock SET own_qty = round(own_qty + used.qty, 3), deleted_at = NULL
      FROM (${brought}) used
      WHERE material_stock.material_id = used.material_id AND object_id IS NULL`,
      [ids],
    );
    runner.run(
      `UPDATE main.materials SET stock_qty = round(stock_qty + used.qty, 3)
      FROM (${brought}) used WHERE materials.id = used.material_id`,
      [ids],
    );
    runner.run(`UPDATE main.${table} SET elsewhere = 0 WHERE ${isUsed}`, [ids]);
  }
}
