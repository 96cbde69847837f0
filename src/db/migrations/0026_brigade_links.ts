/*
 * Ties local objects and works to their counterparts in a brigade's space and lets a draft point
 * at the record it came from. New tables are handed to backupTriggers here because the list in
 * 0018 doesn't include them.
 */
import {backupTriggers} from './backup-triggers';

/**
 * The primary key gives a local object one link, and the unique index gives an owner's object one
 * local object within a space. The draft index needs record_entity and local_id, so it follows
 * both ALTERs.
 */
export default `
CREATE TABLE brigade_links (
  object_id text PRIMARY KEY NOT NULL REFERENCES objects (id),
  account integer NOT NULL,
  space text NOT NULL,
  owner_object_id text NOT NULL,
  space_name text NOT NULL,
  brigade text,
  rates_at text,
  revoked_at text,
  disabled_at text,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX brigade_links_owner_uq ON brigade_links (space, owner_object_id);
--> statement-breakpoint
CREATE TABLE brigade_works (
  object_work_id text PRIMARY KEY NOT NULL REFERENCES object_works (id),
  object_id text NOT NULL,
  space text NOT NULL,
  remote_id text NOT NULL
);
--> statement-breakpoint
ALTER TABLE _team_drafts ADD COLUMN record_entity text;
--> statement-breakpoint
ALTER TABLE _team_drafts ADD COLUMN record_id text;
--> statement-breakpoint
ALTER TABLE _team_drafts ADD COLUMN rev integer;
--> statement-breakpoint
ALTER TABLE _team_drafts ADD COLUMN local_id text;
--> statement-breakpoint
CREATE INDEX _team_drafts_record_idx ON _team_drafts (record_entity, local_id);
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN member_local integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
${backupTriggers('brigade_links', 'brigade_works')}
`;
