/**
 * Stores return marks with their digest and payload. An object can have one mark in phase
 * prepared, and any number in other phases.
 */
export default `
CREATE TABLE razu_return_marks (
  id text PRIMARY KEY NOT NULL,
  space_id text NOT NULL,
  object_id text NOT NULL,
  digest text NOT NULL,
  phase text NOT NULL,
  payload_json text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX razu_return_one_pending_object ON razu_return_marks (object_id) WHERE phase = 'prepared';
`;
