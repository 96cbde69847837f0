/**
 * Gives objects optional start and end dates, NULL until set.
 */
export default `
ALTER TABLE objects ADD COLUMN start_date text;
--> statement-breakpoint
ALTER TABLE objects ADD COLUMN end_date text;
`;
