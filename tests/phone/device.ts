// The phone under the app. `jest-expo` stands in for the native side of most Expo packages, with
// calls that answer nothing. A package that it lacks, or whose answer the app needs, gets a
// `jest.mock` here; the files of `src/platform` are never replaced, since they are what is tested.
import {jest} from '@jest/globals';
import {AppState} from 'react-native';
import {imageManipulator as mockManipulator} from './camera-photos';
import {nativeCipher as mockCipher, nativeCrypto as mockCrypto} from './native-crypto';
import {nativeSqlite as mockSqlite} from './native-sqlite';

jest.mock('../../node_modules/expo-sqlite/build/ExpoSQLite', () => mockSqlite);

jest.mock('expo-crypto/build/ExpoCrypto', () => mockCrypto);

jest.mock('expo-crypto/build/aes/ExpoCryptoAES', () => mockCipher);

jest.mock('expo-image-manipulator', () => mockManipulator);

jest.mock('expo-secure-store', () => {
  const keys = new Map<string, string>();
  return {
    getItem: (name: string) => keys.get(name) ?? null,
    setItem: (name: string, value: string) => keys.set(name, value),
  };
});

jest.mock('expo-camera', () => ({
  Camera: {getCameraPermissionsAsync: () => Promise.resolve({granted: true})},
  CameraView: () => null,
}));

jest.mock('expo-network', () => ({
  addNetworkStateListener: () => ({remove() {}}),
  getNetworkStateAsync: () => Promise.resolve({isConnected: false}),
  useNetworkState: () => ({isConnected: false}),
}));

jest.mock('expo-audio', () => ({
  RecordingPresets: {HIGH_QUALITY: {}},
  requestRecordingPermissionsAsync: () => Promise.resolve({granted: false}),
}));

jest.mock('expo-keep-awake', () => ({
  activateKeepAwakeAsync: () => Promise.resolve(),
  deactivateKeepAwake: () => Promise.resolve(),
}));

jest.mock('expo-intent-launcher', () => ({startActivityAsync: jest.fn()}));

jest.mock('expo-updates', () => ({isEnabled: false, useUpdates: () => ({})}));

jest.mock('expo-sharing', () => ({getSharedPayloads: () => []}));

jest.mock('expo-notifications', () => ({
  addNotificationResponseReceivedListener: () => ({remove() {}}),
  getLastNotificationResponse: () => null,
  clearLastNotificationResponse() {},
  getPermissionsAsync: jest.fn(() => Promise.resolve({granted: false, canAskAgain: false})),
  requestPermissionsAsync: jest.fn(),
  AndroidImportance: {},
  setNotificationChannelAsync: () => Promise.resolve(null),
  setNotificationHandler() {},
  addPushTokenListener: () => ({remove() {}}),
  SchedulableTriggerInputTypes: {DATE: 'date'},
  scheduleNotificationAsync: jest.fn(),
  cancelScheduledNotificationAsync: jest.fn(),
}));

AppState.currentState = 'active';

Object.assign(globalThis, {
  // The phone is out of reach of any network.
  fetch: () => Promise.reject(new TypeError('Network request failed')),
  requestIdleCallback: (callback: () => void) => setTimeout(callback, 1),
  cancelIdleCallback: (id: number) => clearTimeout(id),
});
