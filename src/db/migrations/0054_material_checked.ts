// Whether the user has seen what the norms ask for: material that is missing then was left out on purpose.
export default `
ALTER TABLE outputs ADD COLUMN material_checked integer DEFAULT false NOT NULL;
`;
