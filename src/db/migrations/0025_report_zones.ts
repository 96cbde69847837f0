/**
 * Both columns are nullable, so existing lines have no zone.
 */
export default `
ALTER TABLE report_lines ADD COLUMN zone text;
--> statement-breakpoint
ALTER TABLE reports ADD COLUMN split_zones integer;
`;
