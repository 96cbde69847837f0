// Finds the write-offs without work of a period, and sums up what customers have paid without the other operations.
export default `
DROP INDEX writeoffs_output_idx;
--> statement-breakpoint
CREATE INDEX writeoffs_output_idx ON writeoffs (output_id, for_date);
--> statement-breakpoint
CREATE INDEX cash_ops_paid_idx
ON cash_ops (object_id, amount) WHERE category = 'customer_payment' AND deleted_at IS NULL;
`;
