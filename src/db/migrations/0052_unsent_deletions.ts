// Whether a deletion waits to be sent is asked by each pull, also while all of the books wait.
export default `
CREATE INDEX _team_dirty_deleted_idx
ON _team_dirty (entity) WHERE json_valid(body) AND body ->> '$.deleted';
`;
