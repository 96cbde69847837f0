import type {SQLiteBindValue} from 'expo-sqlite';
import {addDatabaseChangeListener, openDatabaseAsync, openDatabaseSync} from 'expo-sqlite';
import {Listeners} from '#/domain/waiting/listeners';
import type {SqlConnection, SqlValue, TableChange} from './sql-connection';
import {announcingTables, connectionOver} from './sql-connection';

/** A second connection to the same file must be one of its own, not the first one again. */
const OWN = {useNewConnection: true};

/** Opens a file, by default of the app's database folder, creating it when it is missing. */
export function openConnection(
  name: string,
  {changeEvents = false, folder}: {changeEvents?: boolean; folder?: string} = {},
): SqlConnection {
  const database = openDatabaseSync(name, {...OWN, enableChangeListener: changeEvents}, folder);
  const connection = connectionOver({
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
  if (!changeEvents) return connection;
  return {
    ...connection,
    // Android holds a reference for each event until the script thread is free, and ends the app at 51,200.
    withoutRowEvents: work =>
      announcingTables(connection, listeners.tell, () => {
        const own = openConnection(name, {folder});
        try {
          return work(own);
        } finally {
          own.closeSync();
        }
      }),
  };
}

/** Runs a long statement on the connection's file without holding the screen. */
export async function execInBackground({databasePath}: SqlConnection, sql: string): Promise<void> {
  const slash = databasePath.lastIndexOf('/');
  const name = databasePath.slice(slash + 1);
  const database = await openDatabaseAsync(name, OWN, databasePath.slice(0, slash));
  try {
    await database.execAsync(sql);
  } finally {
    await database.closeAsync();
  }
}

const listeners = new Listeners<[change: TableChange]>();

/** Tells of every change made through connections opened with change events, after the work that made it. */
export function onTableChange(listener: (change: TableChange) => void): () => void {
  const subscription = addDatabaseChangeListener(listener);
  const stop = listeners.add(listener);
  return () => {
    subscription.remove();
    stop();
  };
}
