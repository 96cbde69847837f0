/**
 * Adds a nullable draft_json to llm_jobs; existing jobs hold NULL.
 */
export default `
ALTER TABLE llm_jobs ADD COLUMN draft_json text;
`;
