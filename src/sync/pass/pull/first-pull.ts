import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {objects} from '#/db/schema/ledger';
import {Listeners} from '#/domain/waiting/listeners';
import {hasPulled, readTeamState} from '#/sync/capture/state';

/** Of the account's books: how many percent are here, or that the server has yet to say whether it has any. */
type Progress = number | 'sought';

const known = new WeakMap<Database, Progress>();
const listeners = new Listeners();

export const onFirstPull = listeners.add;

/** Null while no books are known to be on their way. */
export function firstPullProgress(db: Database): Progress | null {
  return known.get(db) ?? null;
}

function note(db: Database, progress: Progress | null): void {
  if (progress === firstPullProgress(db)) return;
  if (progress === null) known.delete(db);
  else known.set(db, progress);
  listeners.tell();
}

export function noteFirstPull(db: Database, part: number | null): void {
  note(db, part === null ? null : Math.floor(part * 100));
}

/** For a new sign-in: an empty phone may have books to get. */
export function seekBooks(db: Database): void {
  note(db, hasLive(db, objects) ? null : 'sought');
}

export interface FirstPull {
  title: string;
  text: string;
  /** It goes on by itself, and at once if the user asks. */
  isBrokenOff: boolean;
}

const LOADING = 'Ваши записи загружаются';
/** The warehouse and what has no object lie on their device only. */
const NOT_AGAIN = 'Записи по объектам заводить заново не нужно';

/** What home says of the books of an account that a device has yet to get; null once it has them. */
export function firstPullView(db: Database, progress: Progress | null): FirstPull | null {
  const {space_confirmed, cursor, last_error} = readTeamState(db);
  if (cursor > 0) return null;
  const isAwaited = progress !== null || !(hasPulled(db) || hasLive(db, objects));
  if (space_confirmed && last_error !== null && isAwaited) {
    const text = `Связь прервалась - загрузка продолжится сама. ${NOT_AGAIN}.`;
    return {title: LOADING, text, isBrokenOff: true};
  }
  if (progress === null) return null;
  if (progress === 'sought') {
    const text = 'Если они есть в аккаунте, придут сюда сами. Пока ничего не заводите заново.';
    return {title: 'Ищу ваши записи', text, isBrokenOff: false};
  }
  const text = `Загружено ${progress} %. ${NOT_AGAIN}, фото придут следом.`;
  return {title: LOADING, text, isBrokenOff: false};
}
