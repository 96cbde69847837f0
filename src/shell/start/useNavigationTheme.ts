/*
 * Lays the app's palette over the router's light or dark theme, so that fields other than colours
 * still come from the router. The memo keeps one object until a colour or the scheme changes.
 */
import type {Theme} from 'expo-router';
import {DarkTheme, DefaultTheme} from 'expo-router';
import {useMemo} from 'react';
import {useIsLight, usePalette} from '#/ui/theme';

/** The app's colours for what the router draws itself. */
export function useNavigationTheme(): Theme {
  const isLight = useIsLight();
  const {ink, bg, line, minus} = usePalette();
  return useMemo(
    () => ({
      ...(isLight ? DefaultTheme : DarkTheme),
      colors: {
        primary: ink,
        background: bg,
        card: bg,
        text: ink,
        border: line,
        notification: minus,
      },
    }),
    [isLight, ink, bg, line, minus],
  );
}
