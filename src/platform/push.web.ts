import type {PushServices} from './push';

/** No provider pushes to a browser. */
export const pushServices: PushServices = {
  platform: 'web',
  fcmConfigured: () => false,
  deviceToken: () => Promise.resolve({type: 'web', data: null}),
  onDeviceToken: () => ({remove() {}}),
  ruStoreModule: null,
};
