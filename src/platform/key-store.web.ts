// Browsers have no key store that answers at once; this one is as private as the database beside it.
const PREFIX = 'key.';

export function readKey(name: string): string | null {
  return localStorage.getItem(PREFIX + name);
}

export function writeKey(name: string, value: string): void {
  localStorage.setItem(PREFIX + name, value);
}
