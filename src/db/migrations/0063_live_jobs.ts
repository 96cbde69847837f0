// Read with each key in a dictated day and in a form of work, where few rows of all years are meant.
export default `
CREATE INDEX llm_jobs_live_idx ON llm_jobs (deleted_at, created_at);
--> statement-breakpoint
CREATE INDEX writeoffs_by_hand_idx ON writeoffs (object_id, created_at)
  WHERE output_id IS NULL AND deleted_at IS NULL;
`;
