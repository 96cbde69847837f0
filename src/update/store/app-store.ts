/*
 * Binds the wrapper to the app's real native module and makes completeUpdate wait until
 * whenNothingIsHeld resolves.
 */
import {ruStoreUpdateModule} from '#/platform/rustore-update';
import {whenNothingIsHeld} from '#/ui/hooks/held-screens';
import type {Channel} from '#/update/check';
import {wrapRuStore} from './api';

const store = wrapRuStore(ruStoreUpdateModule);

export const ruStoreApi = {
  ...store.ruStoreApi,
  // It ends the app, minutes after the press that began the download.
  completeUpdate: () => whenNothingIsHeld().then(store.ruStoreApi.completeUpdate),
};

let channel: Channel | undefined;

export function appChannel(): Channel {
  // Only the first call asks the module; later ones get the remembered channel.
  return (channel ??= store.nativeChannel());
}

export function isRuStoreBuild(): boolean {
  return appChannel() === 'rustore';
}
