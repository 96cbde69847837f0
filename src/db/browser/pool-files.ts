/*
 * Answers file requests against the pool by keeping a handle for each opened path. Reads and
 * writes need an earlier open of the same path, while closing and removing do not. Bytes that were
 * read come back apart from the plain answer fields.
 */
import type {SAHPoolUtil, Sqlite3Static} from '@sqlite.org/sqlite-wasm';
import type {FileAnswer, FileRequest} from './messages';
import {VfsFile} from './vfs-file';

/** The files of the pool as bytes, for databases that leave it or enter it in pieces. */
export class PoolFiles {
  private readonly open = new Map<string, VfsFile>();

  constructor(
    private readonly sqlite3: Sqlite3Static,
    private readonly pool: Pick<SAHPoolUtil, 'vfsName' | 'getFileNames' | 'unlink'>,
  ) {}

  answer(request: FileRequest, bytes: Uint8Array): FileAnswer['file'] & {read?: Uint8Array} {
    if (request.action === 'list files') return {paths: this.pool.getFileNames()};
    const {path} = request;
    switch (request.action) {
      case 'open file': {
        const file = new VfsFile(this.sqlite3, this.pool.vfsName, path);
        this.open.set(path, file);
        // The size tells the caller how far it can read.
        return {size: file.size()};
      }
      case 'read file':
        return {read: this.opened(path).read(request.offset, request.length)};
      case 'write file':
        this.opened(path).write(request.offset, bytes);
        return {};
      case 'close file':
        this.close(path);
        return {};
      case 'remove file':
        // The handle goes first, so that none is left in the map for a path that no longer exists.
        this.close(path);
        this.pool.unlink(path);
        return {};
    }
  }

  private opened(path: string): VfsFile {
    const file = this.open.get(path);
    if (!file) throw new Error(`${path} is not open.`);
    return file;
  }

  private close(path: string): void {
    const file = this.open.get(path);
    // Forgotten before it is closed, so even a close that throws leaves no stale entry.
    this.open.delete(path);
    file?.close();
  }
}
