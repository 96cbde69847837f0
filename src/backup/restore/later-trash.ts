import type {SqlRunner} from '#/backup/sql-runner';
import {tablesOf} from '#/backup/sql-runner';
import type {SqlRow} from '#/db/sql-connection';
import {quote} from '#/sync/capture/statements';

/**
 * What was deleted since the copy was made. The account tells the restored books of the deletion again,
 * and then the trash alone can bring the record back.
 */
export function trashedSince(runner: SqlRunner): SqlRow[] {
  if (!tablesOf(runner, 'bak').includes('trash')) return [];
  return runner.all(`SELECT * FROM main.trash
    WHERE restored_at IS NULL AND deleted_at IS NULL AND id NOT IN (SELECT id FROM bak.trash)`);
}

export function putBackInTrash(runner: SqlRunner, lines: readonly SqlRow[]): void {
  for (const line of lines) {
    const columns = Object.keys(line);
    runner.run(
      `INSERT INTO main.trash (${columns.map(quote).join()}) VALUES (${columns.map(() => '?').join()})`,
      Object.values(line),
    );
  }
}
