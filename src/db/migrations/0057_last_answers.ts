/**
 * Makes a table with at most one answer per `what`.
 */
export default `
CREATE TABLE _team_answers (
  what text PRIMARY KEY NOT NULL,
  space text NOT NULL,
  day text NOT NULL,
  answer text NOT NULL
);
`;
