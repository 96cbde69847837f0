/**
 * Stores any number of photos per purchase, ordered by an integer position that starts at 0.
 * SQLite doesn't index foreign keys by itself, hence the index.
 */
export default `
CREATE TABLE purchase_photos (
  id text PRIMARY KEY NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL,
  deleted_at text,
  purchase_id text NOT NULL REFERENCES purchases (id),
  uri text NOT NULL,
  position integer DEFAULT 0 NOT NULL
);
--> statement-breakpoint
CREATE INDEX purchase_photos_purchase_idx ON purchase_photos (purchase_id);
`;
