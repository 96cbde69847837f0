/*
 * Records labor by request and payouts in two tables: brigade_payouts and _team_payouts. Both tie
 * a payout to a cash operation and carry a rev and a status, and the indexes allow lookup from the
 * cash side. Only the brigade_ tables are passed to the backup triggers.
 */
import {backupTriggers} from './backup-triggers';

/**
 * Labor is keyed by request_id, so inserting the same request twice conflicts instead of counting
 * its labor again. In _team_payouts a new row defaults to rev 0 and status queued, whereas
 * brigade_payouts has no defaults, so its writer must supply both. The cash index is not unique in
 * either table.
 */
export default `
CREATE TABLE brigade_labor (
  request_id text PRIMARY KEY NOT NULL,
  object_id text NOT NULL,
  labor_date text NOT NULL,
  labor integer NOT NULL,
  member_id text,
  created_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX brigade_labor_object_idx ON brigade_labor (object_id);
--> statement-breakpoint
CREATE TABLE brigade_payouts (
  id text PRIMARY KEY NOT NULL,
  space text NOT NULL,
  object_id text NOT NULL,
  cash_op_id text NOT NULL,
  report_id text,
  rev integer NOT NULL,
  status text NOT NULL,
  amount integer NOT NULL,
  pay_date text NOT NULL,
  cancel_reason text,
  notice text,
  seen_at text,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX brigade_payouts_object_idx ON brigade_payouts (object_id);
--> statement-breakpoint
CREATE INDEX brigade_payouts_cash_idx ON brigade_payouts (cash_op_id);
--> statement-breakpoint
CREATE TABLE _team_payouts (
  id text PRIMARY KEY NOT NULL,
  space text NOT NULL,
  member_id text NOT NULL,
  brigade text,
  object_id text NOT NULL,
  report_id text,
  batch_id text,
  amount integer NOT NULL,
  pay_date text NOT NULL,
  note text,
  cash_op_id text NOT NULL,
  rev integer DEFAULT 0 NOT NULL,
  status text DEFAULT 'queued' NOT NULL,
  via text DEFAULT 'phone' NOT NULL,
  cancel_reason text,
  error text,
  attempted integer DEFAULT 0 NOT NULL,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE INDEX _team_payouts_member_idx ON _team_payouts (member_id);
--> statement-breakpoint
CREATE INDEX _team_payouts_cash_idx ON _team_payouts (cash_op_id);
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN payouts integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE _team_state ADD COLUMN labor_filled integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
${backupTriggers('brigade_payouts', 'brigade_labor')}
`;
