/**
 * Seeds _team_stock with quantities of stock rows that have a known version and no queued change.
 * A versioned row with own_qty 5 is copied as 5; with an entry in _team_dirty it is skipped.
 */
export default `
CREATE TABLE _team_stock (
  record_id text PRIMARY KEY NOT NULL,
  own_qty real NOT NULL,
  customer_qty real NOT NULL
);
--> statement-breakpoint
INSERT INTO _team_stock (record_id, own_qty, customer_qty)
SELECT stock.id, own_qty, customer_qty
FROM material_stock stock JOIN _team_versions v ON v.entity = 'material_stock' AND v.record_id = stock.id
WHERE NOT EXISTS (
  SELECT 1 FROM _team_dirty d WHERE d.entity = 'material_stock' AND d.record_id = stock.id
);
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN settling integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN clash text;
`;
