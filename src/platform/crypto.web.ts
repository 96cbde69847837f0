/**
 * Gives random bytes, SHA-256 and AES-GCM through the browser's Web Crypto. Sealed bytes are the
 * IV, the ciphertext and the tag in one array, and decrypt cuts them where encrypt joined them.
 */
const IV_BYTES = 12;

type Bytes = Uint8Array<ArrayBuffer>;

export function random(count: number): Uint8Array {
  return crypto.getRandomValues(new Uint8Array(count));
}

export async function sha256(bytes: Uint8Array): Promise<Uint8Array> {
  return new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as Bytes));
}

export async function encrypt(
  key: Uint8Array,
  plain: Uint8Array,
  additionalData: Uint8Array,
): Promise<Uint8Array> {
  // GCM breaks when an IV repeats under the same key, so each call draws a new one.
  const iv = random(IV_BYTES);
  const withTag = await aesGcm('encrypt', key, iv, plain, additionalData);
  const sealed = new Uint8Array(IV_BYTES + withTag.length);
  sealed.set(iv);
  sealed.set(withTag, IV_BYTES);
  return sealed;
}

export function decrypt(
  key: Uint8Array,
  sealed: Uint8Array,
  additionalData: Uint8Array,
): Promise<Uint8Array> {
  const iv = sealed.subarray(0, IV_BYTES);
  return aesGcm('decrypt', key, iv, sealed.subarray(IV_BYTES), additionalData);
}

async function aesGcm(
  way: 'encrypt' | 'decrypt',
  key: Uint8Array,
  iv: Uint8Array,
  content: Uint8Array,
  additionalData: Uint8Array,
): Promise<Uint8Array> {
  // Without a tagLength the tag has 16 bytes, so 5 plain bytes are sealed into 12 + 5 + 16 = 33.
  const cipher = {name: 'AES-GCM', iv: iv as Bytes, additionalData: additionalData as Bytes};
  const imported = await crypto.subtle.importKey('raw', key as Bytes, cipher.name, false, [way]);
  return new Uint8Array(await crypto.subtle[way](cipher, imported, content as Bytes));
}
