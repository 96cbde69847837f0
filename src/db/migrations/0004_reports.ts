/**
 * Creates reports and their lines, each line holding a fact and a billed figure side by side for
 * quantity and price. SQLite checks a foreign key when rows are written, so report_lines may name
 * reports before that table exists. Both foreign keys get their own index.
 */
export default `
CREATE TABLE report_lines (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  report_id text NOT NULL REFERENCES reports (id),
  kind text NOT NULL,
  source_id text,
  name text NOT NULL,
  unit text NOT NULL,
  qty_fact real NOT NULL,
  qty_billed real NOT NULL,
  price_fact integer NOT NULL,
  price_billed integer NOT NULL,
  is_adjusted integer DEFAULT false NOT NULL
);
--> statement-breakpoint
CREATE INDEX report_lines_report_idx ON report_lines (report_id);
--> statement-breakpoint
CREATE TABLE reports (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  object_id text NOT NULL REFERENCES objects (id),
  period_from text NOT NULL,
  period_to text NOT NULL,
  total_fact integer NOT NULL,
  total_billed integer NOT NULL,
  sent_at text,
  format text
);
--> statement-breakpoint
CREATE INDEX reports_object_idx ON reports (object_id);
`;
