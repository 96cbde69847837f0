// Whether a purchase was first entered on another device, into whose warehouse alone it can be put.
export default `
ALTER TABLE purchases ADD COLUMN elsewhere integer DEFAULT false NOT NULL;
--> statement-breakpoint
UPDATE purchases SET elsewhere = 1
WHERE EXISTS (SELECT 1 FROM _team_state WHERE other_device) AND EXISTS (
  SELECT 1 FROM _team_versions WHERE entity = 'purchases' AND record_id = purchases.id AND NOT made_here);
`;
