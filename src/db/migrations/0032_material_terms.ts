/**
 * Links that already exist get 'compensate' as their terms.
 */
export default `
ALTER TABLE brigade_links ADD COLUMN material_terms text DEFAULT 'compensate' NOT NULL;
`;
