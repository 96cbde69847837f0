/** What is known of the bills that went out before; their performer is named by the profile. */
export default `
ALTER TABLE reports ADD COLUMN sent_words text;
--> statement-breakpoint
UPDATE reports SET sent_words = (
  SELECT json_object(
    'sent_at', reports.sent_at,
    'performer', json_object('name', '', 'phone', NULL),
    'customer', json_object('name', coalesce(customer_name, ''), 'phone', customer_phone),
    'foreman', json_object('name', coalesce(foreman_name, ''), 'phone', foreman_phone),
    'object', json_object('name', name, 'address', address),
    'materials', json((
      SELECT json_group_object(id, json_object('name', name, 'unit', unit)) FROM materials
      WHERE id IN (
        SELECT material_id FROM writeoffs
        WHERE object_id = reports.object_id AND customer_qty > 0))))
  FROM objects WHERE objects.id = reports.object_id)
WHERE sent_at IS NOT NULL AND object_id NOT IN (SELECT object_id FROM razu_transfer_markers);
`;
