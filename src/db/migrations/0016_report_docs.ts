/**
 * Both columns are nullable; report_id on cash_ops declares no foreign key.
 */
export default `
ALTER TABLE cash_ops ADD COLUMN report_id text;
--> statement-breakpoint
ALTER TABLE reports ADD COLUMN edited_at text;
`;
