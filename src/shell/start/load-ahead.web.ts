// What every start needs, evaluated while the page waits for SQLite. None of it may open the books.
import '@noble/ciphers/aes.js';
import 'drizzle-orm/expo-sqlite/driver';
import 'expo-router';
import 'expo-router/js-tabs';
import 'react-dom/client';
import 'react-native-gesture-handler';
import 'react-native-svg';
import '#/db/schema/ledger';
import '#/db/schema/records';
import '#/db/schema/team';
import '#/server/formats/account';
import '#/server/formats/team-records';
