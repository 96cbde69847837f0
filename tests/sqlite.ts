import sqlite3InitModule from '@sqlite.org/sqlite-wasm';
import type {Database} from '#/db/database';
import type {SqlConnection} from '#/db/sql-connection';
import {connectionOver} from '#/db/sql-connection';
import {WasmStatements} from '#/db/wasm-connection';

export const sqlite3 = await sqlite3InitModule();
// Tests break constraints on purpose.
sqlite3.config.warn = () => {};

/** An in-memory database with the app's own settings; `content` is what `snapshotOf` returned. */
export function memoryConnection(content?: Uint8Array): SqlConnection {
  const db = new sqlite3.oo1.DB(':memory:', 'c');
  if (content) {
    const {wasm, capi} = sqlite3;
    const pointer = wasm.allocFromTypedArray(content);
    const flags = capi.SQLITE_DESERIALIZE_FREEONCLOSE | capi.SQLITE_DESERIALIZE_RESIZEABLE;
    db.checkRc(
      capi.sqlite3_deserialize(db.pointer!, 'main', pointer, content.length, content.length, flags),
    );
  }
  return connectionTo(db);
}

/** A database in the files that WebAssembly keeps in memory: it outlives its connection. */
export function fileConnection(path: string): SqlConnection {
  return connectionTo(new sqlite3.oo1.DB(path, 'c'));
}

function connectionTo(db: InstanceType<typeof sqlite3.oo1.DB>): SqlConnection {
  const statements = new WasmStatements(sqlite3, db);
  const connection = connectionOver({
    run: (sql, params) => statements.run(sql, params),
    exec: sql => void db.exec(sql),
    close() {
      statements.close();
      db.close();
    },
  });
  pointers.set(connection, db.pointer!);
  return connection;
}

const pointers = new WeakMap<
  SqlConnection,
  NonNullable<InstanceType<typeof sqlite3.oo1.DB>['pointer']>
>();

export function inTransaction(connection: SqlConnection): boolean {
  return sqlite3.capi.sqlite3_get_autocommit(pointers.get(connection)!) === 0;
}

export function snapshotOf(connection: SqlConnection): Uint8Array {
  return sqlite3.capi.sqlite3_js_db_export(pointers.get(connection)!);
}

export function connectionOf(db: Database): SqlConnection {
  return (db as Database & {$client: SqlConnection}).$client;
}

/** Tells of every changed row, after the work that changed it, as the phone's driver does. */
export function watchTables(connection: SqlConnection, changed: (table: string) => void): void {
  sqlite3.capi.sqlite3_update_hook(
    pointers.get(connection)!,
    (_context, _action, _schema, table) => queueMicrotask(() => changed(table)),
    0,
  );
}

/** The tables in which the work has changed a row, by name. */
export async function tablesWrittenBy(db: Database, work: () => unknown): Promise<string[]> {
  const written = new Set<string>();
  watchTables(connectionOf(db), table => written.add(table));
  await work();
  return [...written].sort();
}
