import {MAX_ENTRIES, MAX_TOTAL_BYTES} from './entries';

/** A file that the records name. */
export interface Attachment {
  /** In the archive. */
  name: string;
  size: number;
  /** When a record that names it was last changed. */
  at: string;
}

export interface Room {
  /** The most bytes that the archive may have. */
  most?: number;
  /** How many times the archive will lie on the phone. */
  times?: number;
  /** Asked on a phone that is nearly full, before photos are left out: may free as many bytes. */
  makeRoom?: (bytes: number) => Promise<void>;
}

/** Whoever enters something meanwhile needs room, too. */
const SHARE_OF_FREE = 0.9;

const ENTRY_BYTES = 512;
const PHOTO = /^(photos|receipts)\//;

/** With what the archive adds: a mark before each block, and its name twice. */
export const bytesOf = ({size}: Pick<Attachment, 'size'>) => Math.ceil(size * 1.0001) + ENTRY_BYTES;

/** How much of so many bytes the archive may have. */
export async function roomFor(
  bytes: number,
  {most = MAX_TOTAL_BYTES - 1, times = 1, makeRoom}: Room,
  freeBytes: () => Promise<number>,
): Promise<number> {
  const needed = (times * Math.min(bytes, most)) / SHARE_OF_FREE;
  if ((await freeBytes()) < needed) await makeRoom?.(needed);
  return Math.min(most, ((await freeBytes()) * SHARE_OF_FREE) / times);
}

/** The newest photos go first, and before them the few other files, without which records are lost. */
export function whatFits(files: readonly Attachment[], room: number): Set<string> {
  const rank = ({name, at}: Attachment) => (PHOTO.test(name) ? Date.parse(at) || 0 : Infinity);
  const byRank = [...files].sort((a, b) => (rank(a) === rank(b) ? 0 : rank(b) - rank(a)));
  const fitting = new Set<string>();
  for (const file of byRank) {
    // The database and the manifest are entries, too.
    if (bytesOf(file) > room || fitting.size === MAX_ENTRIES - 2) continue;
    room -= bytesOf(file);
    fitting.add(file.name);
  }
  return fitting;
}
