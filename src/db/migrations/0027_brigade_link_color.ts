/**
 * Both columns are nullable, so existing links hold NULL.
 */
export default `
ALTER TABLE brigade_links ADD COLUMN color integer;
--> statement-breakpoint
ALTER TABLE brigade_links ADD COLUMN member_id text;
`;
