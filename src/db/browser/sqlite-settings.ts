// SQLite's loader reads both while it loads: its own address, which a worker's bundle doesn't know,
// and which of its ways to store files to leave alone, because each would start workers of its own.
Object.assign(globalThis, {
  __ExpoImportMetaRegistry: {url: self.location.href},
  sqlite3ApiConfig: {disable: {vfs: {kvvfs: true, opfs: true, 'opfs-vfs': true, 'opfs-wl': true}}},
});
