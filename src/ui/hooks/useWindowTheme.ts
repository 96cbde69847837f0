import {useEffect} from 'react';
import {themeWindow} from '#/platform/window-theme';
import {usePalette, useThemeMode} from '#/ui/theme';

/** Carries the user's theme over to what lies around the app; called once, by its root. */
export function useWindowTheme(): void {
  const {mode} = useThemeMode();
  const {bg} = usePalette();
  useEffect(() => themeWindow(mode, bg), [mode, bg]);
}
