import type {SqlRunner} from '#/backup/sql-runner';
import {NEW_ROW} from '#/db/migrations/new-row';

const INSERT_PLACES = `INSERT INTO main.material_stock
  (id, created_at, updated_at, material_id, object_id, own_qty, customer_qty)`;

const CUSTOMER_QTY = `coalesce(
  (SELECT sum(place.customer_qty) FROM main.material_stock place WHERE place.material_id = materials.id),
  0
)`;

/** For a copy from before stock by place: the customer's lies on his objects, our own in the warehouse. */
export function rebuildPlaces(runner: SqlRunner, hasCustomerStock: boolean): void {
  if (hasCustomerStock) {
    runner.exec(`${INSERT_PLACES}
      SELECT ${NEW_ROW}, material_id, object_id, 0, round(qty, 3) FROM bak.customer_stock
      WHERE deleted_at IS NULL AND round(qty, 3) <> 0`);
  }
  runner.exec(`${INSERT_PLACES}
    SELECT ${NEW_ROW}, id, NULL, round(stock_qty - ${CUSTOMER_QTY}, 3), 0 FROM main.materials`);
  runner.exec(`UPDATE main.materials SET customer_qty = round(${CUSTOMER_QTY}, 3)`);
}
