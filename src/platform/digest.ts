import {CryptoDigestAlgorithm, digest} from 'expo-crypto';

/** By the system's own code: the script would take seconds over a photo. */
export function sha256Digest(bytes: Uint8Array): Promise<ArrayBuffer> {
  return digest(CryptoDigestAlgorithm.SHA256, bytes as Uint8Array<ArrayBuffer>);
}
