/**
 * Gives reports a link, an acceptance and comments. The six columns are nullable without defaults,
 * so existing reports hold NULL in them.
 */
export default `
ALTER TABLE reports ADD COLUMN link_id integer;
--> statement-breakpoint
ALTER TABLE reports ADD COLUMN link_url text;
--> statement-breakpoint
ALTER TABLE reports ADD COLUMN link_status text;
--> statement-breakpoint
ALTER TABLE reports ADD COLUMN accepted_by text;
--> statement-breakpoint
ALTER TABLE reports ADD COLUMN accepted_at text;
--> statement-breakpoint
ALTER TABLE reports ADD COLUMN comments_json text;
`;
