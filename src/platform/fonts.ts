import {GolosText_400Regular} from '@expo-google-fonts/golos-text/400Regular';
import {GolosText_500Medium} from '@expo-google-fonts/golos-text/500Medium';
import {GolosText_600SemiBold} from '@expo-google-fonts/golos-text/600SemiBold';
import {GolosText_700Bold} from '@expo-google-fonts/golos-text/700Bold';
import {loadAsync} from 'expo-font';
import type {TextStyle} from 'react-native';

/** The faces by the names under which styles ask for them. */
export function loadFonts(): Promise<void> {
  return loadAsync({
    GolosText_400Regular,
    GolosText_500Medium,
    GolosText_600SemiBold,
    GolosText_700Bold,
  });
}

/** No weight beside the name: Android looks for a file of that weight and falls back to Roboto. */
export function faceStyle(face: string): TextStyle & {fontFamily: string} {
  return {fontFamily: face};
}
