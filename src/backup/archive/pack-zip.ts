/*
 * Streams entries into one ZIP archive without holding the whole of it in memory. `packZip` checks
 * the names and hands each entry to `ArchiveStream`, which feeds it piece by piece to the ZIP
 * library. The library answers through a callback that can't be awaited, so its output is queued
 * and passed to `onData` after each chunk. Entries are written strictly one at a time.
 */
import type {ZipDeflate} from 'fflate';
import {BackupError} from '#/backup/backup-error';
import {
  isSafeEntryName,
  MAX_ENTRIES,
  MAX_TOTAL_BYTES,
  TOO_LARGE,
  TOO_MANY_ENTRIES,
} from './entries';
import {breathe, piecesOf} from './pieces';
import {StoredFile} from './stored-file';
import {zipLibrary} from './zip-library';

/** More at once holds the screen of a slow phone. */
const DEFLATE_PIECE = 65_536;

export interface PackEntry {
  name: string;
  /** Started only when the entry is written. */
  chunks(): Iterable<Uint8Array> | AsyncIterable<Uint8Array>;
  /** False for what is compressed already. */
  deflate?: boolean;
}

type OnData = (chunk: Uint8Array) => unknown;

/** Writes the entries as one ZIP stream, and refuses to write one that `unpackZip` would refuse. */
export async function packZip(
  entries: readonly PackEntry[],
  onData: OnData,
  limit = MAX_TOTAL_BYTES,
): Promise<void> {
  if (entries.length > MAX_ENTRIES) throw new BackupError(TOO_MANY_ENTRIES);
  const archive = new ArchiveStream(onData, limit);
  for (const entry of entries) {
    if (!isSafeEntryName(entry.name)) {
      throw new BackupError(`недопустимое имя в архиве: ${entry.name}`);
    }
    await archive.add(entry);
  }
  await archive.end();
}

class ArchiveStream {
  private readonly produced: Uint8Array[] = [];
  private failure: Error | null = null;
  private contentBytes = 0;
  private archiveBytes = 0;

  /**
   * Keeps the first error only; `handOn` throws it where the caller can catch it.
   */
  private readonly zip = new (zipLibrary().Zip)((error, chunk) => {
    if (error) this.failure ??= error;
    else this.produced.push(chunk);
  });

  constructor(
    private readonly onData: OnData,
    private readonly limit: number,
  ) {}

  async add(entry: PackEntry): Promise<void> {
    const file = entry.deflate
      ? new (zipLibrary().ZipDeflate)(entry.name, {level: 6})
      : new StoredFile(entry.name);
    // The file has to be added before its first push, as this connects its output to the archive.
    this.zip.add(file);
    // One chunk is held back: the last one must go with the end flag.
    let held: Uint8Array | undefined;
    for await (const chunk of entry.chunks()) {
      if (held) await this.push(file, held, false);
      held = chunk;
    }
    // With chunks A and B, A goes out when B arrives, and B goes here with the end flag. An entry
    // without chunks still ends, with an empty one.
    await this.push(file, held ?? new Uint8Array(), true);
  }

  async end(): Promise<void> {
    this.zip.end();
    await this.handOn();
  }

  private async push(
    file: ZipDeflate | StoredFile,
    chunk: Uint8Array,
    ends: boolean,
  ): Promise<void> {
    this.contentBytes += chunk.length;
    // Content is counted before compression, and reaching the limit exactly is already too much.
    if (this.contentBytes >= this.limit) throw new BackupError(TOO_LARGE);
    const piece = file instanceof StoredFile ? chunk.length : DEFLATE_PIECE;
    // A chunk of 524,288 bytes is deflated in 8 pieces, and just the last piece of the last chunk
    // ends the entry.
    for (const {offset, length, isLast} of piecesOf(chunk.length, piece)) {
      file.push(chunk.subarray(offset, offset + length), ends && isLast);
      await breathe();
    }
    await this.handOn();
  }

  private async handOn(): Promise<void> {
    if (this.failure) throw this.failure;
    // `splice(0)` empties the queue as it takes the chunks, so none is written twice.
    for (const chunk of this.produced.splice(0)) {
      this.archiveBytes += chunk.length;
      if (this.archiveBytes >= this.limit) throw new BackupError(TOO_LARGE);
      await this.onData(chunk);
    }
  }
}
