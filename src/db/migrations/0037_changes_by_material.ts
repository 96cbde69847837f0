/**
 * The first two serve a search for one material within a range of updated_at.
 */
export default `
CREATE INDEX writeoffs_material_changed_idx ON writeoffs (material_id, updated_at);
--> statement-breakpoint
CREATE INDEX stock_moves_material_changed_idx ON stock_moves (material_id, updated_at);
--> statement-breakpoint
CREATE INDEX purchases_created_idx ON purchases (created_at);
`;
