import type {AppVersion} from '#/content/app-version';
import {appDb, seedDeps} from '#/db/app-db';
import {onForeground} from '#/platform/app-state';
import {buildCode} from '#/platform/build-code';
import {keloClient} from '#/server/clients';
import {cleanupDownloadedApks} from '#/update/site/app-packages';
import {appChannel, isRuStoreBuild} from '#/update/store/app-store';
import {checkForUpdate} from './check';

/** A page in a browser is no installed build that a newer one could replace. */
function check(force: boolean): Promise<AppVersion | null> {
  if (buildCode() === null) return Promise.resolve(null);
  return checkForUpdate(appDb, keloClient(), seedDeps, force, appChannel());
}

export const checkNow = () => check(true);

const checkIfDue = () => void check(false);

/** At the start and at every return to the app; gives the way to stop. */
export function startUpdateChecks(): () => void {
  checkIfDue();
  if (!isRuStoreBuild()) void cleanupDownloadedApks(buildCode());
  return onForeground(checkIfDue);
}
