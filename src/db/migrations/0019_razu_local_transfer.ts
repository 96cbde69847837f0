/** The objects a row belongs to, as SQL over the row that a trigger sees as NEW or OLD. */
const objectsOf: Record<string, (row: string) => string[]> = {
  // An object row belongs to itself, so its own id is checked.
  objects: row => [`${row}.id`],
  // The row has no object of its own, so it is found through the parent. A missing parent gives
  // NULL, which matches no marker, and the write goes through.
  output_items: row => [`(SELECT object_id FROM outputs WHERE id = ${row}.output_id)`],
  output_photos: row => [`(SELECT object_id FROM outputs WHERE id = ${row}.output_id)`],
  purchase_items: row => [`(SELECT object_id FROM purchases WHERE id = ${row}.purchase_id)`],
  purchase_photos: row => [`(SELECT object_id FROM purchases WHERE id = ${row}.purchase_id)`],
  report_lines: row => [`(SELECT object_id FROM reports WHERE id = ${row}.report_id)`],
  // Both ends count. An end that is NULL matches nothing, but the other end can still stop the
  // move.
  stock_moves: row => [`${row}.from_object_id`, `${row}.to_object_id`],
  writeoffs: row => [
    `${row}.object_id`,
    `(SELECT object_id FROM outputs WHERE id = ${row}.output_id)`,
  ],
  // json_extract raises an error on malformed JSON, so json_valid is tested first; without an ELSE
  // the CASE then yields NULL.
  llm_jobs: row => [
    `CASE WHEN json_valid(${row}.context_json) THEN json_extract(${row}.context_json, '$.object_id') END`,
  ],
  object_works: row => [`${row}.object_id`],
  outputs: row => [`${row}.object_id`],
  purchases: row => [`${row}.object_id`],
  cash_ops: row => [`${row}.object_id`],
  material_stock: row => [`${row}.object_id`],
  material_uses: row => [`${row}.object_id`],
  reports: row => [`${row}.object_id`],
  buy_items: row => [`${row}.object_id`],
};

/**
 * An update checks both the new and the old row, so moving a record from object A to B is refused
 * if either is marked. An insert has only NEW and a delete only OLD.
 */
function guards([table, objects]: [string, (row: string) => string[]]): string[] {
  return [
    guard(table, 'insert', objects('NEW')),
    guard(table, 'update', [...objects('NEW'), ...objects('OLD')]),
    guard(table, 'delete', objects('OLD')),
  ];
}

/**
 * With table outputs and operation update the trigger is razu_guard_outputs_update and the list is
 * NEW.object_id, OLD.object_id. ABORT undoes the whole statement. Phase rolling_back is not
 * listed, so writes pass during it.
 */
function guard(table: string, operation: string, objects: string[]): string {
  return `CREATE TRIGGER razu_guard_${table}_${operation} BEFORE ${operation.toUpperCase()} ON ${table}
WHEN EXISTS (
  SELECT 1 FROM razu_transfer_markers
  WHERE phase IN ('applied', 'active') AND object_id IN (${objects.join(', ')})
)
BEGIN
  SELECT RAISE(ABORT, 'Объект перенесён в бригаду. Сначала выполните возврат объекта.');
END;`;
}

/**
 * The unique index allows one marker per object across applied, active and rolling_back; markers
 * in other phases may repeat. The 17 tables above give 51 triggers, each its own statement.
 */
export default `
CREATE TABLE razu_transfer_markers (
  id text PRIMARY KEY NOT NULL,
  object_id text NOT NULL,
  space_id text NOT NULL,
  phase text NOT NULL,
  source_fingerprint text NOT NULL,
  archive_json text NOT NULL,
  backup_uri text NOT NULL,
  workspace_uri text NOT NULL,
  receipt_json text,
  created_at text NOT NULL,
  updated_at text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX razu_transfer_one_live_object ON razu_transfer_markers (object_id) WHERE phase IN ('applied', 'active', 'rolling_back');
--> statement-breakpoint
${Object.entries(objectsOf).flatMap(guards).join('\n--> statement-breakpoint\n')}
`;
