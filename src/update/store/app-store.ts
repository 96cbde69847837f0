import {ruStoreUpdateModule} from '#/platform/rustore-update';
import type {Channel} from '#/update/check';
import {wrapRuStore} from './api';

export const {ruStoreApi, nativeChannel} = wrapRuStore(ruStoreUpdateModule);

let channel: Channel | undefined;

export function appChannel(): Channel {
  return (channel ??= nativeChannel());
}

export function isRuStoreBuild(): boolean {
  return appChannel() === 'rustore';
}
