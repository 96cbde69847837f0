import {getRandomValues} from 'expo-crypto';

/** Bytes of the system's cryptographic random source. */
export function randomBytes(length: number): Uint8Array {
  // Not `getRandomBytes`: in a debug build it falls back to `Math.random`.
  return getRandomValues(new Uint8Array(length));
}
