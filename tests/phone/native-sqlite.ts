import type {Database, Sqlite3Static} from '@sqlite.org/sqlite-wasm';
import type {SqlAnswer, SqlValue, TableChange} from '#/db/sql-connection';
import {WasmStatements} from '#/db/wasm-connection';

// From `environment.mjs`.
declare const wasmSqlite: Sqlite3Static;
declare function watchTables(db: Database, onChange: (table: string) => void): void;

const listeners = new Set<(change: TableChange) => void>();

class NativeDatabase {
  private readonly db: Database;
  private readonly statements: WasmStatements;

  constructor(databaseFilePath: string, {enableChangeListener = false}) {
    this.db = new wasmSqlite.oo1.DB(databaseFilePath, 'c');
    this.statements = new WasmStatements(wasmSqlite, this.db);
    if (!enableChangeListener) return;
    watchTables(this.db, tableName => tellLater({databaseFilePath, tableName}));
  }

  initSync(): void {}

  execSync(sql: string): void {
    withAndroidErrors('NativeDatabase.execSync', () => this.db.exec(sql));
  }

  prepareSync(statement: NativeStatement, sql: string): void {
    statement.sql = sql;
  }

  run(sql: string, params: SqlValue[]): SqlAnswer {
    return withAndroidErrors('NativeStatement.runSync', () => this.statements.run(sql, params));
  }

  closeSync(): void {
    this.statements.close();
    this.db.close();
  }
}

type ByPosition = Record<number, SqlValue>;

class NativeStatement {
  sql = '';
  private answer?: SqlAnswer;

  runSync(database: NativeDatabase, plain: ByPosition, blobs: ByPosition) {
    this.answer = database.run(this.sql, Object.values({...plain, ...blobs}));
    const {changes, lastInsertRowId, rows} = this.answer;
    return {changes, lastInsertRowId, firstRowValues: rows[0] ?? []};
  }

  /** The rows after the first. */
  getAllSync(): SqlValue[][] {
    return this.answer!.rows.slice(1);
  }

  getColumnNamesSync(): string[] {
    return this.answer!.columns;
  }

  finalizeSync(): void {}
}

/** The phone's events arrive after the work that raised them. */
function tellLater(change: TableChange): void {
  void Promise.resolve().then(() => listeners.forEach(listener => listener(change)));
}

/** Android's binding appends the result code as one character. */
function withAndroidErrors<T>(call: string, run: () => T): T {
  try {
    return run();
  } catch (error) {
    const [, code, words] = /result code (\d+): (.*)/s.exec(String(error)) ?? [];
    if (!code) throw error;
    const cause = `Error code ${String.fromCharCode(Number(code) & 0xff)}: ${words}`;
    throw new Error(`Call to function '${call}' has been rejected.\n→ Caused by: ${cause}`);
  }
}

/** What expo-sqlite asks of the phone, on files in WebAssembly's memory. */
export const nativeSqlite = {
  defaultDatabaseDirectory: '/',
  ensureDatabasePathExistsSync() {},
  NativeDatabase,
  NativeStatement,
  addListener(_event: string, listener: (change: TableChange) => void) {
    listeners.add(listener);
    return {remove: () => listeners.delete(listener)};
  },
};
