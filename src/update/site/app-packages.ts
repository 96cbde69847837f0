import * as digest from '#/platform/digest';
import * as files from '#/platform/files';
import * as installer from '#/platform/installer';
import {whenNothingIsHeld} from '#/ui/hooks/held-screens';
import {Packages} from './packages';

export const {cleanupDownloadedApks, downloadAndInstall, isDownloading, subscribeProgress} =
  new Packages({
    ...files,
    ...installer,
    ...digest,
    // The new build ends the app, minutes after the press that began the download.
    requestInstaller: uri => whenNothingIsHeld().then(() => installer.requestInstaller(uri)),
  });
