/**
 * Records the use of a reusable material on an object with its date and cost. The partial unique
 * index allows one live row per material and object, while rows with deleted_at set don't count,
 * so a deleted use can be entered again. Existing materials start as not reusable.
 */
export default `
CREATE TABLE material_uses (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  material_id text NOT NULL REFERENCES materials (id),
  object_id text NOT NULL REFERENCES objects (id),
  output_id text REFERENCES outputs (id),
  use_date text NOT NULL,
  cost integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX material_uses_object_idx ON material_uses (object_id);
--> statement-breakpoint
CREATE UNIQUE INDEX material_uses_material_object_uq ON material_uses (material_id, object_id) WHERE deleted_at IS NULL;
--> statement-breakpoint
ALTER TABLE materials ADD COLUMN is_reusable integer DEFAULT false NOT NULL;
--> statement-breakpoint
ALTER TABLE materials ADD COLUMN resource_objects integer DEFAULT 4 NOT NULL;
--> statement-breakpoint
ALTER TABLE materials ADD COLUMN bill_price integer;
`;
