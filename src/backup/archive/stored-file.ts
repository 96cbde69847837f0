import type {AsyncFlateStreamHandler, ZipInputFile} from 'fflate';
import {crc32} from './crc32';
import {piecesOf} from './pieces';

const DEFLATED = 8;
const LONGEST_BLOCK = 65_535;

/** Content that is compressed already: deflate's blocks may hold it as it is, and no byte is copied. */
export class StoredFile implements ZipInputFile {
  readonly compression = DEFLATED;
  size = 0;
  crc = 0;
  ondata?: AsyncFlateStreamHandler;

  constructor(readonly filename: string) {}

  push(chunk: Uint8Array, ends: boolean): void {
    this.crc = crc32(chunk, this.crc);
    this.size += chunk.length;
    for (const {offset, length, isLast} of piecesOf(chunk.length, LONGEST_BLOCK)) {
      const isEnd = ends && isLast;
      const [low, high] = [length & 0xff, length >>> 8];
      this.ondata!(null, Uint8Array.of(Number(isEnd), low, high, ~low, ~high), false);
      this.ondata!(null, chunk.subarray(offset, offset + length) as Uint8Array<ArrayBuffer>, isEnd);
    }
  }
}
