import {CloudRunner} from '#/backup/cloud/cloud-runner';
import {cloudApi} from '#/backup/cloud/cloud-api';
import {fetchCloudCopy} from '#/backup/cloud/download';
import {getSetting, setSetting} from '#/db/settings';
import {createObject} from '#/ledger/objects/objects';
import * as crypto from '#/platform/crypto.web';
import {testPhone} from '../server/phone';
import type {testStandIn} from '../server/stand-in';
import {BackupPhone} from './phone';

/** A phone that can send its copies to the server, and get one from there. */
export async function cloudPhone(standIn: ReturnType<typeof testStandIn>) {
  const phone = new BackupPhone();
  // An object, so that a test can switch wifi off later and the next question sees it.
  const network = {wifi: true};
  const api = cloudApi((await testPhone(standIn)).client);
  // Built anew for each use, because a restart of the phone replaces its keeper and device.
  const services = () => ({
    ...phone.keeper,
    api,
    crypto,
    files: phone.device.files,
    isOnWifi: () => Promise.resolve(network.wifi),
  });
  // Each call makes another runner over the phone's current books, as a new start of the app
  // would.
  const startApp = () => new CloudRunner(phone.db, services(), phone.deps);
  const cloud = startApp();
  const fetchCopy = (typed: string) => fetchCloudCopy(services(), typed);

  return {
    phone,
    network,
    cloud,
    startApp,
    fetchCopy,
    get: (setting: string) => getSetting(phone.db, setting) ?? '',
    set: (setting: string, value: string) => setSetting(phone.db, setting, value, phone.deps),
    addObject: (name: string) => createObject(phone.db, {name}, phone.deps),
    objects: () =>
      phone.sql.all<{name: string}>('SELECT name FROM objects ORDER BY rowid').map(row => row.name),
    /** As the restore screen does. */
    restoreBy: async (typed: string) => {
      // The key is remembered only after the restore has succeeded; a failed one throws before
      // that.
      const {picked, key} = await fetchCopy(typed);
      await phone.keeper.restoreBackup(picked);
      cloud.rememberRestoredKey(key);
    },
  };
}
