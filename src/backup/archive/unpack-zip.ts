/*
 * Checks the archive's whole directory first, then streams the entries out one after another
 * through writers the caller opens. For each entry, contentOf reads and decompresses lazily while
 * writeVerified pulls its chunks, counts and checksums them and passes them on in pieces. The
 * sizes declared in the directory are added up beforehand and enforced while writing, so both
 * checks are needed to bound the output. Bytes reach the writer before the checksum is known, so
 * after a rejection the caller may be left with files that must not be used.
 */
import {BackupError, readableFailure} from '#/backup/backup-error';
import {crc32} from './crc32';
import {isSafeEntryName, MAX_TOTAL_BYTES} from './entries';
import {breathe, closing, piecesOf} from './pieces';
import type {ArchiveSource, CentralEntry} from './zip-directory';
import {centralDirectory, dataOffset, readExact} from './zip-directory';
import {zipLibrary} from './zip-library';

const STORED = 0;
const DEFLATED = 8;

/**
 * Bounds each read from the source and also each piece handed to a writer.
 */
const READ_SLICE = 262_144;
/** What goes into the decompressor comes out in one chunk, up to a thousand times as large. */
const INFLATE_PIECE = 16_384;

export interface EntryWriter {
  write(bytes: Uint8Array): unknown;
  close(): void | Promise<void>;
}

/** Writes out every file of the archive, verified, and gives their names. The source stays open. */
export async function unpackZip(
  source: ArchiveSource,
  openWriter: (name: string) => EntryWriter | Promise<EntryWriter>,
  limit = MAX_TOTAL_BYTES,
): Promise<string[]> {
  // Folder entries are dropped before the checks, so their names are not judged and nothing is
  // opened for them.
  const entries = (await centralDirectory(source)).filter(({name}) => !name.endsWith('/'));
  checkEntries(entries, limit);
  for (const entry of entries) {
    // Comes before openWriter, so an entry with a damaged local header leaves no file behind.
    const start = await dataOffset(source, entry);
    await closing(await openWriter(entry.name), writer =>
      writeVerified(entry, contentOf(source, entry, start), writer).catch((thrown: unknown) => {
        // The decompressor throws errors of its own; they become a BackupError that names the
        // entry, while a full disk keeps its own message.
        const error = readableFailure(thrown);
        if (error instanceof BackupError) throw error;
        throw new BackupError(`архив повреждён: ${entry.name}`, {cause: error});
      }),
    );
  }
  return entries.map(({name}) => name);
}

/** No entry may pass its declared size, so the sum of those bounds the whole. */
function checkEntries(entries: readonly CentralEntry[], limit: number): void {
  const met = new Set<string>();
  for (const {name, method} of entries) {
    if (!isSafeEntryName(name)) throw new BackupError(`в архиве посторонний файл: ${name}`);
    if (met.has(name)) throw new BackupError(`в архиве дважды ${name}`);
    if (method !== STORED && method !== DEFLATED) {
      throw new BackupError(`неизвестное сжатие в ${name}`);
    }
    met.add(name);
  }
  if (entries.reduce((sum, {size}) => sum + size, 0) > limit) {
    throw new BackupError('архив слишком большой после распаковки');
  }
}

async function* contentOf(
  source: ArchiveSource,
  {method, compressed}: CentralEntry,
  start: number,
): AsyncGenerator<Uint8Array> {
  const inflated: Uint8Array[] = [];
  const inflate = new (zipLibrary().Inflate)(chunk => inflated.push(chunk));
  for (const slice of piecesOf(compressed, READ_SLICE)) {
    const bytes = await readExact(source, start + slice.offset, slice.length);
    if (method === STORED) {
      yield bytes;
      continue;
    }
    for (const {offset, length, isLast} of piecesOf(bytes.length, INFLATE_PIECE)) {
      // Only the last piece of the last slice ends the stream: 300,000 compressed bytes make
      // slices of 262,144 and 37,856, and the latter's third piece, of 5,088 bytes, is final.
      inflate.push(bytes.subarray(offset, offset + length), slice.isLast && isLast);
      yield* inflated.splice(0);
    }
  }
}

async function writeVerified(
  {name, size, crc}: CentralEntry,
  content: AsyncIterable<Uint8Array>,
  writer: EntryWriter,
): Promise<void> {
  let count = 0;
  let checksum = 0;
  for await (const chunk of content) {
    count += chunk.length;
    // Checked before any of the chunk is written, so the writer never gets more than the declared
    // size.
    if (count > size) throw new BackupError(`архив повреждён или слишком большой: ${name}`);
    for (const {offset, length} of piecesOf(chunk.length, READ_SLICE)) {
      const piece = chunk.subarray(offset, offset + length);
      checksum = crc32(piece, checksum);
      if (length > 0) await writer.write(piece);
      await breathe();
    }
  }
  if (count !== size) throw new BackupError(`архив повреждён: ${name} - ${count} байт из ${size}`);
  if (checksum !== crc) {
    throw new BackupError(`архив повреждён: ${name} - не сходится контрольная сумма`);
  }
}
