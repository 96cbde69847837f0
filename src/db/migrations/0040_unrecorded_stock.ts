export default `
ALTER TABLE _team_stock ADD COLUMN material_id text;
--> statement-breakpoint
ALTER TABLE _team_stock ADD COLUMN is_deleted integer;
--> statement-breakpoint
CREATE TABLE _team_unrecorded (
  material_id text NOT NULL,
  object_id text NOT NULL,
  own_qty real NOT NULL,
  customer_qty real NOT NULL,
  PRIMARY KEY (material_id, object_id)
);
`;
