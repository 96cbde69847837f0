import {engineMessage} from '#/db/engine-message';

/** A refusal or failure of a copy or a restore. Its Russian message is shown to the user unchanged. */
export class BackupError extends Error {
  override name = 'BackupError';
}

export const TOO_NEW = 'копия сделана более новой версией приложения - сначала обновите приложение';

const NO_ROOM = 'не удалось записать данные - проверьте, есть ли свободное место на телефоне';

/** SQLite (which in a browser knows only of an I/O error), Android and iOS. */
const FULL_DISK = /disk is full|disk I\/O error|ENOSPC|No space left|out of space|enough space/i;

/** The error as the user should get it: a full disk is told in Russian. */
export function readableFailure(error: unknown): unknown {
  const isFull =
    (error instanceof Error && error.name === 'QuotaExceededError') ||
    (!(error instanceof BackupError) && FULL_DISK.test(engineMessage(error)));
  return isFull ? new BackupError(NO_ROOM, {cause: error}) : error;
}
