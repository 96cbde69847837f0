/**
 * Adds quarantine, a stash for trigger SQL, and status and retry fields on the state row. The
 * final UPDATE must follow the column it sets: armed becomes 1 if any object is shared or any
 * version or queued change exists, and otherwise stays 0.
 */
export default `
CREATE TABLE _team_quarantine (
  entity text NOT NULL,
  record_id text NOT NULL,
  seq integer NOT NULL,
  reason text NOT NULL,
  PRIMARY KEY (entity, record_id)
);
--> statement-breakpoint
CREATE TABLE _team_trigger_stash (
  name text PRIMARY KEY NOT NULL,
  sql text NOT NULL
);
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN armed integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN status text DEFAULT 'ok' NOT NULL;
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN last_error text;
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN attempts integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN retry_at text;
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN conflict text;
--> statement-breakpoint
UPDATE _team_state SET armed = 1
WHERE EXISTS (SELECT 1 FROM objects WHERE shared_at IS NOT NULL)
  OR EXISTS (SELECT 1 FROM _team_versions)
  OR EXISTS (SELECT 1 FROM _team_dirty);
`;
