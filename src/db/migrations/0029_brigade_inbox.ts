/**
 * Caches incoming requests, one row per request_id, and extends the applied ones. An inbox row may
 * lack an object or a date, but needs a view. Requests applied earlier get gen 0.
 */
export default `
CREATE TABLE _team_inbox (
  request_id text PRIMARY KEY NOT NULL,
  space text NOT NULL,
  member_id text NOT NULL,
  object_id text,
  kind text NOT NULL,
  status text NOT NULL,
  date text,
  view text NOT NULL,
  fetched_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX _team_inbox_object_idx ON _team_inbox (object_id);
--> statement-breakpoint
ALTER TABLE _team_applied ADD COLUMN gen integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE _team_applied ADD COLUMN member_id text;
--> statement-breakpoint
ALTER TABLE _team_applied ADD COLUMN brigade text;
`;
