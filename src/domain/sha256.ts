import {sha256} from '@noble/hashes/sha2.js';
import {bytesToHex, utf8ToBytes} from '@noble/hashes/utils.js';

/** 64 lower-case hexadecimal digits; a text counts as its UTF-8. */
export function sha256Hex(content: string | Uint8Array): string {
  return bytesToHex(sha256(typeof content === 'string' ? utf8ToBytes(content) : content));
}

/** The same for what is too large to be held at once. */
export function sha256InPieces(): {add(piece: Uint8Array): void; hex(): string} {
  const hash = sha256.create();
  return {add: piece => void hash.update(piece), hex: () => bytesToHex(hash.digest())};
}
