/*
 * Names the app's version and the device, with a fallback for what the phone leaves empty.
 */
import {nativeApplicationVersion, nativeBuildVersion} from 'expo-application';
import Constants from 'expo-constants';
import {brand, manufacturer, modelName} from 'expo-device';
import {Platform} from 'react-native';

/** As the build's configuration names it. */
export const appVersion = Constants.expoConfig?.version ?? '0.0.0';

/** The installed version with its build: "1.2.0 (14)". */
export function versionLabel(): string {
  const version = nativeApplicationVersion ?? appVersion;
  return nativeBuildVersion ? `${version} (${nativeBuildVersion})` : version;
}

export function deviceModel(): string {
  // Missing parts drop out, so a phone that gives only its model shows no stray space.
  const named = [brand ?? manufacturer, modelName].filter(Boolean).join(' ');
  return named || `android ${Platform.Version}`;
}
