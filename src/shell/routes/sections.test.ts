/*
 * Compares the screen files on disk with the table of titles in both directions, so adding,
 * renaming or removing a screen without its title fails here. Tabs and files starting with `+` or
 * `_` are left out.
 */
import {readdirSync} from 'node:fs';
import {fileURLToPath} from 'node:url';
import {expect, it} from 'vitest';
import {sectionTitle, TITLES} from './sections';

it('has a title for every screen over the tabs, and for no other', () => {
  const folder = fileURLToPath(new URL('../../screens', import.meta.url));
  const routes = (readdirSync(folder, {recursive: true}) as string[])
    .filter(file => file.endsWith('.tsx') && !/^(\(tabs\)|[+_])/.test(file))
    .map(file => file.replaceAll('\\', '/').replace('.tsx', ''));
  expect(routes.filter(route => !sectionTitle(route))).toEqual([]);
  expect(routes.map(route => route.replace(/\/index$/, '')).sort()).toEqual(
    Object.keys(TITLES).sort(),
  );
});
