/**
 * Adds a member_handovers field to the state row, starting at 0.
 */
export default `
ALTER TABLE _team_state ADD COLUMN member_handovers integer DEFAULT 0 NOT NULL;
`;
