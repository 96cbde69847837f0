import type {AppVersion} from '#/content/app-version';
import {appDb, seedDeps} from '#/db/app-db';
import {onForeground} from '#/platform/app-state';
import {buildCode} from '#/platform/build-code';
import {keloClient} from '#/server/clients';
import {cleanupDownloadedApks} from '#/update/site/app-packages';
import {appChannel, isRuStoreBuild} from '#/update/store/app-store';
import {checkForUpdate} from './check';

export function checkNow(): Promise<AppVersion | null> {
  return checkForUpdate(appDb, keloClient(), seedDeps, true, appChannel());
}

function checkIfDue(): void {
  void checkForUpdate(appDb, keloClient(), seedDeps, false, appChannel());
}

/** At the start and at every return to the app; gives the way to stop. */
export function startUpdateChecks(): () => void {
  checkIfDue();
  if (!isRuStoreBuild()) void cleanupDownloadedApks(buildCode());
  return onForeground(checkIfDue);
}
