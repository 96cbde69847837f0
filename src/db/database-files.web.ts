import {PooledDatabases} from './browser/pooled-databases';
import {
  askForFile,
  askForFileInBackground,
  execInBackground,
  openConnection,
} from './connection.web';
import type {DatabaseStore} from './database-store';

export const databaseFiles: DatabaseStore = new PooledDatabases({
  askForFile,
  askForFileInBackground,
  execInBackground,
  connect: path => openConnection(path.slice(1)),
  now: () => Date.now(),
});
