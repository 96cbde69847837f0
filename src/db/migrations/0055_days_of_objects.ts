// Answers from the index alone what an object's days have of work, and whether its material has changed since a bill.
export default `
DROP INDEX outputs_sums_idx;
--> statement-breakpoint
DROP INDEX outputs_object_idx;
--> statement-breakpoint
CREATE INDEX outputs_object_idx ON outputs (object_id, work_date, total, deleted_at);
--> statement-breakpoint
DROP INDEX writeoffs_object_idx;
--> statement-breakpoint
CREATE INDEX writeoffs_object_idx ON writeoffs (object_id, updated_at);
`;
