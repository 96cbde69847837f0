/*
 * Builds one CloudRunner over the database and the platform services and hands out its methods as
 * plain functions. Downloads use the same services but queue in a chain of their own, so they
 * don't wait for an upload.
 */
import {buildBackupZip, openBackupZip} from '#/backup/backups';
import {appDb, seedDeps} from '#/db/app-db';
import {SerialChain} from '#/domain/waiting/serial-chain';
import * as crypto from '#/platform/crypto';
import * as files from '#/platform/files';
import {isOnWifi} from '#/platform/network-kind';
import {keloClient} from '#/server/clients';
import {cloudApi} from './cloud-api';
import {CloudRunner} from './cloud-runner';
import {fetchCloudCopy} from './download';
import type {OnProgress} from './transfer';

const services = {
  api: cloudApi(keloClient()),
  crypto,
  files,
  isOnWifi,
  buildBackupZip,
  openBackupZip,
};

/**
 * Taking the methods off the instance works because the runner declares them as arrow-function
 * properties, which keep their `this`.
 */
export const {
  abandonUpload,
  acceptConsent,
  cloudEnabled,
  disableCloud,
  enableCloud,
  enableWithKey,
  forgetCloudLocal,
  keySaved,
  keyToSave,
  needsReconsent,
  rememberRestoredKey,
  runCloudBackup,
} = new CloudRunner(appDb, services, seedDeps);

/** They all write the same file. */
const downloads = new SerialChain();

export function downloadCloudBackup(typedKey: string, onProgress?: OnProgress) {
  return downloads.run(() => fetchCloudCopy(services, typedKey, onProgress));
}
