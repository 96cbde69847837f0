/*
 * Turns the results of a prepared statement into arrays of JavaScript values by calling SQLite's
 * exported column functions directly. It steps the statement to its end and picks a reader for
 * each cell by the type SQLite reports. The caller binds before and resets after, as neither
 * happens here.
 */
import type {PreparedStatement, Sqlite3Static} from '@sqlite.org/sqlite-wasm';
import type {SqlValue} from './sql-connection';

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
export class WasmRows {
  private readonly reads: ColumnReads;
  /**
   * With ignoreBOM set, a mark at the start of a text stays part of the value.
   */
  private readonly decoder = new TextDecoder('utf-8', {ignoreBOM: true});

  constructor(private readonly sqlite3: Sqlite3Static) {
    this.reads = sqlite3.wasm.exports as ColumnReads;
  }

  all(statement: PreparedStatement): SqlValue[][] {
    const rows: SqlValue[][] = [];
    const pointer = Number(statement.pointer);
    const columns = this.reads.sqlite3_column_count(pointer);
    while (statement.step()) {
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
        // The cheaper number comes first and suffices for safe integers: 5 returns as a number,
        // while 2^53 fails the check and is read again as a bigint.
        const value = this.reads.sqlite3_column_double(statement, column);
        return Number.isSafeInteger(value)
          ? value
          : this.reads.sqlite3_column_int64(statement, column);
      }
      case capi.SQLITE_FLOAT:
        return this.reads.sqlite3_column_double(statement, column);
      case capi.SQLITE_TEXT: {
        const start = this.reads.sqlite3_column_text(statement, column);
        // Decoding builds a new string, so the view into SQLite's memory needs no copy here.
        return this.decoder.decode(this.bytes(statement, column, start));
      }
      default: {
        const start = this.reads.sqlite3_column_blob(statement, column);
        // Without the copy, a blob of one row could change when the next row is stepped to.
        return this.bytes(statement, column, start).slice();
      }
    }
  }

  /** A view that the next call into SQLite may invalidate. */
  private bytes(statement: number, column: number, start: number): Uint8Array {
    // A length of 0 gives an empty array, whatever the start address is.
    const length = this.reads.sqlite3_column_bytes(statement, column);
    return this.sqlite3.wasm.heap8u().subarray(start, start + length);
  }
}
