import {bytesToHex, utf8ToBytes} from '@noble/hashes/utils.js';
import {BackupError} from '#/backup/backup-error';

export interface BackupCrypto {
  sha256(bytes: Uint8Array): Promise<Uint8Array>;
  random(count: number): Uint8Array;
  /** AES-256-GCM: a fresh IV of 12 bytes, the ciphertext, a tag of 16 bytes. */
  encrypt(key: Uint8Array, plain: Uint8Array, aad: Uint8Array): Promise<Uint8Array>;
  /** Fails when the tag doesn't verify. */
  decrypt(key: Uint8Array, sealed: Uint8Array, aad: Uint8Array): Promise<Uint8Array>;
}

export interface DerivedKeys {
  /** Names the user's copies on the server. */
  backupId: string;
  /** Proves the right to read or delete them. */
  auth: string;
  /** The cipher's key, which never leaves the phone. */
  enc: Uint8Array;
}

export const KEY_LENGTH = 24;

/** Crockford's base32, without the letters that are taken for digits. */
const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';
const BITS_A_CHARACTER = 5;
const WHOLE_KEY = new RegExp(`^[${ALPHABET}]{${KEY_LENGTH}}$`);

// With another label no key that a user has written down would find or open his copies.
const ID_LABEL = 'varnek-kelo-backup-id-v1:';
const AUTH_LABEL = 'varnek-kelo-backup-auth-v1:';
const CIPHER_LABEL = 'varnek-kelo-backup-enc-v1:';

export function generateRecoveryKey(crypto: Pick<BackupCrypto, 'random'>): string {
  let key = '';
  let buffer = 0;
  let bits = 0;
  for (const byte of crypto.random((KEY_LENGTH * BITS_A_CHARACTER) / 8)) {
    buffer = (buffer << 8) | byte;
    bits += 8;
    while (bits >= BITS_A_CHARACTER) {
      bits -= BITS_A_CHARACTER;
      key += ALPHABET.charAt(buffer >> bits);
      buffer &= (1 << bits) - 1;
    }
  }
  return key;
}

export function formatRecoveryKey(key: string): string {
  return key.replace(/.{4}(?=.)/g, '$&-');
}

/** The key in a typed text, or null when it is none. */
export function normalizeRecoveryKey(typed: string): string | null {
  const key = typed
    .toUpperCase()
    .replace(/[\s\-–—_.]/g, '')
    .replace(/O/g, '0')
    .replace(/[IL]/g, '1');
  return WHOLE_KEY.test(key) ? key : null;
}

/** The same for what must be one. */
export function typedKey(typed: string): string {
  const key = normalizeRecoveryKey(typed);
  if (key) return key;
  throw new BackupError(
    'Ключ - 24 символа, как его показали при включении (буквы и цифры, дефисы можно не ставить).',
  );
}

export async function deriveKeys(crypto: BackupCrypto, key: string): Promise<DerivedKeys> {
  const digest = (label: string) => crypto.sha256(utf8ToBytes(label + key));
  const [id, auth, enc] = await Promise.all([
    digest(ID_LABEL),
    digest(AUTH_LABEL),
    digest(CIPHER_LABEL),
  ]);
  return {backupId: bytesToHex(id.subarray(0, 16)), auth: bytesToHex(auth), enc};
}
