import {GolosText_400Regular} from '@expo-google-fonts/golos-text/400Regular';
import {GolosText_500Medium} from '@expo-google-fonts/golos-text/500Medium';
import {GolosText_600SemiBold} from '@expo-google-fonts/golos-text/600SemiBold';
import {GolosText_700Bold} from '@expo-google-fonts/golos-text/700Bold';
import {Asset} from 'expo-asset';
import type {TextStyle} from 'react-native';

const faces = {GolosText_400Regular, GolosText_500Medium, GolosText_600SemiBold, GolosText_700Bold};

let loading: Promise<void> | undefined;

export function loadFonts(): Promise<void> {
  return (loading ??= addFaces());
}

async function addFaces(): Promise<void> {
  await Promise.all(
    Object.entries(faces).map(([name, module]) => {
      // Each face answers for every weight, or the browser thickens the bold one once more.
      const face = new FontFace(name, `url(${Asset.fromModule(module).uri})`, {
        weight: '100 900',
        display: 'swap',
      });
      document.fonts.add(face);
      return face.load();
    }),
  );
}

/** The weight stands beside the name for the system font, should the file not arrive. */
export function faceStyle(face: string): TextStyle & {fontFamily: string} {
  const weight = /\d00/.exec(face)?.[0] as TextStyle['fontWeight'];
  return {fontFamily: `${face}, system-ui, sans-serif`, fontWeight: weight};
}
