/**
 * SQLite needs the default of 0 to add this NOT NULL column.
 */
export default `
ALTER TABLE _team_versions ADD COLUMN made_here integer DEFAULT 0 NOT NULL;
UPDATE _team_versions SET made_here = 1
WHERE entity IN ('object_works', 'consumption_norms', 'material_uses');
`;
