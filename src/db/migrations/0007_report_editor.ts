/**
 * Adds markups per object, flags on report lines, and a date and origin flag on write-offs. SQLite
 * accepts an added NOT NULL column only with a non-null default.
 */
export default `
ALTER TABLE objects ADD COLUMN markup_works_pct real DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE objects ADD COLUMN markup_materials_pct real DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE report_lines ADD COLUMN price_overridden integer DEFAULT false NOT NULL;
--> statement-breakpoint
ALTER TABLE report_lines ADD COLUMN is_stock integer DEFAULT false NOT NULL;
--> statement-breakpoint
ALTER TABLE writeoffs ADD COLUMN for_date text;
--> statement-breakpoint
ALTER TABLE writeoffs ADD COLUMN from_report integer DEFAULT false NOT NULL;
`;
