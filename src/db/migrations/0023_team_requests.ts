/**
 * Stores applied requests, drafts and the objects a member can see. Drafts are keyed by their own
 * id, so several may carry one request_id. Member objects are keyed by account, space and object,
 * which keeps the same object apart for two accounts on one phone.
 */
export default `
CREATE TABLE _team_applied (
  request_id text PRIMARY KEY NOT NULL,
  records text NOT NULL,
  reported_at text,
  created_at text NOT NULL
);
--> statement-breakpoint
CREATE TABLE _team_drafts (
  id text PRIMARY KEY NOT NULL,
  request_id text NOT NULL,
  account integer NOT NULL,
  space text NOT NULL,
  object_id text NOT NULL,
  kind text NOT NULL,
  body text NOT NULL,
  status text DEFAULT 'draft' NOT NULL,
  reject_reason text,
  error text,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX _team_drafts_account_idx ON _team_drafts (account, space, object_id);
--> statement-breakpoint
CREATE TABLE _team_member_objects (
  account integer NOT NULL,
  space text NOT NULL,
  object_id text NOT NULL,
  space_name text NOT NULL,
  brigade text,
  name text NOT NULL,
  address text,
  view text,
  fetched_at text NOT NULL,
  PRIMARY KEY (account, space, object_id)
);
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN member_account integer;
`;
