import Constants from 'expo-constants';
import {Platform} from 'react-native';

export const appVersion = Constants.expoConfig?.version ?? '0.0.0';

export function versionLabel(): string {
  return appVersion;
}

/** A browser doesn't tell what it runs on. */
export function deviceModel(): string {
  return `android ${Platform.Version}`;
}
