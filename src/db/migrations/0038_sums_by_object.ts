/**
 * The sums indexes hold the summed column itself, so a total needs no table read. A write-off
 * costing 0 falls into writeoffs_free_idx instead.
 */
export default `
CREATE INDEX outputs_sums_idx
ON outputs (object_id, work_date, created_at, total) WHERE total <> 0 AND deleted_at IS NULL;
--> statement-breakpoint
CREATE INDEX writeoffs_sums_idx
ON writeoffs (object_id, cost) WHERE cost <> 0 AND deleted_at IS NULL;
--> statement-breakpoint
CREATE INDEX writeoffs_free_idx ON writeoffs (cost) WHERE cost = 0 AND deleted_at IS NULL;
`;
