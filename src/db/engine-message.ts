import {messageOf} from '#/domain/error-message';

/** What each driver puts before the engine's own words. Android writes the code as one character. */
const PREFIX =
  /^(?:[^]*→ Caused by: )?(?:SQLITE_\w+: sqlite3 result code|Error code) (?:\d+|[^]): /;

/** What the database engine said: the query builder hides it in the causes of an error of its own. */
export function engineMessage(error: unknown): string {
  let innermost = error;
  while (innermost instanceof Error && innermost.cause instanceof Error)
    innermost = innermost.cause;
  return messageOf(innermost).replace(PREFIX, '');
}

const DAMAGED = /file is not a database|database disk image is malformed|malformed database schema/;

/** Whether the engine's message says that it can't read a file as a database. */
export function isDamagedFile(message: string): boolean {
  return DAMAGED.test(message);
}

export const NO_ROOM =
  'не удалось записать данные - проверьте, есть ли свободное место на телефоне';

/** SQLite (which in a browser knows only of an I/O error), the browser's file storage, Android and iOS. */
const FULL_DISK =
  /disk is full|disk I\/O error|storage quota|quota has been exceeded|ENOSPC|No space left|out of space|enough space/i;

export function isFullDisk(error: unknown): boolean {
  if (error instanceof Error && error.name === 'QuotaExceededError') return true;
  return FULL_DISK.test(engineMessage(error));
}
