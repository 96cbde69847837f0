/*
 * Checks that preferences read back as they were written, and that a missing, empty or unknown
 * stored value gives the default instead of an error.
 */
import {expect, it, vi} from 'vitest';
import {setSetting} from '#/db/settings';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {storedTextPrefs, storedThemeMode, storeTextPrefs} from './stored-preferences';

// Vitest lifts these mocks above the imports, so they are in place before the tested module loads.
vi.mock('#/platform/appearance', () => ({useSystemScheme: () => null}));
vi.mock('#/platform/fonts', () => ({faceStyle: (face: string) => ({fontFamily: face})}));
vi.mock('#/platform/haptics', () => ({}));

const deps = fixedDeps();

it('finds what was chosen', () => {
  const db = memoryDb();
  const prefs = {scale: 18, weight: 'bold', haptics: false} as const;
  storeTextPrefs(db, prefs, deps);
  setSetting(db, 'theme_mode', 'dark', deps);
  expect(storedTextPrefs(db)).toEqual(prefs);
  expect(storedThemeMode(db)).toBe('dark');
});

// The null case writes nothing, so the keys are absent; the other two put the same string under
// all four keys.
it.each([null, '', 'violet'])('takes the usual look for %j', stored => {
  const db = memoryDb();
  for (const key of ['theme_mode', 'text_scale', 'text_weight', 'haptics']) {
    if (stored !== null) setSetting(db, key, stored, deps);
  }
  expect(storedThemeMode(db)).toBe('system');
  expect(storedTextPrefs(db)).toEqual({scale: 15, weight: 'regular', haptics: true});
});
