/**
 * Creates the buy list. Material, quantity, unit and object are optional, so a bare name is
 * enough. An open item has NULL in done_at, which SQLite indexes too.
 */
export default `
CREATE TABLE buy_items (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  name text NOT NULL,
  material_id text REFERENCES materials (id),
  qty real,
  unit text,
  object_id text REFERENCES objects (id),
  who text DEFAULT 'self' NOT NULL,
  due_date text,
  note text,
  done_at text,
  done_purchase_id text REFERENCES purchases (id)
);
--> statement-breakpoint
CREATE INDEX buy_items_open_idx ON buy_items (done_at, deleted_at);
`;
