import {attachmentsIn} from '#/backup/archive/attachments';
import {DB_ENTRY} from '#/backup/archive/entries';
import type {PickedBackup} from '#/backup/archive/open';
import {checkComplete} from '#/backup/archive/open';
import {BackupError} from '#/backup/backup-error';
import {clearPendingUpload} from '#/backup/cloud/cloud-settings';
import type {BackupDevice} from '#/backup/device';
import {clearUp} from '#/backup/device';
import {forgetDeliveries} from '#/backup/due';
import {sqlRunner} from '#/backup/sql-runner';
import {queryHandle} from '#/db/database';
import {HeldFiles} from './held-files';
import {finishMovingIn, moveIn} from './move-in';
import {checkResettable, emptyBooks} from './reset-all-data';
import type {RestoreResult} from './restore-from-copy';
import {checkCopy, restoreFromCopy} from './restore-from-copy';
import {SafetyCopy} from './safety-copy';

export const NOT_OPEN = 'копия больше не открыта - выберите её ещё раз';

/** Makes every refusal it can, and then brings the copy's files in; the books stay as they are. */
export async function prepareRestore(device: BackupDevice, {manifest, dir}: PickedBackup) {
  const {connection, files, databases} = device;
  const database = files.fileIn(dir, DB_ENTRY);
  // The system may have cleared the cache while the user was deciding.
  if (!databases.exists(database)) throw new BackupError(NOT_OPEN);
  const attachments = attachmentsIn(files, dir);
  checkComplete(manifest, attachments.length);
  checkCopy(sqlRunner(connection), databases.pathOf(database));
  await finishMovingIn(files);
  try {
    await moveIn(files, dir, attachments);
  } finally {
    await clearUp(() => finishMovingIn(files));
  }
}

// The three below never wait: no record can fall between the safety copy and the transaction.
// They change every row of the books, and so use no connection but the one that `replacing` gives.

export function replaceWithCopy(
  device: BackupDevice,
  {manifest, dir}: PickedBackup,
): RestoreResult {
  const {files, databases, deps} = device;
  const path = databases.pathOf(files.fileIn(dir, DB_ENTRY));
  return replacing(device, ({db, connection}, safety, held) => {
    safety.take();
    const runner = sqlRunner(connection);
    return restoreFromCopy(runner, path, manifest.document_uri, files.documents, () => {
      forgetDeliveries(db, deps);
      clearPendingUpload(db, deps);
      held.noteAll();
      safety.confirm();
    });
  });
}

export function replaceWithSafetyCopy(device: BackupDevice): RestoreResult {
  const {files, databases, deps} = device;
  return replacing(device, ({db, connection}, safety, held) => {
    const uri = safety.find();
    if (!uri) throw new BackupError('нет сохранённых данных до восстановления');
    const {documents} = files;
    const runner = sqlRunner(connection);
    const useUp = () => {
      clearPendingUpload(db, deps);
      held.noteAll();
      safety.useUp();
    };
    const path = databases.pathOf(uri);
    return restoreFromCopy(runner, path, documents, documents, useUp);
  });
}

export function wipeBooks(device: BackupDevice): void {
  checkResettable(device.db);
  replacing(device, ({db, connection}, safety, held) => {
    safety.take();
    db.transaction(tx => {
      emptyBooks(tx, sqlRunner(connection));
      held.noteAll();
      safety.confirm();
    });
  });
}

function replacing<T>(
  device: BackupDevice,
  replace: (own: Pick<BackupDevice, 'db' | 'connection'>, safety: SafetyCopy, held: HeldFiles) => T,
): T {
  return device.connection.withoutRowEvents(connection => {
    const own = {...device, connection, db: queryHandle(connection)};
    const safety = new SafetyCopy(own);
    try {
      return replace(own, safety, new HeldFiles(own));
    } finally {
      // The journal has grown to the size of the books, and the verdict must be on the disk first.
      void clearUp(() => connection.execSync('PRAGMA main.wal_checkpoint(TRUNCATE)'));
      void clearUp(() => safety.settle());
    }
  });
}
