/*
 * Creates the tables for handing materials over and returning them, plus a map from local
 * materials to remote ones. The brigade_ tables are passed to the backup triggers, while
 * _team_handovers is not. A handover or return keeps its lines as text in its own row, and
 * brigade_given holds quantities by member, object and material.
 */
import {backupTriggers} from './backup-triggers';

/**
 * Returns and _team_handovers start as queued at rev 0, but a brigade_handovers row must be
 * inserted with its rev and status. In brigade_given several rows may share a ref_id or move_id,
 * so neither index is unique; its place index serves lookups by object and then material. The key
 * of brigade_materials gives a local material one remote counterpart at most.
 */
export default `
CREATE TABLE brigade_given (
  id text PRIMARY KEY NOT NULL,
  member_id text NOT NULL,
  object_id text NOT NULL,
  material_id text NOT NULL,
  part text NOT NULL,
  qty real NOT NULL,
  source text NOT NULL,
  ref_id text NOT NULL,
  move_id text,
  created_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX brigade_given_place_idx ON brigade_given (object_id, material_id);
--> statement-breakpoint
CREATE INDEX brigade_given_ref_idx ON brigade_given (ref_id);
--> statement-breakpoint
CREATE INDEX brigade_given_move_idx ON brigade_given (move_id);
--> statement-breakpoint
CREATE TABLE brigade_handovers (
  id text PRIMARY KEY NOT NULL,
  space text NOT NULL,
  object_id text NOT NULL,
  rev integer NOT NULL,
  status text NOT NULL,
  lines text NOT NULL,
  note text,
  member_note text,
  reason text,
  received_at text,
  applied_at text,
  notice text,
  seen_at text,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX brigade_handovers_object_idx ON brigade_handovers (object_id);
--> statement-breakpoint
CREATE TABLE brigade_materials (
  material_id text PRIMARY KEY NOT NULL,
  space text NOT NULL,
  remote_id text NOT NULL,
  name text NOT NULL,
  unit text NOT NULL
);
--> statement-breakpoint
CREATE TABLE brigade_returns (
  id text PRIMARY KEY NOT NULL,
  space text NOT NULL,
  object_id text NOT NULL,
  lines text NOT NULL,
  note text,
  status text DEFAULT 'queued' NOT NULL,
  rev integer DEFAULT 0 NOT NULL,
  error text,
  reason text,
  attempted integer DEFAULT 0 NOT NULL,
  restored_at text,
  notice text,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX brigade_returns_object_idx ON brigade_returns (object_id);
--> statement-breakpoint
CREATE TABLE _team_handovers (
  id text PRIMARY KEY NOT NULL,
  space text NOT NULL,
  member_id text NOT NULL,
  brigade text,
  kind text DEFAULT 'give' NOT NULL,
  object_id text NOT NULL,
  source_object_id text,
  lines text NOT NULL,
  note text,
  status text DEFAULT 'queued' NOT NULL,
  rev integer DEFAULT 0 NOT NULL,
  member_note text,
  reason text,
  error text,
  attempted integer DEFAULT 0 NOT NULL,
  applied_at text,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX _team_handovers_member_idx ON _team_handovers (member_id, object_id);
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN handovers integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
${backupTriggers('brigade_given', 'brigade_handovers', 'brigade_materials', 'brigade_returns')}
`;
