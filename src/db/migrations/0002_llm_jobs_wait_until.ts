/**
 * Adds a nullable wait_until to llm_jobs, so jobs already stored hold NULL.
 */
export default `
ALTER TABLE llm_jobs ADD COLUMN wait_until text;
`;
