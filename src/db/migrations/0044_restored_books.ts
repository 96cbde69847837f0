/**
 * Adds a restored field to the state row, starting at 0.
 */
export default `
ALTER TABLE _team_state ADD COLUMN restored integer DEFAULT 0 NOT NULL;
`;
