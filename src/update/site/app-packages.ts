import * as digest from '#/platform/digest';
import * as files from '#/platform/files';
import * as installer from '#/platform/installer';
import {Packages} from './packages';

export const {cleanupDownloadedApks, downloadAndInstall, isDownloading, subscribeProgress} =
  new Packages({...files, ...installer, ...digest});
