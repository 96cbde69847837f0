import {bytesToHex} from '@noble/hashes/utils.js';

const TIME_BYTES = 6;
const RANDOM_BYTES = 10;

/** A record id (UUID version 7): ids of different milliseconds sort by time as text. */
export function uuidv7(randomBytes: (length: number) => Uint8Array, time = Date.now()): string {
  const random = randomBytes(RANDOM_BYTES);
  if (random.length !== RANDOM_BYTES) {
    throw new RangeError('randomBytes вернул неверную длину');
  }
  const bytes = new Uint8Array(TIME_BYTES + RANDOM_BYTES);
  for (let i = 0; i < TIME_BYTES; i++) {
    // Division, not a shift: 48 bits do not fit the language's 32-bit shifts.
    bytes[i] = Math.floor(time / 256 ** (TIME_BYTES - 1 - i)) % 256;
  }
  bytes.set(random, TIME_BYTES);
  return uuidText(bytes, 7);
}

/** The first 16 bytes as a UUID of this version. */
export function uuidText(source: Uint8Array, version: number): string {
  const bytes = Uint8Array.from(source.subarray(0, 16));
  bytes[6] = (bytes[6]! & 0x0f) | (version << 4);
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  const hex = bytesToHex(bytes);
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
}
