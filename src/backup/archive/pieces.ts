import {nextTurn} from './next-turn';

const LONGEST_WORK_MS = 15;

let restedAt = 0;

/** To be awaited between the pieces of long work: now and then it lets the screen draw. */
export async function breathe(): Promise<void> {
  if (performance.now() - restedAt < LONGEST_WORK_MS) return;
  await nextTurn();
  restedAt = performance.now();
}

/** Offset and length of each piece; nothing is one empty piece. */
export function* piecesOf(
  total: number,
  size: number,
): Generator<{offset: number; length: number; isLast: boolean}> {
  let offset = 0;
  do {
    const length = Math.min(size, total - offset);
    yield {offset, length, isLast: offset + length === total};
    offset += length;
  } while (offset < total);
}

/** Closes however the work ends; after a failure, that of closing would only hide it. */
export async function closing<Open extends {close(): void | Promise<void>}, T>(
  open: Open,
  work: (open: Open) => Promise<T>,
): Promise<T> {
  let result: T;
  try {
    result = await work(open);
  } catch (error) {
    try {
      await open.close();
    } catch {
      // Told by the first failure.
    }
    throw error;
  }
  await open.close();
  return result;
}
