import type {Sqlite3Static} from '@sqlite.org/sqlite-wasm';

type Method = (...values: (number | bigint)[]) => number;

/** Where the methods stand in SQLite's structures `sqlite3_vfs` and `sqlite3_io_methods`, in words. */
const VFS = {szOsFile: 1, xOpen: 6};
const IO = {xClose: 1, xRead: 2, xWrite: 3, xSync: 5, xFileSize: 6};
const WORD = 4;

/** SQLite itself never writes more at once, and a VFS may rely on that. */
const LARGEST_PAGE = 65_536;

/**
 * A database's file as bytes, through the interface by which SQLite itself reaches it: the pool's
 * own export holds the whole file in memory, and its import awaits, which the worker never does.
 */
export class VfsFile {
  private readonly file: number;
  /** The VFS may keep the name as long as the file is open. */
  private readonly name: number;

  /** Makes the file when it is missing. */
  constructor(
    private readonly sqlite3: Sqlite3Static,
    vfsName: string,
    path: string,
  ) {
    const {capi, wasm} = sqlite3;
    const vfs = Number(capi.sqlite3_vfs_find(vfsName));
    // A name ends in an empty list of parameters.
    this.name = Number(wasm.allocFromTypedArray(new TextEncoder().encode(`${path}\0\0\0`)));
    this.file = Number(wasm.alloc(this.word(vfs, VFS.szOsFile)));
    const flags = capi.SQLITE_OPEN_MAIN_DB | capi.SQLITE_OPEN_READWRITE | capi.SQLITE_OPEN_CREATE;
    try {
      this.withMemory(WORD, granted =>
        this.check(this.method(vfs, VFS.xOpen)(vfs, this.name, this.file, flags, granted)),
      );
    } catch (error) {
      this.free();
      throw error;
    }
  }

  size(): number {
    return this.withMemory(2 * WORD, size => {
      this.call(IO.xFileSize, size);
      return Number(this.view().getBigInt64(size, true));
    });
  }

  read(offset: number, length: number): Uint8Array {
    return this.withMemory(length, bytes => {
      this.call(IO.xRead, bytes, length, BigInt(offset));
      return this.sqlite3.wasm.heap8u().slice(bytes, bytes + length);
    });
  }

  write(offset: number, content: Uint8Array): void {
    this.withMemory(content.length, bytes => {
      this.sqlite3.wasm.heap8u().set(content, bytes);
      for (let done = 0; done < content.length; done += LARGEST_PAGE) {
        const length = Math.min(LARGEST_PAGE, content.length - done);
        this.call(IO.xWrite, bytes + done, length, BigInt(offset + done));
      }
    });
    // Left to the end, the disk would keep the worker from answering for a quarter of a second.
    this.call(IO.xSync, this.sqlite3.capi.SQLITE_SYNC_NORMAL);
  }

  close(): void {
    try {
      this.call(IO.xClose);
    } finally {
      this.free();
    }
  }

  private call(method: number, ...values: Parameters<Method>): void {
    this.check(this.method(this.word(this.file, 0), method)(this.file, ...values));
  }

  private method(structure: number, index: number): Method {
    return this.sqlite3.wasm.functionEntry(this.word(structure, index)) as Method;
  }

  private word(structure: number, index: number): number {
    return this.view().getUint32(structure + index * WORD, true);
  }

  private view(): DataView {
    return new DataView(this.sqlite3.wasm.heap8u().buffer);
  }

  private check(code: number): void {
    if (code !== 0) throw new Error(this.sqlite3.capi.sqlite3_errstr(code));
  }

  private withMemory<T>(bytes: number, work: (address: number) => T): T {
    const address = this.sqlite3.wasm.alloc(Math.max(1, bytes));
    try {
      return work(Number(address));
    } finally {
      this.sqlite3.wasm.dealloc(address);
    }
  }

  private free(): void {
    for (const address of [this.file, this.name]) this.sqlite3.wasm.dealloc(address);
  }
}
