import {gcm} from '@noble/ciphers/aes.js';
import {
  bytesToHex,
  bytesToUtf8,
  concatBytes,
  hexToBytes,
  utf8ToBytes,
} from '@noble/ciphers/utils.js';
import {CIPHER_KEY} from './cipher-key';

const NONCE_BYTES = 12;
const SEALED = 'aes-gcm:';

/** The device's protected storage. */
export interface KeyStore {
  /** Null only when no such key is kept; a store that can't be read right now raises. */
  readKey: (name: string) => string | null;
  writeKey: (name: string, value: string) => void;
}

interface Source {
  store: KeyStore;
  randomBytes: (count: number) => Uint8Array;
}

let source: Source | null = null;
let cipherKey: Uint8Array | null = null;
/** Secrets are read at every request: one warning each is enough. */
const warned = new Set<string>();

/** Start-up names the key store before anything reads a secret setting. */
export function setKeyStore(store: KeyStore, randomBytes: Source['randomBytes']): void {
  source = {store, randomBytes};
  cipherKey = null;
  warned.clear();
}

/** The text under which a secret is stored; bound to the setting's name, so rows can't be swapped. */
export function sealSecret(setting: string, value: string): string {
  const key = keptKey() ?? newKey();
  const nonce = keySource().randomBytes(NONCE_BYTES);
  const sealed = gcm(key, nonce, utf8ToBytes(setting)).encrypt(utf8ToBytes(value));
  return SEALED + bytesToHex(concatBytes(nonce, sealed));
}

/** The secret, or null when its key is gone or out of reach: the books must open without it. */
export function openSecret(setting: string, stored: string): string | null {
  if (!stored.startsWith(SEALED)) return stored;
  keySource();
  try {
    const key = keptKey();
    if (!key) throw new Error('Its key is gone');
    const bytes = hexToBytes(stored.slice(SEALED.length));
    const cipher = gcm(key, bytes.subarray(0, NONCE_BYTES), utf8ToBytes(setting));
    return bytesToUtf8(cipher.decrypt(bytes.subarray(NONCE_BYTES)));
  } catch (error) {
    if (!warned.has(setting)) console.warn(`Setting ${setting} can't be decrypted`, error);
    warned.add(setting);
    return null;
  }
}

function keySource(): Source {
  if (!source) throw new Error('setKeyStore must run before a secret setting is used');
  return source;
}

function keptKey(): Uint8Array | null {
  if (!cipherKey) {
    const kept = keySource().store.readKey(CIPHER_KEY.name);
    cipherKey = kept === null ? null : hexToBytes(kept);
  }
  return cipherKey;
}

function newKey(): Uint8Array {
  const {store, randomBytes} = keySource();
  const key = randomBytes(CIPHER_KEY.bytes);
  store.writeKey(CIPHER_KEY.name, bytesToHex(key));
  cipherKey = key;
  return key;
}
