/**
 * Extends _team_stock and adds one row per material and object. The nullable quantities can tell
 * unknown from 0, while the _here ones start at 0.
 */
export default `
ALTER TABLE _team_stock ADD COLUMN material_id text;
--> statement-breakpoint
ALTER TABLE _team_stock ADD COLUMN is_deleted integer;
--> statement-breakpoint
CREATE TABLE _team_unrecorded (
  material_id text NOT NULL,
  object_id text NOT NULL,
  own_qty real,
  customer_qty real,
  own_here real DEFAULT 0 NOT NULL,
  customer_here real DEFAULT 0 NOT NULL,
  noted_at text DEFAULT '' NOT NULL,
  PRIMARY KEY (material_id, object_id)
);
`;
