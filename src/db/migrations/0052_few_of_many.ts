// For a few rows of many: the deletions that wait to be sent, of which each pull asks, also while all of the
// books wait, and what was entered or went at the moment of a correction.
export default `
CREATE INDEX _team_dirty_deleted_idx
ON _team_dirty (entity) WHERE json_valid(body) AND body ->> '$.deleted';
--> statement-breakpoint
CREATE INDEX cash_ops_created_idx ON cash_ops (created_at) WHERE purchase_id IS NULL;
--> statement-breakpoint
CREATE INDEX stock_moves_created_idx ON stock_moves (created_at);
--> statement-breakpoint
CREATE INDEX stock_moves_gone_idx ON stock_moves (deleted_at) WHERE deleted_at IS NOT NULL;
`;
