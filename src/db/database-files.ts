import {
  exists,
  makeFolderFor,
  modifiedAt,
  openReader,
  openWriter,
  removeFile,
  renameFile,
} from '#/platform/files';
import {promised} from '#/platform/open-files';
import {execInBackground, openConnection} from './connection';
import {normalizedDatabasePath} from './database-path';
import type {DatabaseStore} from './database-store';
import {JOURNAL_ENDINGS, snapshotStatement} from './database-store';

function remove(uri: string): void {
  // The database first: without its journal a half-written one could pass for whole.
  for (const ending of ['', ...JOURNAL_ENDINGS]) removeFile(uri + ending);
}

/** SQLite would make an empty database in the place of one that the system has cleared away. */
function existing(uri: string): string {
  if (!exists(uri)) throw new Error(`No database at ${uri}`);
  return uri;
}

export const databaseFiles: DatabaseStore = {
  exists,
  remove,
  removeInBackground: uri => promised(() => remove(uri)),
  rename(from, to) {
    remove(to);
    renameFile(from, to);
  },
  writtenAt: modifiedAt,
  pathOf: uri => normalizedDatabasePath(existing(uri)),
  pathForNew(uri) {
    remove(uri);
    makeFolderFor(uri);
    return normalizedDatabasePath(uri);
  },
  connect(uri) {
    // Not its path: the phone's binding reads the folder as an address.
    const slash = existing(uri).lastIndexOf('/');
    return openConnection(uri.slice(slash + 1), {folder: uri.slice(0, slash)});
  },
  openReader,
  openWriter,
  snapshot: (connection, uri) =>
    execInBackground(connection, snapshotStatement(databaseFiles, uri)),
};
