import {noteStatement, noteWrite} from './noted-tables';

export type SqlValue = string | number | bigint | boolean | null | Uint8Array;
export type SqlRow = Record<string, SqlValue>;

interface SqlRows<T> {
  readonly changes: number;
  readonly lastInsertRowId: number;
  getAllSync(): T[];
  getFirstSync(): T | null;
}

interface SqlStatement {
  executeSync(params: readonly SqlValue[]): SqlRows<SqlRow>;
  executeForRawResultSync(params: readonly SqlValue[]): SqlRows<SqlValue[]>;
}

/** One open SQLite connection, the same on the phone, in the browser and in tests. */
export interface SqlConnection {
  /** Full path of the database file as SQLite itself gives it, and so as change events name it. */
  readonly databasePath: string;
  prepareSync(sql: string): SqlStatement;
  /** Runs a batch of statements without parameters. */
  execSync(sql: string): void;
  getAllSync<T = SqlRow>(sql: string, params?: readonly SqlValue[]): T[];
  closeSync(): void;
  /**
   * For work that may change rows by the ten thousand, never from inside a transaction. It gets a
   * connection to the same file that raises no event for each row; all tables are announced after it.
   */
  withoutRowEvents<T>(work: (own: SqlConnection) => T): T;
}

/** A table that a statement wrote to, also when a trigger wrote or the transaction was undone later. */
export interface TableChange {
  databaseFilePath: string;
  tableName: string;
}

export interface SqlAnswer {
  columns: string[];
  rows: SqlValue[][];
  changes: number;
  lastInsertRowId: number;
}

/** What an engine must offer: each statement runs to its end, so that no cursor stays open. */
interface SqlEngine {
  run(sql: string, params: readonly SqlValue[]): SqlAnswer;
  exec(sql: string): void;
  close(): void;
}

/** These hold for a connection, not for its file. Overwritten secrets must not stay in free space. */
const SETTINGS = 'PRAGMA foreign_keys = ON; PRAGMA secure_delete = ON;';

/** Not the path that was opened: on an iPhone that one leads through a link. */
function mainFileOf(engine: SqlEngine): string {
  const [[, , file]] = engine.run('PRAGMA database_list', []).rows as [[number, 'main', string]];
  return file;
}

/** Does the work and then, if it has written anything, tells of each table as if it had changed. */
export function announcingTables<T>(
  live: SqlConnection,
  tell: (change: TableChange) => void,
  work: () => T,
): T {
  const writtenRows = () => live.getAllSync<{rows: number}>(WRITTEN_ROWS)[0]!.rows;
  const before = writtenRows();
  try {
    return work();
  } finally {
    if (writtenRows() !== before) {
      const tables = live.getAllSync<{tableName: string}>(
        `SELECT name AS tableName FROM main.sqlite_master WHERE type = 'table'`,
      );
      const databaseFilePath = live.databasePath;
      queueMicrotask(() => tables.forEach(({tableName}) => tell({databaseFilePath, tableName})));
    }
  }
}

/** Gives a number that grows with every write, also with those of another connection. */
export const WRITTEN_ROWS =
  'SELECT total_changes() + data_version AS rows FROM pragma_data_version';

export function connectionOver(engine: SqlEngine): SqlConnection {
  engine.exec(SETTINGS);

  function run(sql: string, params: readonly SqlValue[]): SqlAnswer {
    noteStatement(sql);
    try {
      const answer = engine.run(sql, params);
      if (answer.changes > 0) noteWrite(sql);
      return answer;
    } catch (error) {
      // A full disk has undone the transaction already; a second error would hide the first.
      if (!/^rollback\b/i.test(sql)) throw error;
      return {columns: [], rows: [], changes: 0, lastInsertRowId: 0};
    }
  }
  const rowsOf = <T>(answer: SqlAnswer, rows: T[]): SqlRows<T> => ({
    changes: answer.changes,
    lastInsertRowId: answer.lastInsertRowId,
    getAllSync: () => rows,
    getFirstSync: () => rows[0] ?? null,
  });
  const named = ({columns, rows}: SqlAnswer): SqlRow[] =>
    rows.map(row => Object.fromEntries(columns.map((column, i) => [column, row[i] ?? null])));

  const connection: SqlConnection = {
    databasePath: mainFileOf(engine),
    prepareSync: sql => ({
      executeSync(params) {
        const answer = run(sql, params);
        return rowsOf(answer, named(answer));
      },
      executeForRawResultSync(params) {
        const answer = run(sql, params);
        return rowsOf(answer, answer.rows);
      },
    }),
    execSync: sql => engine.exec(sql),
    getAllSync: <T = SqlRow>(sql: string, params: readonly SqlValue[] = []) =>
      named(run(sql, params)) as T[],
    closeSync: () => engine.close(),
    withoutRowEvents: work => work(connection),
  };
  return connection;
}
