import {
  exists,
  makeFolderFor,
  modifiedAt,
  openReader,
  openWriter,
  removeFile,
  renameFile,
} from '#/platform/files';
import {execInBackground, openConnection} from './connection';
import {normalizedDatabasePath} from './database-path';
import type {DatabaseStore} from './database-store';
import {JOURNAL_ENDINGS} from './database-store';

function remove(uri: string): void {
  // The database first: without its journal a half-written one could pass for whole.
  for (const ending of ['', ...JOURNAL_ENDINGS]) removeFile(uri + ending);
}

export const databaseFiles: DatabaseStore = {
  exists,
  remove,
  rename(from, to) {
    remove(to);
    renameFile(from, to);
  },
  writtenAt: modifiedAt,
  pathOf: normalizedDatabasePath,
  pathForNew(uri) {
    remove(uri);
    makeFolderFor(uri);
    return normalizedDatabasePath(uri);
  },
  connect(uri) {
    const path = normalizedDatabasePath(uri);
    const slash = path.lastIndexOf('/');
    return openConnection(path.slice(slash + 1), {folder: path.slice(0, slash)});
  },
  openReader,
  openWriter,
  execInBackground,
};
