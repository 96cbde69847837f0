import type {Database, Sqlite3Static} from '@sqlite.org/sqlite-wasm';
import {File} from 'expo-file-system';
import {VfsFile} from '#/db/browser/vfs-file';
import type {SqlAnswer, SqlValue, TableChange} from '#/db/sql-connection';
import {WasmStatements} from '#/db/wasm-connection';
import {promised} from '#/platform/open-files';

// From `environment.mjs`.
declare const wasmSqlite: Sqlite3Static;
declare function watchTables(db: Database, onChange: (table: string) => void): void;

const listeners = new Set<(change: TableChange) => void>();

/** Each event keeps one of Android's global references until the script has let it in. */
const MOST_REFERENCES = 51_200;
const events: TableChange[] = [];

const VFS = 'unix-none';

const REAL_FOLDER = '/tmp/';

/** As on an iPhone, the path by which the app opens a database leads to its file through a link. */
function realPath(path: string): string {
  if (path.startsWith(REAL_FOLDER)) return path;
  return REAL_FOLDER + path.replace('file://', '').replaceAll('/', '_');
}

class NativeDatabase {
  private readonly db: Database;
  private readonly statements: WasmStatements;

  constructor(
    private readonly path: string,
    {enableChangeListener = false},
  ) {
    const databaseFilePath = isCopy(path) ? takeOver(path) : realPath(path);
    this.db = new wasmSqlite.oo1.DB(databaseFilePath, 'c');
    this.statements = new WasmStatements(wasmSqlite, this.db);
    if (!enableChangeListener) return;
    watchTables(this.db, tableName => {
      if (listeners.size > 0) tellLater({databaseFilePath, tableName});
    });
  }

  initSync(): void {}
  initAsync = () => Promise.resolve();

  execAsync(sql: string): Promise<void> {
    return promised(() => this.execSync(sql));
  }

  execSync(sql: string): void {
    const snapshot = /^VACUUM INTO '(.+)'$/.exec(sql)?.[1];
    withAndroidErrors('NativeDatabase.execSync', () =>
      this.db.exec(snapshot ? `VACUUM INTO '${realPath(snapshot)}'` : sql),
    );
    if (snapshot) handOver(snapshot);
  }

  prepareSync(statement: NativeStatement, sql: string): void {
    statement.sql = sql;
  }

  run(sql: string, params: SqlValue[]): SqlAnswer {
    if (sql.startsWith('ATTACH')) params = [takeOver(params[0] as string)];
    return withAndroidErrors('NativeStatement.runSync', () => this.statements.run(sql, params));
  }

  closeSync(): void {
    this.statements.close();
    this.db.close();
    if (isCopy(this.path)) handOver(this.path);
  }

  closeAsync(): Promise<void> {
    return promised(() => this.closeSync());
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
  if (events.push(change) === 1) {
    void Promise.resolve().then(() => {
      for (const event of events.splice(0)) listeners.forEach(listener => listener(event));
    });
  }
  // The app could not catch it: the test fails whatever becomes of the exception.
  if (events.length === MOST_REFERENCES) console.error('Android has ended the app');
}

/** A database that the app reaches as a file too lies in the file system while none is connected. */
const fileOf = (path: string) => new File(`file://${path.replace('file://', '')}`);
const isCopy = (path: string) => fileOf(path).exists;

function handOver(path: string): void {
  const file = new VfsFile(wasmSqlite, VFS, realPath(path));
  fileOf(path).write(file.read(0, file.size()));
  file.close();
}

function takeOver(path: string): string {
  const file = new VfsFile(wasmSqlite, VFS, realPath(path));
  file.write(0, fileOf(path).bytesSync());
  file.close();
  return realPath(path);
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
  ensureDatabasePathExistsAsync: () => Promise.resolve(),
  NativeDatabase,
  NativeStatement,
  addListener(_event: string, listener: (change: TableChange) => void) {
    listeners.add(listener);
    return {remove: () => listeners.delete(listener)};
  },
};
