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
