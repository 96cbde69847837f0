import {bytesToHex} from '@noble/hashes/utils.js';
import {withKeptValues} from './kept-values.web';

// Browsers have no key store that answers at once; this one is as private as the database beside it.
const KEYS = ['keys', 'keys'] as const;

/** Keys lay in `localStorage` before, which is written seconds late: a killed browser lost them. */
const EARLIER_PREFIX = 'key.';

const keys = new Map<string, string>();
let failure: Error | null = new Error('The keys have not been read yet.');

/** Reads the key or makes it, so that it is on the disk before anything is sealed with it. */
export async function findKey({name, bytes}: {name: string; bytes: number}): Promise<void> {
  try {
    const kept = (await withKeptValues(KEYS, 'readonly', store => store.get(name))) as unknown;
    if (typeof kept === 'string') keys.set(name, kept);
    else {
      const made = () => bytesToHex(crypto.getRandomValues(new Uint8Array(bytes)));
      await writeKey(name, localStorage.getItem(EARLIER_PREFIX + name) ?? made());
    }
    failure = null;
  } catch (error) {
    failure = error as Error;
  }
}

export function readKey(name: string): string | null {
  if (failure) throw failure;
  return keys.get(name) ?? null;
}

export async function writeKey(name: string, value: string): Promise<void> {
  await withKeptValues(KEYS, 'readwrite', store => store.put(value, name));
  keys.set(name, value);
}
