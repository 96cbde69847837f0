import {getRandomBytes} from 'expo-crypto';

/** Bytes of the system's cryptographic random source. */
export function randomBytes(length: number): Uint8Array {
  return getRandomBytes(length);
}
