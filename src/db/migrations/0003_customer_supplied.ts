/**
 * Marks customer-supplied purchases and counts customer quantities; existing rows start at false
 * and 0.
 */
export default `
ALTER TABLE materials ADD COLUMN customer_qty real DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE purchases ADD COLUMN is_customer_supplied integer DEFAULT false NOT NULL;
--> statement-breakpoint
ALTER TABLE writeoffs ADD COLUMN customer_qty real DEFAULT 0 NOT NULL;
`;
