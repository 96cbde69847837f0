// Tells from the index alone what was paid for each material.
export default `
DROP INDEX purchase_items_material_idx;
--> statement-breakpoint
CREATE INDEX purchase_items_material_idx
ON purchase_items (material_id, price, purchase_id, deleted_at);
`;
