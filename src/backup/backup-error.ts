import {isFullDisk, NO_ROOM} from '#/db/engine-message';

/** A refusal or failure of a copy or a restore. Its Russian message is shown to the user unchanged. */
export class BackupError extends Error {
  override name = 'BackupError';
}

export const TOO_NEW = 'копия сделана более новой версией приложения - сначала обновите приложение';

/** The error as the user should get it: a full disk is told in Russian. */
export function readableFailure(error: unknown): unknown {
  const isFull = !(error instanceof BackupError) && isFullDisk(error);
  return isFull ? new BackupError(NO_ROOM, {cause: error}) : error;
}
