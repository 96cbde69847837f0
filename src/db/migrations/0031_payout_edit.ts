/**
 * Existing payouts start with no edit pending and NULL as edit_base.
 */
export default `
ALTER TABLE _team_payouts ADD COLUMN edit_pending integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE _team_payouts ADD COLUMN edit_base text;
`;
