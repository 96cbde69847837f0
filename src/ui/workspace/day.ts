import {toIsoDate} from '#/domain';
import {onForeground} from '#/platform/app-state';

const LOOK_EVERY_MS = 60_000;

export function currentDay(): string {
  return toIsoDate(new Date());
}

/** Calls back often enough to notice a new day. A timer set for midnight would sleep with a laptop. */
export function watchDay(look: () => void): () => void {
  const timer = setInterval(look, LOOK_EVERY_MS);
  const stopWatching = onForeground(look);
  return () => {
    clearInterval(timer);
    stopWatching();
  };
}
