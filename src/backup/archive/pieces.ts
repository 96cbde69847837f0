import {nextTurn} from '#/platform/next-turn';
import type {OpenWriter} from '#/platform/open-files';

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

const WRITE_BYTES = 524_288;

/** Makes few large writes of many small ones: in a browser each is a trip to another process. */
export function gathering(writer: OpenWriter): OpenWriter {
  let held: Uint8Array[] = [];
  let size = 0;
  const flush = async () => {
    const whole = new Uint8Array(size);
    let offset = 0;
    for (const piece of held) {
      whole.set(piece, offset);
      offset += piece.length;
    }
    held = [];
    size = 0;
    if (whole.length > 0) await writer.write(whole);
  };
  return {
    async write(bytes) {
      held.push(bytes);
      size += bytes.length;
      if (size >= WRITE_BYTES) await flush();
    },
    close: () => closing(writer, flush),
  };
}
