// Whether a record took from the warehouse of another device. Till now that was the one which had changed it
// last.
export default `
ALTER TABLE writeoffs ADD COLUMN elsewhere integer DEFAULT false NOT NULL;
--> statement-breakpoint
ALTER TABLE stock_moves ADD COLUMN elsewhere integer DEFAULT false NOT NULL;
--> statement-breakpoint
CREATE INDEX writeoffs_created_idx ON writeoffs (created_at);
--> statement-breakpoint
CREATE INDEX writeoffs_gone_idx ON writeoffs (deleted_at) WHERE deleted_at IS NOT NULL;
--> statement-breakpoint
CREATE INDEX outputs_gone_idx ON outputs (deleted_at) WHERE deleted_at IS NOT NULL;
--> statement-breakpoint
UPDATE writeoffs SET elsewhere = 1
WHERE EXISTS (SELECT 1 FROM _team_state WHERE other_device) AND EXISTS (
  SELECT 1 FROM _team_versions WHERE entity = 'writeoffs' AND record_id = writeoffs.id AND NOT made_here);
--> statement-breakpoint
UPDATE stock_moves SET elsewhere = 1
WHERE EXISTS (SELECT 1 FROM _team_state WHERE other_device) AND EXISTS (
  SELECT 1 FROM _team_versions WHERE entity = 'stock_moves' AND record_id = stock_moves.id AND NOT made_here);
`;
