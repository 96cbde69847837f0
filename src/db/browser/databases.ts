import type {Database as WasmDatabase, SAHPoolUtil, Sqlite3Static} from '@sqlite.org/sqlite-wasm';
import {newDatabaseScript} from '#/db/migrations/script';
import type {TableChange} from '#/db/sql-connection';
import {WasmStatements} from '#/db/wasm-connection';
import type {Answer, Request} from './messages';

type DatabaseRequest = Exclude<Request, {action: 'leave' | 'file'}>;

interface OpenDatabase {
  db: WasmDatabase;
  statements: WasmStatements;
  /** Schema and table of each change since the last answer. */
  changed: Map<string, [schema: string, table: string]>;
}

/** The worker's open databases, one for each connection of the page. */
export class Databases {
  private readonly open: (OpenDatabase | undefined)[] = [];
  /** Opened before the page has asked for it. */
  private readonly ahead = new Map<string, WasmDatabase>();

  constructor(
    private readonly sqlite3: Sqlite3Static,
    private readonly pool: SAHPoolUtil,
  ) {}

  answer(request: DatabaseRequest): Answer {
    if (request.action === 'open') return this.openFile(request.name, request.changeEvents);
    const database = this.open[request.connection];
    if (!database) throw new Error('The connection is closed.');
    switch (request.action) {
      case 'run': {
        const result = database.statements.run(request.sql, request.params);
        return {result, changed: this.changesOf(database)};
      }
      case 'exec':
        database.db.exec(request.sql);
        return {result: null, changed: this.changesOf(database)};
      case 'close':
        close(database);
        this.open[request.connection] = undefined;
        return {result: null, changed: []};
    }
  }

  /** Reading the schema takes a while in which the page can draw, and making that of a new file far longer. */
  openAhead(name: string): void {
    let db: WasmDatabase | undefined;
    try {
      db = this.connect(`/${name}`);
      const isNew = db.selectValue('SELECT count(*) FROM sqlite_master') === 0;
      if (isNew) db.exec(newDatabaseScript());
      this.ahead.set(`/${name}`, db);
    } catch {
      // The page meets the same error when it opens the file, and shows it.
      db?.close();
    }
  }

  closeAll(): void {
    for (const db of this.ahead.values()) db.close();
    for (const database of this.open) if (database) close(database);
  }

  private openFile(name: string, changeEvents: boolean): Answer {
    const path = `/${name}`;
    const db = this.ahead.get(path) ?? this.connect(path);
    this.ahead.delete(path);
    const changed: OpenDatabase['changed'] = new Map();
    if (changeEvents) {
      this.sqlite3.capi.sqlite3_update_hook(
        db.pointer!,
        (_context, _action, schema, table) => changed.set(`${schema}.${table}`, [schema, table]),
        0,
      );
    }
    const statements = new WasmStatements(this.sqlite3, db);
    const connection = this.open.push({db, statements, changed}) - 1;
    return {opened: {connection}};
  }

  private connect(path: string): WasmDatabase {
    const db = new this.pool.OpfsSAHPoolDb(path);
    // Before anything else touches the file: else the journal of a killed browser makes it unreadable.
    db.exec('PRAGMA locking_mode = exclusive');
    return db;
  }

  private changesOf({db, changed}: OpenDatabase): TableChange[] {
    if (changed.size === 0) return [];
    const changes = Array.from(changed.values(), ([schema, tableName]) => ({
      databaseFilePath: this.sqlite3.capi.sqlite3_db_filename(db.pointer!, schema),
      tableName,
    }));
    changed.clear();
    return changes;
  }
}

function close({db, statements}: OpenDatabase): void {
  statements.close();
  db.close();
}
