import {uuidv7} from '#/domain';
import {readKey, writeKey} from '#/platform/key-store';
import {randomBytes} from '#/platform/random';
import {onTableChange, openConnection} from './connection';
import type {Database} from './database';
import {queryHandle} from './database';
import {APP_DATABASE, sameDatabasePath} from './database-path';
import type {ServiceDeps} from './deps';
import {setKeyStore} from './secrets';
import type {SqlConnection} from './sql-connection';

/** Why the database could not be opened; the start shows it instead of a screen. */
export let openingError: unknown = null;

/** The connection that lives as long as the app. */
export const expoDb: SqlConnection = openAppDatabase();

export const appDb: Database = queryHandle(expoDb);
export {appDb as db};

setKeyStore({readKey, writeKey}, randomBytes);

function openAppDatabase(): SqlConnection {
  try {
    const connection = openConnection(APP_DATABASE, {changeEvents: true});
    connection.execSync('PRAGMA journal_mode = WAL');
    return connection;
  } catch (error) {
    openingError = error;
    return unopened(error);
  }
}

/** Stands in for a database that could not be opened: whoever uses it anyway learns why. */
function unopened(error: unknown): SqlConnection {
  const refuse = (): never => {
    throw error;
  };
  return {
    databasePath: '',
    prepareSync: refuse,
    execSync: refuse,
    getAllSync: refuse,
    closeSync: () => {},
    withoutRowEvents: refuse,
  };
}

/** Calls back after a write to one of these tables of the app's own file, not of a snapshot's. */
export function onAppTableChange(tables: readonly string[], listener: () => void): () => void {
  return onTableChange(({tableName, databaseFilePath}) => {
    if (tables.includes(tableName) && sameDatabasePath(databaseFilePath, expoDb.databasePath)) {
      listener();
    }
  });
}

export function newId(): string {
  return uuidv7(randomBytes);
}

export function nowIso(): string {
  return new Date().toISOString();
}

export const seedDeps: ServiceDeps = {now: nowIso, newId};
