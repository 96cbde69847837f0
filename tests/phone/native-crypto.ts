/*
 * Does with Node's crypto what the app asks of the phone's module: AES-256-GCM and SHA-256.
 * Encrypting gives one block of IV, ciphertext and tag, and decrypting cuts it at the same lengths
 * from both ends.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  randomBytes,
  randomFillSync,
} from 'node:crypto';

const CIPHER = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;

class EncryptionKey {
  constructor(readonly bytes: Uint8Array) {}
  static import = (bytes: Uint8Array) => Promise.resolve(new EncryptionKey(bytes));
}

class SealedData {
  constructor(readonly bytes: Uint8Array) {}
  static fromCombined = (bytes: Uint8Array) => new SealedData(bytes);
  combined = () => Promise.resolve(this.bytes);
}

interface Options {
  additionalData: Uint8Array;
}

const joined = (parts: Uint8Array[]) => new Uint8Array(Buffer.concat(parts));

/** What expo-crypto asks of Android 8.1. */
export const nativeCipher = {
  EncryptionKey,
  SealedData,
  encryptAsync(plain: Uint8Array, key: EncryptionKey, {additionalData}: Options) {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv(CIPHER, key.bytes, iv).setAAD(additionalData);
    // The order matters: the tag exists only after `final`. 5 bytes of text become 12 + 5 + 16 =
    // 33.
    const parts = [iv, cipher.update(plain), cipher.final(), cipher.getAuthTag()];
    return Promise.resolve(new SealedData(joined(parts)));
  },
  /** Up to that version the cipher asks for room for the tag too, and all of the room is returned. */
  decryptAsync({bytes}: SealedData, key: EncryptionKey, {additionalData}: Options) {
    const cipher = createDecipheriv(CIPHER, key.bytes, bytes.subarray(0, IV_BYTES));
    cipher.setAAD(additionalData).setAuthTag(bytes.subarray(-TAG_BYTES));
    const plain = cipher.update(bytes.subarray(IV_BYTES, -TAG_BYTES));
    // `final` throws if the key, the additional data or the tag does not fit. Otherwise 5 bytes of
    // text come back as 21, the last 16 being zeros.
    return Promise.resolve(joined([plain, cipher.final(), new Uint8Array(TAG_BYTES)]));
  },
};

export const nativeCrypto = {
  getRandomValues: randomFillSync,
  digest(_algorithm: 'SHA-256', output: Uint8Array, content: Uint8Array) {
    // Fills the caller's array, which needs room for 32 bytes, or `set` throws.
    output.set(createHash('sha256').update(content).digest());
  },
};
