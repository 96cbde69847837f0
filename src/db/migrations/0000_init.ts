/**
 * Creates the first tables and indexes, split at the breakpoint marks into single statements. A
 * reference may name a table made further down, as SQLite looks it up only when rows are written.
 * Rows are marked in deleted_at, which decides what the unique indexes mean: a deleted norm or
 * object price frees its pair for a new row, while a deleted setting or content pack still holds
 * its key. Money is stored in integers, quantities as real. A database that has recorded this
 * migration doesn't run it again, so a change to the schema needs a later migration.
 */
export default `
CREATE TABLE cash_ops (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  kind text NOT NULL,
  amount integer NOT NULL,
  op_date text NOT NULL,
  category text NOT NULL,
  object_id text REFERENCES objects (id),
  purchase_id text REFERENCES purchases (id),
  note text
);
--> statement-breakpoint
CREATE INDEX cash_ops_object_idx ON cash_ops (object_id);
--> statement-breakpoint
CREATE INDEX cash_ops_purchase_idx ON cash_ops (purchase_id);
--> statement-breakpoint
CREATE INDEX cash_ops_date_idx ON cash_ops (op_date);
--> statement-breakpoint
CREATE TABLE consumption_norms (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  work_type_id text NOT NULL REFERENCES work_types (id),
  material_id text NOT NULL REFERENCES materials (id),
  qty_per_unit real NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX consumption_norms_work_material_uq ON consumption_norms (work_type_id, material_id) WHERE deleted_at IS NULL;
--> statement-breakpoint
CREATE INDEX consumption_norms_material_idx ON consumption_norms (material_id);
--> statement-breakpoint
CREATE TABLE content_packs (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  kind text NOT NULL,
  key text NOT NULL,
  version integer NOT NULL,
  payload_json text NOT NULL,
  fetched_at text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX content_packs_kind_key_uq ON content_packs (kind, key);
--> statement-breakpoint
CREATE TABLE llm_jobs (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  kind text NOT NULL,
  payload_uri text,
  context_json text,
  status text DEFAULT 'pending' NOT NULL,
  attempts integer DEFAULT 0 NOT NULL,
  result_json text,
  error text
);
--> statement-breakpoint
CREATE INDEX llm_jobs_status_idx ON llm_jobs (status);
--> statement-breakpoint
CREATE TABLE materials (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  name text NOT NULL,
  unit text NOT NULL,
  is_consumable integer DEFAULT false NOT NULL,
  avg_price integer DEFAULT 0 NOT NULL,
  stock_qty real DEFAULT 0 NOT NULL,
  low_stock_threshold real,
  preset_key text
);
--> statement-breakpoint
CREATE TABLE object_works (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  object_id text NOT NULL REFERENCES objects (id),
  work_type_id text NOT NULL REFERENCES work_types (id),
  price integer NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX object_works_object_work_uq ON object_works (object_id, work_type_id) WHERE deleted_at IS NULL;
--> statement-breakpoint
CREATE INDEX object_works_work_type_idx ON object_works (work_type_id);
--> statement-breakpoint
CREATE TABLE objects (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  name text NOT NULL,
  address text,
  customer_name text,
  customer_phone text,
  foreman_name text,
  foreman_phone text,
  status text DEFAULT 'active' NOT NULL,
  note text
);
--> statement-breakpoint
CREATE INDEX objects_status_idx ON objects (status);
--> statement-breakpoint
CREATE TABLE output_items (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  output_id text NOT NULL REFERENCES outputs (id),
  object_work_id text NOT NULL REFERENCES object_works (id),
  qty real NOT NULL,
  price integer NOT NULL,
  amount integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX output_items_output_idx ON output_items (output_id);
--> statement-breakpoint
CREATE INDEX output_items_object_work_idx ON output_items (object_work_id);
--> statement-breakpoint
CREATE TABLE output_photos (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  output_id text NOT NULL REFERENCES outputs (id),
  uri text NOT NULL
);
--> statement-breakpoint
CREATE INDEX output_photos_output_idx ON output_photos (output_id);
--> statement-breakpoint
CREATE TABLE outputs (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  object_id text NOT NULL REFERENCES objects (id),
  work_date text NOT NULL,
  source text NOT NULL,
  transcript text,
  llm_raw text,
  total integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX outputs_object_idx ON outputs (object_id);
--> statement-breakpoint
CREATE INDEX outputs_date_idx ON outputs (work_date);
--> statement-breakpoint
CREATE TABLE purchase_items (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  purchase_id text NOT NULL REFERENCES purchases (id),
  material_id text NOT NULL REFERENCES materials (id),
  qty real NOT NULL,
  price integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX purchase_items_purchase_idx ON purchase_items (purchase_id);
--> statement-breakpoint
CREATE INDEX purchase_items_material_idx ON purchase_items (material_id);
--> statement-breakpoint
CREATE TABLE purchases (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  object_id text REFERENCES objects (id),
  supplier text,
  doc_date text NOT NULL,
  total integer NOT NULL,
  source text NOT NULL,
  photo_uri text,
  llm_raw text
);
--> statement-breakpoint
CREATE INDEX purchases_object_idx ON purchases (object_id);
--> statement-breakpoint
CREATE INDEX purchases_date_idx ON purchases (doc_date);
--> statement-breakpoint
CREATE TABLE report_templates (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  name text NOT NULL,
  source_file_uri text,
  mapping_json text NOT NULL,
  render_mode text DEFAULT 'device' NOT NULL
);
--> statement-breakpoint
CREATE TABLE settings (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  key text NOT NULL,
  value text
);
--> statement-breakpoint
CREATE UNIQUE INDEX settings_key_uq ON settings (key);
--> statement-breakpoint
CREATE TABLE work_types (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  name text NOT NULL,
  unit text NOT NULL,
  default_price integer NOT NULL,
  preset_key text
);
--> statement-breakpoint
CREATE TABLE writeoffs (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  output_id text REFERENCES outputs (id),
  object_id text REFERENCES objects (id),
  material_id text NOT NULL REFERENCES materials (id),
  qty real NOT NULL,
  cost integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX writeoffs_object_idx ON writeoffs (object_id);
--> statement-breakpoint
CREATE INDEX writeoffs_output_idx ON writeoffs (output_id);
--> statement-breakpoint
CREATE INDEX writeoffs_material_idx ON writeoffs (material_id);
`;
