import '@expo/metro-runtime';
import {CIPHER_KEY} from './src/db/cipher-key';
import {startDatabaseWorker} from './src/db/connection';
import {findFiles} from './src/platform/files';
import {loadFonts} from './src/platform/fonts';
import {findKey} from './src/platform/key-store';

function loadAhead() {
  // The start asks for them again, and hears of a failure then.
  loadFonts().catch(() => {});
  require('./src/shell/start/load-ahead.web');
}

// Modules open the database and ask for files and secrets while they load, so the app waits for all.
Promise.allSettled([startDatabaseWorker(loadAhead), findFiles(), findKey(CIPHER_KEY)]).then(() => {
  require('./tests/walks/entry');
  require('expo-router/entry');
});
