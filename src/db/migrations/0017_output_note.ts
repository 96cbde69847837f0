/**
 * Adds an optional note to outputs, NULL on existing rows.
 */
export default `
ALTER TABLE outputs ADD COLUMN note text;
`;
