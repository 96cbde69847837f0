import {NEW_ROW} from './new-row';

// Quantities are thousandths: unrounded, 0.8 − (0.7 + 0.1) would leave a row of almost nothing.
export default `
CREATE TABLE customer_stock (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  material_id text NOT NULL REFERENCES materials (id),
  object_id text NOT NULL REFERENCES objects (id),
  qty real DEFAULT 0 NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX customer_stock_material_object_uq ON customer_stock (material_id, object_id);
--> statement-breakpoint
INSERT INTO customer_stock (id, created_at, updated_at, material_id, object_id, qty)
SELECT
  ${NEW_ROW},
  material_id,
  object_id,
  qty
FROM (
  SELECT
    supplied.material_id,
    supplied.object_id,
    round(supplied.qty - coalesce((
      SELECT sum(writeoffs.customer_qty)
      FROM writeoffs
      WHERE writeoffs.material_id = supplied.material_id
        AND writeoffs.object_id = supplied.object_id
        AND writeoffs.deleted_at IS NULL
    ), 0), 3) AS qty
  FROM (
    SELECT purchase_items.material_id, purchases.object_id, sum(purchase_items.qty) AS qty
    FROM purchase_items
    JOIN purchases ON purchases.id = purchase_items.purchase_id
    WHERE purchase_items.deleted_at IS NULL
      AND purchases.deleted_at IS NULL
      AND purchases.is_customer_supplied = 1
      AND purchases.object_id IS NOT NULL
    GROUP BY purchase_items.material_id, purchases.object_id
  ) AS supplied
)
WHERE qty > 0;
--> statement-breakpoint
UPDATE materials SET customer_qty = round(coalesce((
  SELECT sum(customer_stock.qty)
  FROM customer_stock
  WHERE customer_stock.material_id = materials.id AND customer_stock.deleted_at IS NULL
), 0), 3);
`;
