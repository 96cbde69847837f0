import type {SqlRunner} from '#/backup/sql-runner';
import {quoted, tablesOf} from '#/backup/sql-runner';
import type {SqlRow} from '#/db/sql-connection';
import type {TrashKind} from '#/ledger/trash/trash';

const TABLES: Record<TrashKind, string> = {
  output: 'outputs',
  purchase: 'purchases',
  cash: 'cash_ops',
  writeoff: 'writeoffs',
  move: 'stock_moves',
  use: 'material_uses',
  object: 'objects',
  material: 'materials',
  work_type: 'work_types',
};

/**
 * What was deleted since the copy was made. The account tells the restored books of the deletion again,
 * and then the trash alone can bring the record back.
 */
export function trashedSince(runner: SqlRunner): SqlRow[] {
  if (![tablesOf(runner), tablesOf(runner, 'bak')].every(names => names.includes('trash')))
    return [];
  return runner.all(`SELECT * FROM main.trash
    WHERE restored_at IS NULL AND deleted_at IS NULL AND id NOT IN (SELECT id FROM bak.trash)`);
}

/** Only for records that the restored books know: of others there is nothing to bring back. */
export function putBackInTrash(runner: SqlRunner, lines: readonly SqlRow[]): void {
  for (const line of lines) {
    const columns = Object.keys(line);
    runner.run(
      `INSERT INTO main.trash (${columns.map(quoted).join()}) SELECT ${columns.map(() => '?').join()}
        WHERE EXISTS (SELECT 1 FROM main.${TABLES[line.kind as TrashKind]} WHERE id = ?)`,
      [...Object.values(line), line.record_id!],
    );
  }
}
