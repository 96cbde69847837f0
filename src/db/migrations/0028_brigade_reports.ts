/*
 * Stores reports sent for a brigade object, with their totals, status and outcome, and puts the
 * table under the backup triggers.
 */
import {backupTriggers} from './backup-triggers';

/**
 * A row starts as queued with attempted 0 and zero totals. The index on report_id is not unique,
 * so one report may have several rows here.
 */
export default `
CREATE TABLE brigade_reports (
  id text PRIMARY KEY NOT NULL,
  report_id text NOT NULL REFERENCES reports (id),
  object_id text NOT NULL,
  account integer NOT NULL,
  space text NOT NULL,
  owner_object_id text NOT NULL,
  period_from text NOT NULL,
  period_to text NOT NULL,
  request_ids text NOT NULL,
  status text DEFAULT 'queued' NOT NULL,
  attempted integer DEFAULT 0 NOT NULL,
  works_total integer DEFAULT 0 NOT NULL,
  materials_total integer DEFAULT 0 NOT NULL,
  total integer DEFAULT 0 NOT NULL,
  lines text,
  return_reason text,
  accepted_at text,
  error text,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX brigade_reports_report_idx ON brigade_reports (report_id);
--> statement-breakpoint
CREATE INDEX brigade_reports_object_idx ON brigade_reports (object_id);
--> statement-breakpoint
${backupTriggers('brigade_reports')}
`;
