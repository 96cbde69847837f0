export default `
ALTER TABLE _team_versions ADD COLUMN made_here integer DEFAULT 0 NOT NULL;
`;
