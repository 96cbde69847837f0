/**
 * Adds a nullable error_kind; jobs that failed earlier hold NULL.
 */
export default `
ALTER TABLE llm_jobs ADD COLUMN error_kind text;
`;
