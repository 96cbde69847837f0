import type {NativeStackNavigationOptions} from 'expo-router';

/** Stops a little below the top, so that the screen it came from can be seen. */
export const sheetOptions: NativeStackNavigationOptions = {
  presentation: 'formSheet',
  sheetAllowedDetents: [0.92],
  sheetCornerRadius: 26,
  headerShown: false,
};
