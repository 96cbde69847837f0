/*
 * Reads a zip's structure without touching the entries' content. centralDirectory finds the end
 * record near the end of the source, loads the directory it points to and turns each header into a
 * CentralEntry; dataOffset later follows an entry to its data. All reads go through readExact,
 * which turns a short or impossible read into a BackupError. The numbers in an entry are only the
 * archive's claims until the content has been unpacked and compared with them.
 */
import {BackupError} from '#/backup/backup-error';
import {MAX_ENTRIES, TOO_LARGE, TOO_MANY_ENTRIES} from './entries';
import {zipLibrary} from './zip-library';

/**
 * The sizes are those of the fixed parts; names, extra fields and comments of varying length
 * follow them.
 */
const END_RECORD = {signature: 0x06054b50, bytes: 22};
const CENTRAL_HEADER = {signature: 0x02014b50, bytes: 46};
const LOCAL_HEADER = {signature: 0x04034b50, bytes: 30};

const LONGEST_COMMENT = 0xffff;
const MAX_DIRECTORY_BYTES = 16 * 2 ** 20;
const ENCRYPTED = 1;

const DAMAGED_DIRECTORY = 'архив повреждён (каталог)';

export interface ArchiveSource {
  readonly size: number;
  read(offset: number, length: number): Uint8Array | Promise<Uint8Array>;
  close(): void | Promise<void>;
}

export interface CentralEntry {
  name: string;
  method: number;
  crc: number;
  /** Bytes of data in the archive. */
  compressed: number;
  /** Bytes after unpacking. */
  size: number;
  /**
   * Points to the local header, not to the data; dataOffset gets from one to the other.
   */
  localOffset: number;
}

export async function readExact(
  source: ArchiveSource,
  offset: number,
  length: number,
): Promise<Uint8Array> {
  // A range past the end is not even read: null has no length, so it fails the same comparison as
  // a short read.
  const bytes = offset + length <= source.size ? await source.read(offset, length) : null;
  if (bytes?.length !== length) throw new BackupError('архив оборван (не докачан?)');
  return bytes;
}

export async function centralDirectory(source: ArchiveSource): Promise<CentralEntry[]> {
  const {count, size, offset} = await endRecord(source);
  // These values mark a zip64 archive, whose real numbers stand elsewhere. Tested before the limit
  // on entries, which would otherwise answer for 0xffff.
  if (count === 0xffff || offset === 0xffffffff) throw new BackupError(TOO_LARGE);
  if (count > MAX_ENTRIES) throw new BackupError(TOO_MANY_ENTRIES);
  if (size > MAX_DIRECTORY_BYTES) throw new BackupError(DAMAGED_DIRECTORY);

  const directory = await readExact(source, offset, size);
  const entries: CentralEntry[] = [];
  for (let at = 0; entries.length < count;) {
    const nameAt = at + CENTRAL_HEADER.bytes;
    const {u16, u32} = fieldsOf(directory, at);
    // The bounds come first, since reading a field beyond the directory would throw a RangeError
    // instead.
    if (nameAt > size || u32(0) !== CENTRAL_HEADER.signature) {
      throw new BackupError(DAMAGED_DIRECTORY);
    }
    if (u16(8) & ENCRYPTED) throw new BackupError('архив зашифрован');
    entries.push({
      name: zipLibrary().strFromU8(directory.subarray(nameAt, nameAt + u16(28))),
      method: u16(10),
      crc: u32(16),
      compressed: u32(20),
      size: u32(24),
      localOffset: u32(42),
    });
    // Skips name, extra field and comment: a 12-byte name with neither of the others puts the next
    // header 58 bytes on.
    at = nameAt + u16(28) + u16(30) + u16(32);
  }
  return entries;
}

/** Where the entry's data begins: behind a header whose own lengths may differ from the directory's. */
export async function dataOffset(source: ArchiveSource, entry: CentralEntry): Promise<number> {
  const {u16, u32} = fieldsOf(await readExact(source, entry.localOffset, LOCAL_HEADER.bytes), 0);
  if (u32(0) !== LOCAL_HEADER.signature) throw new BackupError(`архив повреждён: ${entry.name}`);
  return entry.localOffset + LOCAL_HEADER.bytes + u16(26) + u16(28);
}

async function endRecord(source: ArchiveSource) {
  const length = Math.min(source.size, END_RECORD.bytes + LONGEST_COMMENT);
  const {u16, u32} = fieldsOf(await readExact(source, source.size - length, length), 0);
  // Searches backwards, as a comment may follow the record. With fewer than 22 bytes the loop
  // never runs and the source is refused.
  for (let at = length - END_RECORD.bytes; at >= 0; at--) {
    if (u32(at) === END_RECORD.signature) {
      return {count: u16(at + 10), size: u32(at + 12), offset: u32(at + 16)};
    }
  }
  throw new BackupError('это не zip или архив оборван (не докачан?)');
}

function fieldsOf(bytes: Uint8Array, start: number) {
  // The bytes may be a view into a larger buffer, so their own offset has to be passed on.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  return {
    u16: (offset: number) => view.getUint16(start + offset, true),
    u32: (offset: number) => view.getUint32(start + offset, true),
  };
}
