import type {DatabaseStore} from '#/db/database-store';
import {JOURNAL_ENDINGS} from '#/db/database-store';
import type {SqlConnection} from '#/db/sql-connection';
import {nextTurn} from '#/platform/next-turn';
import type {OpenReader, OpenWriter} from '#/platform/open-files';
import {promised} from '#/platform/open-files';
import {ATTACHMENT_BYTES} from './channel';
import type {FileAnswer, FileRequest} from './messages';

export interface Pool {
  askForFile(request: FileRequest, bytes?: Uint8Array): FileAnswer['file'] & {bytes: Uint8Array};
  askForFileInBackground(request: FileRequest): Promise<void>;
  connect(path: string): SqlConnection;
  now(): number;
}

/** "/{name}@{time}". */
const DATABASE = /^\/([^@=]+)@(\d+)$/;
/** "/{name}={the database's path without its slash}". */
const LINK = /^\/([^@=]+)=(.+)$/;

/**
 * The pool knows neither times nor renaming. So a database's path ends in the time at which it was
 * made, and a new name is an empty file that points at it: made in one step, whatever its size.
 */
export class PooledDatabases implements DatabaseStore {
  constructor(private readonly pool: Pool) {}

  exists(uri: string): boolean {
    return this.find(uri) !== undefined;
  }

  remove(uri: string): void {
    const path = this.find(uri);
    const links = this.paths().filter(link => LINK.exec(link)?.[1] === nameOf(uri));
    // Links last: without its link a database would be back under its first name.
    if (path) this.removeFile(path);
    this.removeStrayJournals();
    for (const link of links) this.removeFile(link);
  }

  async removeInBackground(uri: string): Promise<void> {
    const path = this.find(uri);
    if (path) await this.pool.askForFileInBackground({action: 'remove file', path});
    this.remove(uri);
  }

  rename(from: string, to: string): void {
    const path = this.pathOf(from);
    this.remove(to);
    const link = `/${nameOf(to)}=${path.slice(1)}`;
    const earlier = this.paths().filter(other => targetOf(other) === path);
    this.pool.askForFile({action: 'open file', path: link});
    this.pool.askForFile({action: 'close file', path: link});
    for (const other of earlier) this.removeFile(other);
  }

  writtenAt(uri: string): number {
    return Number(DATABASE.exec(this.pathOf(uri))![2]);
  }

  pathOf(uri: string): string {
    const path = this.find(uri);
    if (!path) throw new Error(`No database at ${uri}`);
    return path;
  }

  pathForNew(uri: string): string {
    this.remove(uri);
    // An earlier database of this name may live on under another, and the clock may have gone back.
    const paths = this.paths();
    for (let time = this.pool.now(); ; time++) {
      const path = `/${nameOf(uri)}@${time}`;
      if (!paths.some(other => other === path || targetOf(other) === path)) return path;
    }
  }

  connect(uri: string): SqlConnection {
    return this.pool.connect(this.pathOf(uri));
  }

  openReader(uri: string): Promise<OpenReader> {
    return promised(() => {
      const path = this.pathOf(uri);
      const size = this.pool.askForFile({action: 'open file', path}).size!;
      return {
        size,
        read: (offset, length) =>
          promised(() => this.read(path, offset, Math.min(length, size - offset))),
        close: () => void this.pool.askForFile({action: 'close file', path}),
      };
    });
  }

  openWriter(uri: string): Promise<OpenWriter> {
    return promised(() => {
      const path = this.pathForNew(uri);
      this.pool.askForFile({action: 'open file', path});
      let size = 0;
      return {
        write: bytes =>
          promised(() => {
            this.write(path, size, bytes);
            size += bytes.length;
          }),
        close: () => this.pool.askForFileInBackground({action: 'close file', path}),
      };
    });
  }

  /**
   * `VACUUM INTO` would keep the one worker from answering the screens. So the file is copied as it is, in
   * pieces: without checkpoints it stays the same, and what is written meanwhile lies in the journal.
   */
  async snapshot(connection: SqlConnection, uri: string): Promise<void> {
    const copy = this.pathForNew(uri);
    connection.execSync('PRAGMA wal_autocheckpoint = 0');
    try {
      connection.execSync('PRAGMA wal_checkpoint(TRUNCATE)');
      await this.copyFile(connection.databasePath, copy);
    } finally {
      connection.execSync('PRAGMA wal_autocheckpoint = 1000');
    }
  }

  private async copyFile(from: string, to: string): Promise<void> {
    const size = this.pool.askForFile({action: 'open file', path: from}).size!;
    this.pool.askForFile({action: 'open file', path: to});
    try {
      for (let offset = 0; offset < size; offset += ATTACHMENT_BYTES) {
        const length = Math.min(ATTACHMENT_BYTES, size - offset);
        const {bytes} = this.pool.askForFile({action: 'read file', path: from, offset, length});
        // The header says that the file has such a journal, too. The copy needs none.
        if (offset === 0) bytes.fill(1, 18, 20);
        this.pool.askForFile({action: 'write file', path: to, offset}, bytes);
        await nextTurn();
      }
    } finally {
      this.pool.askForFile({action: 'close file', path: from});
      await this.pool.askForFileInBackground({action: 'close file', path: to});
    }
  }

  private read(path: string, start: number, total: number): Uint8Array {
    const bytes = new Uint8Array(total);
    for (let done = 0; done < total; done += ATTACHMENT_BYTES) {
      const range = {offset: start + done, length: Math.min(ATTACHMENT_BYTES, total - done)};
      bytes.set(this.pool.askForFile({action: 'read file', path, ...range}).bytes, done);
    }
    return bytes;
  }

  private write(path: string, start: number, bytes: Uint8Array): void {
    for (let done = 0; done < bytes.length; done += ATTACHMENT_BYTES) {
      const piece = bytes.subarray(done, done + ATTACHMENT_BYTES);
      this.pool.askForFile({action: 'write file', path, offset: start + done}, piece);
    }
  }

  private find(uri: string): string | undefined {
    const paths = this.paths();
    return paths.find(path => {
      const firstName = DATABASE.exec(path)?.[1];
      const link = paths.find(other => targetOf(other) === path);
      return (link ? LINK.exec(link)![1] : firstName) === nameOf(uri);
    });
  }

  /** Each takes one of the pool's few places. The live database has no "@" in its path. */
  private removeStrayJournals(): void {
    const paths = this.paths();
    for (const path of paths) {
      const ending = JOURNAL_ENDINGS.find(ending => path.endsWith(ending));
      const database = ending ? path.slice(0, -ending.length) : '';
      if (DATABASE.test(database) && !paths.includes(database)) this.removeFile(path);
    }
  }

  private paths(): string[] {
    return this.pool.askForFile({action: 'list files'}).paths!;
  }

  private removeFile(path: string): void {
    this.pool.askForFile({action: 'remove file', path});
  }
}

/** Only characters that the pool, which takes paths for URLs, leaves as they are. */
function nameOf(uri: string): string {
  return uri.replace(/^file:\/*/, '').replace(/[^\w.-]/g, '_');
}

function targetOf(link: string): string | undefined {
  const target = LINK.exec(link)?.[2];
  return target && `/${target}`;
}
