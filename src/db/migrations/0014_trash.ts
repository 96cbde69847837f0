/**
 * Keeps an entry per trashed record. No column declares a foreign key, so an entry can outlive its
 * record and object.
 */
export default `
CREATE TABLE trash (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  kind text NOT NULL,
  record_id text NOT NULL,
  record_date text,
  label text NOT NULL,
  amount integer,
  object_id text,
  restored_at text,
  restored_id text
);
--> statement-breakpoint
CREATE INDEX trash_deleted_idx ON trash (created_at);
`;
