/*
 * Gathers in one object what push registration needs from the phone: the system's token and its
 * changes, whether FCM is configured, and the RuStore module.
 */
import {requireOptionalNativeModule} from 'expo';
import Constants from 'expo-constants';
import {addPushTokenListener, getDevicePushTokenAsync} from 'expo-notifications';
import {Platform} from 'react-native';

export interface Subscription {
  remove: () => void;
}

export interface RuStorePushModule {
  isConfigured(): boolean;
  checkAvailability(): Promise<string>;
  getToken(): Promise<string>;
  addListener(event: 'onNewToken', listener: (payload: {token: string}) => void): Subscription;
}

export interface PushServices {
  platform: string;
  fcmConfigured(): boolean;
  /** Of the system's own push service. Asks for no permission. */
  deviceToken(): Promise<{type: string; data: unknown}>;
  onDeviceToken(listener: (token: unknown) => void): Subscription;
  /** Only a build for the store has it. */
  ruStoreModule: RuStorePushModule | null;
}

export function fcmConfigured(): boolean {
  // Only a literal `true` counts: a missing config or the text "true" gives false.
  return Constants.expoConfig?.extra?.fcmConfigured === true;
}

/**
 * The optional lookup gives null instead of throwing where the build lacks the native module, so
 * `ruStoreModule` must be checked before use.
 */
export const pushServices: PushServices = {
  platform: Platform.OS,
  fcmConfigured,
  deviceToken: getDevicePushTokenAsync,
  // Passes on the bare token, whereas `deviceToken` resolves to an object that holds it in `data`.
  onDeviceToken: listener => addPushTokenListener(({data}) => listener(data)),
  ruStoreModule: requireOptionalNativeModule<RuStorePushModule>('RuStorePush'),
};
