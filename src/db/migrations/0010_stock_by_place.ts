import {NEW_ROW} from './new-row';

// All own stock starts in the warehouse; the customer's stays on the objects.
export default `
CREATE TABLE material_stock (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  material_id text NOT NULL REFERENCES materials (id),
  object_id text REFERENCES objects (id),
  own_qty real DEFAULT 0 NOT NULL,
  customer_qty real DEFAULT 0 NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX material_stock_object_uq ON material_stock (material_id, object_id);
--> statement-breakpoint
CREATE UNIQUE INDEX material_stock_warehouse_uq ON material_stock (material_id) WHERE object_id IS NULL;
--> statement-breakpoint
CREATE INDEX material_stock_object_idx ON material_stock (object_id);
--> statement-breakpoint
CREATE TABLE stock_moves (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  material_id text NOT NULL REFERENCES materials (id),
  from_object_id text REFERENCES objects (id),
  to_object_id text REFERENCES objects (id),
  qty real NOT NULL,
  move_date text NOT NULL
);
--> statement-breakpoint
CREATE INDEX stock_moves_from_idx ON stock_moves (from_object_id);
--> statement-breakpoint
CREATE INDEX stock_moves_to_idx ON stock_moves (to_object_id);
--> statement-breakpoint
ALTER TABLE writeoffs ADD COLUMN object_own_qty real DEFAULT 0 NOT NULL;
--> statement-breakpoint
INSERT INTO material_stock (id, created_at, updated_at, material_id, object_id, own_qty, customer_qty)
SELECT
  ${NEW_ROW},
  material_id,
  object_id,
  0,
  round(qty, 3)
FROM customer_stock
WHERE deleted_at IS NULL AND round(qty, 3) <> 0;
--> statement-breakpoint
INSERT INTO material_stock (id, created_at, updated_at, material_id, object_id, own_qty, customer_qty)
SELECT
  ${NEW_ROW},
  materials.id,
  NULL,
  round(materials.stock_qty - coalesce((
    SELECT sum(material_stock.customer_qty)
    FROM material_stock
    WHERE material_stock.material_id = materials.id
  ), 0), 3),
  0
FROM materials;
--> statement-breakpoint
UPDATE materials SET customer_qty = round(coalesce((
  SELECT sum(material_stock.customer_qty)
  FROM material_stock
  WHERE material_stock.material_id = materials.id AND material_stock.deleted_at IS NULL
), 0), 3);
`;
