import ReactNativeEnvironment from '@react-native/jest-preset/jest/react-native-env.js';
import sqlite3InitModule from '@sqlite.org/sqlite-wasm';

/** SQLite loads asynchronously, and the app opens its database while its modules load. */
export default class PhoneEnvironment extends ReactNativeEnvironment {
  async setup() {
    await super.setup();
    const sqlite3 = await sqlite3InitModule();
    // Tests break constraints on purpose.
    sqlite3.config.warn = () => {};
    this.global.wasmSqlite = sqlite3;
    // SQLite refuses a callback that was made inside the tests' sandbox.
    this.global.watchTables = (db, onChange) =>
      sqlite3.capi.sqlite3_update_hook(
        db,
        (_context, _action, _schema, table) => onChange(table),
        0,
      );
  }
}
