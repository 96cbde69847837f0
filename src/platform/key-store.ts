/*
 * Reads and writes named texts in the device's secure store, synchronously.
 */
import {getItem, setItem} from 'expo-secure-store';

export function readKey(name: string): string | null {
  return getItem(name);
}

export function writeKey(name: string, value: string): void {
  setItem(name, value);
}
