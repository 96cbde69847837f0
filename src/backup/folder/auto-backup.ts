/*
 * Ties one folder runner to the app's own database, files and folder picker, and hands out its two
 * actions as plain functions.
 */
import {buildBackupZip} from '#/backup/backups';
import {appDb, seedDeps} from '#/db/app-db';
import {canPickFolder} from '#/platform/can-pick-folder';
import * as files from '#/platform/files';
import * as folders from '#/platform/user-folder';
import {FolderRunner} from './folder-runner';

export const {chooseBackupFolder, runAutoBackup} = new FolderRunner(
  appDb,
  {folders, canPickFolder, files, buildBackupZip},
  seedDeps,
);
