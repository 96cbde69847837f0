import {readdirSync} from 'node:fs';
import {fileURLToPath} from 'node:url';
import {expect, it, test} from 'vitest';
import {sectionTitle, titleAtPath} from './sections';

it('has a title for every screen over the tabs', () => {
  const folder = fileURLToPath(new URL('../../screens', import.meta.url));
  const routes = (readdirSync(folder, {recursive: true}) as string[])
    .filter(file => file.endsWith('.tsx') && !/^(\(tabs\)|[+_])/.test(file))
    .map(file => file.replaceAll('\\', '/').replace('.tsx', ''));
  expect(routes).toContain('onboarding');
  expect(routes.filter(route => !sectionTitle(route))).toEqual([]);
});

test.each([
  ['/object/new', 'Новый объект'],
  ['/object/01a2/', 'Объект'],
  ['/object/01a2/price', 'Прайс объекта'],
  ['/team/inbox/01a2', 'Запись бригады'],
  ['/team/draft', 'Запись для бригады'],
  ['/team/s1/o2', 'Объект бригады'],
  ['/object', undefined],
  ['/', undefined],
  ['/nowhere', undefined],
])('%s leads to «%s»', (path, title) => {
  expect(titleAtPath(path)).toBe(title);
});
