/**
 * Adds a mark to the sync state, 0 at first.
 */
export default `
ALTER TABLE _team_state ADD COLUMN pulled integer DEFAULT 0 NOT NULL;
`;
