/**
 * Existing rows hold NULL in these columns. In 0046 a NULL entered_at falls back to created_at,
 * and merged_price is dropped again.
 */
export default `
ALTER TABLE purchases ADD COLUMN entered_at text;
--> statement-breakpoint
ALTER TABLE writeoffs ADD COLUMN entered_at text;
--> statement-breakpoint
ALTER TABLE material_uses ADD COLUMN entered_at text;
--> statement-breakpoint
ALTER TABLE stock_moves ADD COLUMN entered_at text;
--> statement-breakpoint
ALTER TABLE stock_moves ADD COLUMN asked_qty real;
--> statement-breakpoint
ALTER TABLE materials ADD COLUMN merged_at text;
--> statement-breakpoint
ALTER TABLE materials ADD COLUMN merged_price integer;
`;
