/**
 * Keeps commands with their status, attempts and next time. Status has no default, so an insert
 * must name one.
 */
export default `
CREATE TABLE _team_commands (
  id text PRIMARY KEY NOT NULL,
  kind text NOT NULL,
  object_id text,
  status text NOT NULL,
  error text,
  records text,
  attempts integer DEFAULT 0 NOT NULL,
  next_at text,
  reported integer DEFAULT 0 NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX _team_commands_object_idx ON _team_commands (object_id);
`;
