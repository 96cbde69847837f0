// Tells from the index alone how much was bought of each material at once.
export default `
DROP INDEX purchase_items_material_idx;
--> statement-breakpoint
CREATE INDEX purchase_items_material_idx
ON purchase_items (material_id, price, purchase_id, deleted_at, qty);
`;
