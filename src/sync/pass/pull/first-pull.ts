import type {Database} from '#/db/database';
import {readTeamState} from '#/sync/capture/state';

const percents = new WeakMap<Database, number>();
const listeners = new Set<() => void>();

export function onFirstPull(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Of all that is to come, how much is here; null while nothing is known of it. */
export function firstPullPercent(db: Database): number | null {
  return percents.get(db) ?? null;
}

export function noteFirstPull(db: Database, part: number | null): void {
  const percent = part === null ? null : Math.floor(part * 100);
  if (percent === firstPullPercent(db)) return;
  if (percent === null) percents.delete(db);
  else percents.set(db, percent);
  for (const listener of [...listeners]) listener();
}

export interface FirstPull {
  text: string;
  /** It goes on by itself, and at once if the user asks. */
  isBrokenOff: boolean;
}

/** What home says of the books of an account that a device has yet to get; null once it has them. */
export function firstPullView(db: Database, percent: number | null): FirstPull | null {
  const {space_confirmed, cursor, last_error} = readTeamState(db);
  if (!space_confirmed || cursor > 0) return null;
  if (last_error !== null) {
    const text = 'Связь прервалась - загрузка продолжится сама. Ничего заводить заново не нужно.';
    return {text, isBrokenOff: true};
  }
  if (percent === null) return null;
  const text = `Загружено ${percent} %. Ничего заводить заново не нужно, фото придут следом.`;
  return {text, isBrokenOff: false};
}
