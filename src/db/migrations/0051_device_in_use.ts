// Till when another device passes for one in use. Of one that was heard of earlier nobody has noted when.
export default `
ALTER TABLE _team_state ADD COLUMN other_device_until text;
--> statement-breakpoint
UPDATE _team_state SET other_device_until = strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '+45 days')
WHERE other_device;
`;
