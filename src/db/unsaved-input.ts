import {openConnection} from './connection';
import type {SqlConnection} from './sql-connection';

/**
 * What was typed and isn't saved yet. It lies beside the books, so that no screen and no copy follows it,
 * and in a database, so that it is on the disk before the books take anything further.
 */
let store: SqlConnection | undefined;

function openStore(): SqlConnection {
  const connection = openConnection('unsaved-input.db');
  connection.execSync(
    'PRAGMA journal_mode = WAL; CREATE TABLE IF NOT EXISTS input (id INTEGER PRIMARY KEY, text TEXT)',
  );
  return connection;
}

export function readUnsavedInput(): string {
  store ??= openStore();
  return store.getAllSync<{text: string}>('SELECT text FROM input')[0]?.text ?? '';
}

export function storeUnsavedInput(text: string): void {
  store ??= openStore();
  store.prepareSync('INSERT OR REPLACE INTO input VALUES (1, ?)').executeSync([text]);
}
