import type {
  Database as WasmDatabase,
  PreparedStatement,
  Sqlite3Static,
} from '@sqlite.org/sqlite-wasm';
import type {SqlAnswer, SqlValue} from './sql-connection';
import {WasmRows} from './wasm-rows';

const KEPT_STATEMENTS = 300;

/** Runs statements on one WebAssembly database and keeps the prepared ones for the next call. */
export class WasmStatements {
  private readonly kept = new Map<string, PreparedStatement>();
  private readonly rows: WasmRows;

  constructor(
    private readonly sqlite3: Sqlite3Static,
    private readonly db: WasmDatabase,
  ) {
    this.rows = new WasmRows(sqlite3);
  }

  run(sql: string, params: readonly SqlValue[]): SqlAnswer {
    const statement = this.take(sql);
    try {
      if (params.length > 0) {
        statement.bind(params.map(value => (typeof value === 'boolean' ? Number(value) : value)));
      }
      const rows = this.rows.all(statement);
      return {
        // Read after the first step: a kept statement learns of a changed table only there.
        columns: rows.length > 0 ? statement.getColumnNames() : [],
        rows,
        changes: this.db.changes(),
        lastInsertRowId: Number(this.sqlite3.capi.sqlite3_last_insert_rowid(this.db)),
      };
    } finally {
      // An unfinished statement would hold a lock; a failed reset only repeats the error already raised.
      try {
        statement.reset(true);
      } catch {
        this.forget(sql);
      }
    }
  }

  close(): void {
    for (const statement of this.kept.values()) statement.finalize();
    this.kept.clear();
  }

  private take(sql: string): PreparedStatement {
    const kept = this.kept.get(sql);
    if (kept) {
      this.kept.delete(sql);
      this.kept.set(sql, kept);
      return kept;
    }
    const statement = this.db.prepare(sql);
    this.kept.set(sql, statement);
    if (this.kept.size > KEPT_STATEMENTS) {
      const [oldest] = this.kept.keys();
      if (oldest !== undefined) this.forget(oldest);
    }
    return statement;
  }

  private forget(sql: string): void {
    this.kept.get(sql)?.finalize();
    this.kept.delete(sql);
  }
}
