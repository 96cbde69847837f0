/**
 * Removes the tables from 0036 and 0040 and two settings.
 */
export default `
DROP TABLE _team_stock;
--> statement-breakpoint
DROP TABLE _team_unrecorded;
--> statement-breakpoint
DELETE FROM settings WHERE key IN ('team_restored_stock', 'team_unpriced');
`;
