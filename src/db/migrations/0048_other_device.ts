// Whether books hold anything from another device. Of what an earlier release has received, only the
// records that it knows for its own tell.
export default `
ALTER TABLE _team_state ADD COLUMN other_device integer DEFAULT 0 NOT NULL;
UPDATE _team_state SET other_device = 1
WHERE restored = 0 AND EXISTS (
  SELECT 1 FROM _team_versions
  WHERE made_here = 0 AND entity IN ('object_works', 'consumption_norms', 'material_uses'));
`;
