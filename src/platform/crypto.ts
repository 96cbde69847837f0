import {
  aesDecryptAsync,
  aesEncryptAsync,
  AESEncryptionKey,
  AESSealedData,
  CryptoDigestAlgorithm,
  digest,
} from 'expo-crypto';

export {randomBytes as random} from './random';

const IV_BYTES = 12;
const TAG_BYTES = 16;

export async function sha256(bytes: Uint8Array): Promise<Uint8Array> {
  return new Uint8Array(await digest(CryptoDigestAlgorithm.SHA256, bytes as BufferSource));
}

/** AES-GCM: a fresh IV of 12 bytes, the ciphertext, a tag of 16 bytes. */
export async function encrypt(
  key: Uint8Array,
  plain: Uint8Array,
  additionalData: Uint8Array,
): Promise<Uint8Array> {
  const sealed = await aesEncryptAsync(plain, await AESEncryptionKey.import(key), {additionalData});
  return sealed.combined();
}

export async function decrypt(
  key: Uint8Array,
  sealed: Uint8Array,
  additionalData: Uint8Array,
): Promise<Uint8Array> {
  const plain = await aesDecryptAsync(
    AESSealedData.fromCombined(sealed),
    await AESEncryptionKey.import(key),
    {additionalData},
  );
  // Up to Android 8.1 as many zeros follow as the tag has bytes.
  return plain.subarray(0, sealed.length - IV_BYTES - TAG_BYTES);
}
