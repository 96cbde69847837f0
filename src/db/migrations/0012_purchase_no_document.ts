/**
 * Adds a no_document flag to purchases, false for existing ones.
 */
export default `
ALTER TABLE purchases ADD COLUMN no_document integer DEFAULT false NOT NULL;
`;
