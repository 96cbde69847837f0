// What the server holds of an object or a card, from which both of two changes can be told.
export default `
ALTER TABLE _team_versions ADD COLUMN data text;
--> statement-breakpoint
UPDATE _team_versions SET data = (
  SELECT json_object('created_at', created_at, 'name', name, 'address', address,
    'customer_name', customer_name, 'customer_phone', customer_phone, 'foreman_name', foreman_name,
    'foreman_phone', foreman_phone, 'status', status, 'note', note,
    'markup_works_pct', markup_works_pct, 'markup_materials_pct', markup_materials_pct,
    'start_date', start_date, 'end_date', end_date)
  FROM objects WHERE id = record_id)
WHERE entity = 'objects' AND record_id NOT IN (
  SELECT record_id FROM _team_dirty WHERE entity = 'objects');
`;
