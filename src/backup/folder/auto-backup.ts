import {buildBackupZip, markBackupDone} from '#/backup/backups';
import {appDb, seedDeps} from '#/db/app-db';
import * as files from '#/platform/files';
import * as folders from '#/platform/user-folder';
import {FolderRunner} from './folder-runner';

export const {chooseBackupFolder, runAutoBackup} = new FolderRunner(
  appDb,
  {folders, files, buildBackupZip, markBackupDone},
  seedDeps,
);
