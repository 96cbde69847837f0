import {setBackgroundColorAsync} from 'expo-system-ui';
import {Appearance} from 'react-native';

/** Dresses what the system draws itself: keyboard, menus, and the window behind the app. */
export function themeWindow(mode: 'system' | 'light' | 'dark', background: string): void {
  Appearance.setColorScheme(mode === 'system' ? 'unspecified' : mode);
  setBackgroundColorAsync(background).catch((error: unknown) => {
    console.warn('window background', error);
  });
}
