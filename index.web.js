import '@expo/metro-runtime';
import {startDatabaseWorker} from './src/db/connection';
import {findFiles} from './src/platform/files';
import {loadFonts} from './src/platform/fonts';

function loadAhead() {
  // The start asks for them again, and hears of a failure then.
  loadFonts().catch(() => {});
  require('./src/shell/start/load-ahead.web');
}

// Modules open the database and ask for files while they load, so the app waits for both.
Promise.allSettled([startDatabaseWorker(loadAhead), findFiles()]).then(() => {
  require('./tests/walks/entry');
  require('expo-router/entry');
});
