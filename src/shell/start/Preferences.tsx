/*
 * Reads the stored theme and text preferences and provides them, with their setters, through two
 * contexts. Text size, weight and haptics also live outside React, so each new set of them passes
 * through applied before it becomes state. The first read happens during the first render, so the
 * database must be ready before this mounts.
 */
import type {ReactNode} from 'react';
import {useEffect, useMemo, useState} from 'react';
import {onBooksReplaced} from '#/backup/replacement';
import {appDb, seedDeps} from '#/db/app-db';
import {setSetting} from '#/db/settings';
import {attempt} from '#/ui/errors/show-error';
import type {TextPrefs, ThemeMode} from '#/ui/theme';
import {applyTextPrefs, setHapticsEnabled, ThemeModeContext, UiPrefsContext} from '#/ui/theme';
import {storedTextPrefs, storedThemeMode, storeTextPrefs} from './stored-preferences';

function applied(prefs: TextPrefs): TextPrefs {
  applyTextPrefs(prefs.scale, prefs.weight);
  setHapticsEnabled(prefs.haptics);
  return prefs;
}

/** The user's theme, text size and haptics, in force from the first screen on. */
export function Preferences({children}: {children: ReactNode}) {
  const [mode, changeMode] = useState(() => storedThemeMode(appDb));
  // Applied inside the initialiser, not in an effect, so that the children's first render already
  // has the scale and weight.
  const [prefs, changePrefs] = useState(() => applied(storedTextPrefs(appDb)));
  useEffect(
    () =>
      onBooksReplaced(() => {
        // Replaced books bring their own settings, so the state is read again from the database.
        changeMode(storedThemeMode(appDb));
        changePrefs(applied(storedTextPrefs(appDb)));
      }),
    [],
  );

  const theme = useMemo(
    () => ({
      mode,
      setMode: (next: ThemeMode) => {
        changeMode(next);
        attempt(() => setSetting(appDb, 'theme_mode', next, seedDeps));
      },
    }),
    [mode],
  );
  const text = useMemo(
    () => ({
      ...prefs,
      set: (changes: Partial<TextPrefs>) => {
        // The changes are laid over the current preferences, so a call with only the scale keeps
        // the weight and haptics, and the whole set is stored.
        const next = applied({...prefs, ...changes});
        changePrefs(next);
        attempt(() => storeTextPrefs(appDb, next, seedDeps));
      },
    }),
    [prefs],
  );
  return (
    <ThemeModeContext value={theme}>
      <UiPrefsContext value={text}>{children}</UiPrefsContext>
    </ThemeModeContext>
  );
}
