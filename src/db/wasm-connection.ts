/*
 * Runs SQL on a WebAssembly SQLite database and returns complete results, so no cursor outlives a
 * call. A call takes a prepared statement from a cache keyed by the SQL text, binds the
 * parameters, steps through all rows and resets the statement for the next use. Cells are read
 * straight from SQLite's memory, and whatever is handed out is copied from there first.
 */
import type {
  Database as WasmDatabase,
  PreparedStatement,
  Sqlite3Static,
} from '@sqlite.org/sqlite-wasm';
import type {SqlAnswer, SqlValue} from './sql-connection';

const KEPT_STATEMENTS = 300;

/** Runs statements on one WebAssembly database and keeps the prepared ones for the next call. */
export class WasmStatements {
  /**
   * A Map iterates in order of insertion, which serves here as the order of last use, the oldest
   * first.
   */
  private readonly kept = new Map<string, PreparedStatement>();
  private readonly rows: WasmRows;

  constructor(
    private readonly sqlite3: Sqlite3Static,
    private readonly db: WasmDatabase,
  ) {
    this.rows = new WasmRows(sqlite3);
  }

  run(sql: string, params: readonly SqlValue[]): SqlAnswer {
    // This stands outside the try: when preparing fails, there is no statement to reset.
    const statement = this.take(sql);
    try {
      if (params.length > 0) {
        statement.bind(params.map(value => (typeof value === 'boolean' ? Number(value) : value)));
      }
      // Reading comes before asking for column names, as stepping is what brings a kept statement
      // up to date with a changed table.
      const rows = this.rows.all(statement);
      return {
        columns: rows.length > 0 ? statement.getColumnNames() : [],
        rows,
        changes: this.db.changes(),
        lastInsertRowId: Number(this.sqlite3.capi.sqlite3_last_insert_rowid(this.db)),
      };
    } finally {
      // An unfinished statement would hold a lock; a failed reset only repeats the error already raised.
      try {
        // The argument also clears the bindings, so values of this call can't reach the next one.
        statement.reset(true);
      } catch {
        // The statement leaves the cache, and the next call with this SQL prepares a new one.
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
      // Deleting and setting again moves the entry to the end, marking it as the latest used.
      this.kept.delete(sql);
      this.kept.set(sql, kept);
      return kept;
    }
    const statement = this.db.prepare(sql);
    this.kept.set(sql, statement);
    // With the 301st distinct text the first key is dropped. The new statement stands at the end,
    // so it is never the one finalized.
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

/** SQLite's own functions, as WebAssembly exports them. */
interface ColumnReads {
  sqlite3_column_count(statement: number): number;
  sqlite3_column_type(statement: number, column: number): number;
  sqlite3_column_int64(statement: number, column: number): bigint;
  sqlite3_column_double(statement: number, column: number): number;
  sqlite3_column_text(statement: number, column: number): number;
  sqlite3_column_blob(statement: number, column: number): number;
  sqlite3_column_bytes(statement: number, column: number): number;
}

/** Reads rows past the package's converters, which take several times as long as SQLite itself. */
class WasmRows {
  private readonly reads: ColumnReads;
  /**
   * Despite its name, ignoreBOM keeps a leading byte order mark in the text instead of stripping
   * it.
   */
  private readonly decoder = new TextDecoder('utf-8', {ignoreBOM: true});

  constructor(private readonly sqlite3: Sqlite3Static) {
    this.reads = sqlite3.wasm.exports as ColumnReads;
  }

  all(statement: PreparedStatement): SqlValue[][] {
    const rows: SqlValue[][] = [];
    const pointer = Number(statement.pointer);
    while (statement.step()) {
      // Not before the first step: only there does a kept statement learn of a changed table.
      const columns = this.reads.sqlite3_column_count(pointer);
      const row = new Array<SqlValue>(columns);
      for (let column = 0; column < columns; column++) row[column] = this.value(pointer, column);
      rows.push(row);
    }
    return rows;
  }

  private value(statement: number, column: number): SqlValue {
    const {capi} = this.sqlite3;
    switch (this.reads.sqlite3_column_type(statement, column)) {
      case capi.SQLITE_NULL:
        return null;
      case capi.SQLITE_INTEGER: {
        // A double is exact up to 2^53 - 1. From 2^53 on the check fails and the value is read
        // again as a bigint, so 2^60 arrives without rounding.
        const value = this.reads.sqlite3_column_double(statement, column);
        return Number.isSafeInteger(value)
          ? value
          : this.reads.sqlite3_column_int64(statement, column);
      }
      case capi.SQLITE_FLOAT:
        return this.reads.sqlite3_column_double(statement, column);
      case capi.SQLITE_TEXT: {
        const start = this.reads.sqlite3_column_text(statement, column);
        return this.decoder.decode(this.bytes(statement, column, start));
      }
      default: {
        const start = this.reads.sqlite3_column_blob(statement, column);
        // The slice copies the bytes, since SQLite may reuse that memory at the next step.
        return this.bytes(statement, column, start).slice();
      }
    }
  }

  /** A view that the next call into SQLite may invalidate. */
  private bytes(statement: number, column: number, start: number): Uint8Array {
    // The length is asked after the text or blob, because fetching text may convert the value and
    // change its size. The heap is fetched each time, as growing memory replaces its buffer.
    const length = this.reads.sqlite3_column_bytes(statement, column);
    return this.sqlite3.wasm.heap8u().subarray(start, start + length);
  }
}
