import {Listeners} from '#/domain/waiting/listeners';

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
const listeners = new Listeners();

export const subscribePendingDelete = listeners.add;

function finish(deleting: boolean): void {
  if (!waiting) return;
  const {run, onDone, timer} = waiting;
  waiting = null;
  clearTimeout(timer);
  if (deleting) run();
  onDone();
  listeners.tell();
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
  listeners.tell();
}

export function pendingDelete(): PendingDelete | null {
  return waiting?.shown ?? null;
}

export const isBeingDeleted = (id: string): boolean => waiting?.shown.key.endsWith(id) ?? false;
