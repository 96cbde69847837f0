import type {SqlConnection, SqlRow, SqlValue} from '#/db/sql-connection';
import {quote} from '#/sync/capture/statements';

/** Raw SQL on one connection, for tables that are known only by their names. */
export interface SqlRunner {
  exec(sql: string): void;
  all<T = SqlRow>(sql: string, params?: readonly SqlValue[]): T[];
  run(sql: string, params?: readonly SqlValue[]): void;
}

export function sqlRunner(connection: SqlConnection): SqlRunner {
  return {
    exec: sql => connection.execSync(sql),
    all: (sql, params) => connection.getAllSync(sql, params),
    run: (sql, params) => void connection.getAllSync(sql, params),
  };
}

/** In the order of the schema's own catalogue, without SQLite's. */
export function tablesOf(runner: Pick<SqlRunner, 'all'>, schema = 'main'): string[] {
  return runner
    .all<{name: string}>(`SELECT name FROM ${quote(schema)}.sqlite_master WHERE type = 'table'`)
    .map(({name}) => name)
    .filter(name => !name.startsWith('sqlite_'));
}

export interface Column {
  name: string;
  /** As it was declared. */
  type: string;
}

export function columnsOf(runner: SqlRunner, table: string, schema = 'main'): Column[] {
  return runner.all<Column>('SELECT name, type FROM pragma_table_info(?, ?)', [table, schema]);
}

export function hasColumn(runner: SqlRunner, table: string, column: string, schema = 'main') {
  return columnsOf(runner, table, schema).some(({name}) => name === column);
}

/** `table` is SQL: a quoted name with its schema. */
export function countRows(runner: SqlRunner, table: string): number {
  return runner.all<{count: number}>(`SELECT count(*) AS count FROM ${table}`)[0]!.count;
}

export function withAttached<T>(runner: SqlRunner, path: string, schema: string, work: () => T): T {
  runner.run(`ATTACH DATABASE ? AS ${quote(schema)}`, [path]);
  try {
    return work();
  } finally {
    runner.exec(`DETACH DATABASE ${quote(schema)}`);
  }
}

export function inTransaction<T>(runner: SqlRunner, work: () => T): T {
  runner.exec('BEGIN');
  try {
    const result = work();
    runner.exec('COMMIT');
    return result;
  } catch (error) {
    try {
      runner.exec('ROLLBACK');
    } catch {
      // A full disk has undone the transaction already.
    }
    throw error;
  }
}
