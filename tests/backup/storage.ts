/*
 * Stands in for a phone's storage: files in a Map, and databases in the file system that SQLite's
 * WebAssembly build keeps in memory. Both report to OnWrite before they change anything, so a
 * callback that throws stops the work at that very point. MemoryPool speaks to callers in plain
 * paths and adds its own prefix only when it reaches the shared file system.
 */
import type {BackupFiles} from '#/backup/device';
import type {FileRequest} from '#/db/browser/messages';
import {PoolFiles} from '#/db/browser/pool-files';
import type {Pool} from '#/db/browser/pooled-databases';
import {VfsFile} from '#/db/browser/vfs-file';
import type {SqlConnection} from '#/db/sql-connection';
import {promised} from '#/platform/open-files';
import {fileConnection, inTransaction, sqlite3} from '../sqlite';

/**
 * SQLite's Unix VFS that takes no file locks. Files are written, read and deleted here through
 * this same one.
 */
const VFS = 'unix-none';

/** Is called before each write; `needsRoom` unless the write only removes or renames. */
export type OnWrite = (write: string, needsRoom: boolean) => void;

/** A phone's files in memory; like a phone, it replaces one by deleting it first. */
export function memoryFiles(
  contents: Map<string, Uint8Array>,
  documents: string,
  onWrite: OnWrite,
): BackupFiles {
  const inside = (folder: string) => {
    // The closing slash keeps "/photos" from matching "/photos-old/a.jpg". A file is direct if no
    // slash follows the prefix.
    const prefix = folder.replace(/\/?$/, '/');
    return [...contents.keys()]
      .filter(uri => uri.startsWith(prefix))
      .map(uri => ({uri, isDirect: !uri.includes('/', prefix.length)}));
  };
  const contentOf = (uri: string) => {
    const content = contents.get(uri);
    // An empty file is still an object and passes; only a missing one throws.
    if (!content) throw new Error(`${uri} does not exist`);
    return content;
  };
  const removeFile = (uri: string) => {
    // Removing what isn't there is no write and isn't reported.
    if (!contents.has(uri)) return;
    onWrite(`remove ${uri}`, false);
    contents.delete(uri);
  };
  const put = (uri: string, content: Uint8Array) => {
    onWrite(`write ${uri}`, true);
    contents.set(uri, content);
  };
  return {
    documents,
    cache: 'file:///cache/',
    // Names are encoded, so a slash inside one doesn't make a folder.
    fileIn: (folder, ...names) =>
      folder.replace(/\/?$/, '/') + names.map(encodeURIComponent).join('/'),
    exists: uri => contents.has(uri),
    fileSize: uri => promised(() => contentOf(uri).length),
    // Room never runs out by itself; a test brings that about through onWrite.
    freeBytes: () => Promise.resolve(Infinity),
    listFiles: folder => inside(folder).flatMap(({uri, isDirect}) => (isDirect ? uri : [])),
    removeFile,
    // The list is made before the first removal, and each file is reported. A stop halfway leaves
    // the rest in place.
    removeFolder: folder => promised(() => inside(folder).forEach(({uri}) => removeFile(uri))),
    moveFile: (from, to) =>
      promised(() => {
        // The source is read first, so a missing one fails before the target is removed. A stop at
        // the move leaves the source whole but the old target gone.
        const content = contentOf(from);
        removeFile(to);
        onWrite(`move to ${to}`, false);
        contents.set(to, content);
        contents.delete(from);
      }),
    openReader: uri =>
      promised(() => {
        const content = contentOf(uri);
        return {
          size: content.length,
          read: (offset, length) => promised(() => content.slice(offset, offset + length)),
          close() {},
        };
      }),
    openWriter: uri =>
      promised(() => {
        // Opening already replaces the old file with an empty one. Each write then stores a longer
        // array and is reported by itself.
        put(uri, new Uint8Array());
        return {
          write: bytes =>
            promised(() => put(uri, new Uint8Array(Buffer.concat([contentOf(uri), bytes])))),
          close: () => Promise.resolve(),
        };
      }),
  };
}

let pools = 0;

/** The browser's pool of databases, over the files that WebAssembly keeps in memory. */
export class MemoryPool implements Pool {
  /**
   * The paths as callers know them, without the prefix. The live database isn't added by write, so
   * copyInto and empty are told of it separately.
   */
  readonly paths = new Set<string>();
  /** All pools share one file system, and none sees another's files. */
  private readonly prefix = `/pool${++pools}`;
  private readonly files = new PoolFiles(sqlite3, {
    vfsName: VFS,
    getFileNames: () => [...this.paths],
    unlink: path => (removeVfsFile(path), true),
  });

  constructor(
    readonly now: () => number,
    private readonly onWrite: OnWrite,
  ) {}

  askForFileInBackground(request: FileRequest): Promise<void> {
    return promised(() => void this.askForFile(request));
  }

  readonly askForFile: Pool['askForFile'] = (request, bytes = new Uint8Array()) => {
    if (request.action !== 'list files') {
      const {action, path} = request;
      // Opening counts as a write only when it makes a new file. The set of paths changes after
      // onWrite, so a stopped request leaves it as it was.
      const makes = action === 'open file' && !this.paths.has(path);
      if (makes || action === 'write file' || action === 'remove file') {
        this.onWrite(`${action} ${path}`, action === 'write file');
      }
      if (makes) this.paths.add(path);
      if (action === 'remove file') this.paths.delete(path);
      request = {...request, path: this.own(path)};
    }
    // What was read is passed on as bytes, which are empty when the action reads nothing.
    const {read, ...answer} = this.files.answer(request, bytes);
    return {...answer, bytes: read ?? new Uint8Array()};
  };

  /**
   * Tells `onWrite` of every statement that writes, but of a transaction's only the first and the commit:
   * all others end alike. As on a phone, bulk work has a connection of its own.
   */
  connect(path: string): SqlConnection {
    const connection = fileConnection(this.own(path));
    let isTold = false;
    const run = <T>(sql: string, statement: (sql: string) => T): T => {
      const snapshot = /^VACUUM INTO '(.+)'$/.exec(sql)?.[1];
      if (snapshot) return this.takeSnapshot(snapshot, statement);
      const writes = /^\s*(insert|update|delete|commit|drop|create|pragma main.user_version =)/i;
      // Outside a transaction each statement counts anew. For BEGIN, INSERT, INSERT, COMMIT the
      // first INSERT is told, the second is silent, and COMMIT clears the mark and is told: two
      // calls.
      if (!inTransaction(connection) || /^\s*commit/i.test(sql)) isTold = false;
      if (writes.test(sql) && !isTold) {
        isTold = true;
        this.onWrite(sql.trim().slice(0, 60), true);
      }
      return statement(sql);
    };
    return {
      ...connection,
      databasePath: path,
      // Runs the text that it is handed, because a snapshot's path has been given the prefix
      // there.
      execSync: sql => run(sql, text => connection.execSync(text)),
      getAllSync: (sql, params) => {
        // ATTACH carries its path as a parameter, which needs the prefix to reach this pool's
        // file.
        const own = sql.startsWith('ATTACH') ? [this.own(params![0] as string)] : params;
        return run(sql, () => connection.getAllSync(sql, own));
      },
      prepareSync: sql => run(sql, () => connection.prepareSync(sql)),
      withoutRowEvents: work => {
        // The second connection counts its statements by itself and is closed even if the work
        // throws.
        const own = this.connect(path);
        try {
          return work(own);
        } finally {
          own.closeSync();
        }
      },
    };
  }

  write(path: string, bytes: Uint8Array): void {
    const file = new VfsFile(sqlite3, VFS, this.own(path));
    file.write(0, bytes);
    file.close();
  }

  copyInto(other: MemoryPool, livePath: string): void {
    for (const path of this.paths) other.paths.add(path);
    for (const path of [...this.paths, livePath]) {
      const file = new VfsFile(sqlite3, VFS, this.own(path));
      other.write(path, file.read(0, file.size()));
      file.close();
    }
  }

  /** Gives the memory back. */
  empty(livePath: string): void {
    for (const path of [...this.paths, livePath]) removeVfsFile(this.own(path));
  }

  /** One that is stopped leaves a torn file. */
  private takeSnapshot<T>(path: string, statement: (sql: string) => T): T {
    // A stop here leaves nothing, not even the path. A stop at the end leaves the path with only
    // the opening bytes of a database file, which no reader can take for a finished copy.
    this.onWrite(`begin snapshot ${path}`, true);
    this.paths.add(path);
    try {
      this.onWrite(`end snapshot ${path}`, true);
    } catch (error) {
      this.write(path, new TextEncoder().encode('SQLite format 3\0'));
      throw error;
    }
    return statement(`VACUUM INTO '${this.own(path)}'`);
  }

  private own(path: string): string {
    // In the first pool "/live.db" becomes "/pool1-live.db".
    return `${this.prefix}-${path.slice(1)}`;
  }
}

export function removeVfsFile(path: string): void {
  const {capi, wasm} = sqlite3;
  const vfs = new capi.sqlite3_vfs(capi.sqlite3_vfs_find(VFS)) as unknown as Record<string, number>;
  const name = wasm.allocCString(path, false);
  // Calls the VFS's own delete function through its pointer. The final 0 asks for no sync of the
  // directory, and the result code is ignored, so a missing file is no error. The name lives in
  // WebAssembly memory and has to be freed by hand.
  (wasm.functionEntry(vfs.$xDelete!) as (...values: unknown[]) => number)(vfs.pointer, name, 0);
  wasm.dealloc(name);
}
