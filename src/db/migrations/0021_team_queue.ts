/**
 * Creates the local tables for team exchange: changed records, files, a pending batch, known
 * revisions and one state row. The key of _team_dirty is entity plus record_id, so a record has a
 * single queue entry however often it changes. The state row relies on column defaults.
 */
export default `
CREATE TABLE _team_dirty (
  entity text NOT NULL,
  record_id text NOT NULL,
  seq integer NOT NULL,
  body text NOT NULL,
  PRIMARY KEY (entity, record_id)
);
--> statement-breakpoint
CREATE TABLE _team_files (
  file_id text PRIMARY KEY NOT NULL,
  local_uri text NOT NULL,
  sha256 text
);
--> statement-breakpoint
CREATE TABLE _team_pending (
  id integer PRIMARY KEY NOT NULL,
  batch text NOT NULL
);
--> statement-breakpoint
CREATE TABLE _team_state (
  id integer PRIMARY KEY NOT NULL,
  account integer,
  space text,
  space_confirmed integer DEFAULT 0 NOT NULL,
  cursor integer DEFAULT 0 NOT NULL,
  sequence integer DEFAULT 0 NOT NULL,
  suppressed integer DEFAULT 0 NOT NULL
);
--> statement-breakpoint
CREATE TABLE _team_versions (
  entity text NOT NULL,
  record_id text NOT NULL,
  revision integer NOT NULL,
  PRIMARY KEY (entity, record_id)
);
--> statement-breakpoint
ALTER TABLE objects ADD COLUMN shared_at text;
--> statement-breakpoint
INSERT INTO _team_state (id) VALUES (1);
`;
