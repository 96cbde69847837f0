/*
 * Keeps the look of the app as strings in the settings table and turns them back into typed
 * preferences, with a default for whatever it doesn't recognise.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import type {TextPrefs, ThemeMode} from '#/ui/theme';
import {parseTextSize, THEME_MODES} from '#/ui/theme';

export function storedThemeMode(db: Database): ThemeMode {
  const stored = getSetting(db, 'theme_mode');
  return THEME_MODES.find(({value}) => value === stored)?.value ?? 'system';
}

/**
 * Haptics stay on unless '0' is stored, so a missing key counts as on.
 */
export function storedTextPrefs(db: Database): TextPrefs {
  const weight = getSetting(db, 'text_weight');
  return {
    scale: parseTextSize(getSetting(db, 'text_scale')),
    weight: weight === 'medium' || weight === 'bold' ? weight : 'regular',
    haptics: getSetting(db, 'haptics') !== '0',
  };
}

export function storeTextPrefs(db: Database, prefs: TextPrefs, deps: ServiceDeps): void {
  // One transaction, so a failure can't leave a new size with an old weight.
  db.transaction(tx => {
    setSetting(tx, 'text_scale', String(prefs.scale), deps);
    setSetting(tx, 'text_weight', prefs.weight, deps);
    setSetting(tx, 'haptics', prefs.haptics ? '1' : '0', deps);
  });
}
