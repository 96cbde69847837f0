import type {SQLiteBindValue} from 'expo-sqlite';
import {addDatabaseChangeListener, openDatabaseSync} from 'expo-sqlite';
import type {SqlConnection, SqlValue, TableChange} from './sql-connection';
import {connectionOver} from './sql-connection';

/** Opens a file of the app's database folder, creating it when it is missing. */
export function openConnection(name: string, {changeEvents = false} = {}): SqlConnection {
  const database = openDatabaseSync(name, {
    enableChangeListener: changeEvents,
    // A second connection to the same file must be one of its own, not the first one again.
    useNewConnection: true,
  });
  return connectionOver({
    databasePath: database.databasePath,
    run(sql, params) {
      const statement = database.prepareSync(sql);
      try {
        const result = statement.executeForRawResultSync(params as SQLiteBindValue[]);
        const rows = result.getAllSync() as SqlValue[][];
        return {
          columns: rows.length > 0 ? statement.getColumnNamesSync() : [],
          rows,
          changes: result.changes,
          lastInsertRowId: result.lastInsertRowId,
        };
      } finally {
        statement.finalizeSync();
      }
    },
    exec: sql => database.execSync(sql),
    close: () => database.closeSync(),
  });
}

/** Tells of every change made through connections opened with change events, after the work that made it. */
export function onTableChange(listener: (change: TableChange) => void): () => void {
  const subscription = addDatabaseChangeListener(listener);
  return () => subscription.remove();
}
