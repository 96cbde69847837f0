/*
 * Makes random values from Node's cryptographic source, and digests.
 */
import {createHash, randomBytes, randomInt} from 'node:crypto';

export function randomHex(digits: number): string {
  // Two digits come from one byte, so the number of digits must be even.
  return randomBytes(digits / 2).toString('hex');
}

export function randomDigits(length: number): string {
  // Padding keeps leading zeros: with length 4, a drawn 42 becomes '0042'.
  return String(randomInt(10 ** length)).padStart(length, '0');
}

export function randomText(alphabet: string, length: number): string {
  return Array.from({length}, () => alphabet[randomInt(alphabet.length)]).join('');
}

/** SHA-256, in hexadecimal digits. */
export function digestOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}
