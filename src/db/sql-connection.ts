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
  /** Full path of the database file, as change events name it. */
  readonly databasePath: string;
  prepareSync(sql: string): SqlStatement;
  /** Runs a batch of statements without parameters. */
  execSync(sql: string): void;
  getAllSync<T = SqlRow>(sql: string, params?: readonly SqlValue[]): T[];
  closeSync(): void;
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
export interface SqlEngine {
  databasePath: string;
  run(sql: string, params: readonly SqlValue[]): SqlAnswer;
  exec(sql: string): void;
  close(): void;
}

/** These hold for a connection, not for its file. Overwritten secrets must not stay in free space. */
const SETTINGS = 'PRAGMA foreign_keys = ON; PRAGMA secure_delete = ON;';

export function connectionOver(engine: SqlEngine): SqlConnection {
  engine.exec(SETTINGS);

  function run(sql: string, params: readonly SqlValue[]): SqlAnswer {
    try {
      return engine.run(sql, params);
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

  return {
    databasePath: engine.databasePath,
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
  };
}
