/** How long a deleted record can be brought back. */
export const UNDO_MS = 5000;

/** What lists and the undo bar see of the deletion that waits; the key is "{kind}-{id}". */
export interface PendingDelete {
  key: string;
  label: string;
}

let waiting: {
  shown: PendingDelete;
  run: () => void;
  onDone: () => void;
  timer: ReturnType<typeof setTimeout>;
} | null = null;
const listeners = new Set<() => void>();

function notify(): void {
  for (const listener of [...listeners]) listener();
}

function finish(deleting: boolean): void {
  if (!waiting) return;
  const {run, onDone, timer} = waiting;
  waiting = null;
  clearTimeout(timer);
  if (deleting) run();
  onDone();
  notify();
}

/** Performs the deletion that waits, if there is one, now. */
export function flushPendingDelete(): void {
  finish(true);
}

export function undoPendingDelete(): void {
  finish(false);
}

/** Puts a deletion off for `delay`; `run` and `onDone` must not raise. Only one waits at a time. */
export function deleteWithUndo(
  key: string,
  label: string,
  run: () => void,
  onDone: () => void,
  delay = UNDO_MS,
): void {
  flushPendingDelete();
  waiting = {shown: {key, label}, run, onDone, timer: setTimeout(flushPendingDelete, delay)};
  notify();
}

export function pendingDelete(): PendingDelete | null {
  return waiting?.shown ?? null;
}

export function subscribePendingDelete(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}
