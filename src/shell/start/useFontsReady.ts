import {useEffect, useState} from 'react';
import {loadFonts} from '#/platform/fonts';

/** Also true when loading failed: the app then writes in the system's font. */
export function useFontsReady(): boolean {
  const [ready, setReady] = useState(false);
  useEffect(() => {
    loadFonts()
      .catch((error: unknown) => console.warn('fonts', error))
      .finally(() => setReady(true));
  }, []);
  return ready;
}
