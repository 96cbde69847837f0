// A sync that had stopped at an edit goes on by itself.
export default `
ALTER TABLE _team_state ADD COLUMN settled text;
--> statement-breakpoint
UPDATE _team_state SET status = 'ok', last_error = NULL, clash = NULL
WHERE status = 'conflict' AND clash IS NOT NULL AND NOT coalesce(clash ->> 2, 0);
`;
