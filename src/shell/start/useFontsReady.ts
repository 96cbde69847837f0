import {useEffect, useState} from 'react';
import {loadFonts} from '#/platform/fonts';

const LONGEST_WAIT_MS = 3000;

/** Also true when loading failed or drags on: the app then writes in the system's font. */
export function useFontsReady(): boolean {
  const [ready, setReady] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setReady(true), LONGEST_WAIT_MS);
    loadFonts()
      .catch((error: unknown) => console.warn('fonts', error))
      .finally(() => setReady(true));
    return () => clearTimeout(timer);
  }, []);
  return ready;
}
