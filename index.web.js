import '@expo/metro-runtime';
import {startDatabaseWorker} from './src/db/connection';
import {findFiles} from './src/platform/files';

// Modules open the database and ask for files while they load, so the app waits for both.
Promise.allSettled([startDatabaseWorker(), findFiles()]).then(() => {
  require('./tests/walks/entry');
  require('expo-router/entry');
});
