// For what went at the moment of a correction or a deletion, of which the trash asks for each of its lines.
export default `
CREATE INDEX purchases_gone_idx ON purchases (deleted_at) WHERE deleted_at IS NOT NULL;
--> statement-breakpoint
CREATE INDEX cash_ops_gone_idx ON cash_ops (deleted_at) WHERE deleted_at IS NOT NULL;
`;
