/*
 * Builds the browser's database store on requests to the worker.
 */
import {PooledDatabases} from './browser/pooled-databases';
import {askForFile, askForFileInBackground, openConnection} from './connection.web';
import type {DatabaseStore} from './database-store';

export const databaseFiles: DatabaseStore = new PooledDatabases({
  askForFile,
  askForFileInBackground,
  // Drops the leading character: '/a.db' is opened as 'a.db'.
  connect: path => openConnection(path.slice(1)),
  now: () => Date.now(),
});
