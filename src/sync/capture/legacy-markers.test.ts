/*
 * Checks how blocks left by an unfinished object move are listed, described and lifted. Markers
 * are planted straight into the captured books, then read through the list, the notice text and
 * finally the dialog, whose buttons release them.
 */
import {sql} from 'drizzle-orm';
import {expect, test, vi} from 'vitest';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {expectRefused} from '../../../tests/books/books';
import {memoryDb} from '../../../tests/support';
import {openCapturedBooks} from '../../../tests/sync/captured-books';
import {legacyMarkers, legacyNotice, releaseLegacyMarker} from './legacy-markers';
import {warnLegacy} from './warn-legacy';

/**
 * Hoisted because `vi.mock` runs ahead of the imports. The last test puts a real database into
 * `appDb`.
 */
const app = vi.hoisted(() => ({appDb: {}}));
vi.mock('#/db/app-db', () => app);
vi.mock('#/ui/errors/show-error', () => ({showError: vi.fn()}));

// Just the first case can be released. The `settings` case lists no rows that could be missing,
// yet fails because that name is no entity.
test.each<[string, string, (site: string) => unknown, boolean]>([
  ['all its rows here', 'applied', id => [['objects', [{id}]]], true],
  ['a row that is gone', 'applied', id => [['outputs', [{id}]]], false],
  ['a table that never travelled', 'applied', () => [['settings', []]], false],
  ['a damaged archive', 'applied', () => ({}), false],
  ['the crew at work', 'active', () => [], false],
  ['its return begun', 'rolling_back', () => [], false],
])('a move with %s', (_, phase, archive, releasable) => {
  const {db, site, transferMarker} = openCapturedBooks();
  const id = transferMarker(site, phase, archive(site));
  expect(legacyMarkers(db)).toEqual([{id, object_id: site, phase, name: 'Дом', releasable}]);
});

test('the notice names the objects and says what can be done', () => {
  const {db, site, priced, transferMarker} = openCapturedBooks();
  expect([legacyNotice(db), legacyNotice(memoryDb(10))]).toEqual([null, null]);
  const marker = transferMarker(site);
  // The object `gone` doesn't exist, so the notice falls back to «объект». This mark can't be
  // released while the transfer can, which brings both sentences into one message.
  db.run(sql`INSERT INTO razu_return_marks VALUES ('mark', '', 'gone', '', 'prepared', '', '')`);
  expect(legacyNotice(db)?.message).toBe(
    'Объекты «Дом», «объект» заблокированы старой версией «Бригады». Данные объекта на телефоне целы - блокировку можно снять. Часть данных осталась в старой базе бригады: ничего не удаляйте и напишите в поддержку («Ещё → Написать нам»).',
  );
  expectRefused(
    db,
    () => releaseLegacyMarker(db, 'mark'),
    'Эту блокировку снять нельзя: данные объекта не все на телефоне. Напишите в поддержку.',
  );

  expect(() => priced('Розетка', 100)).toThrow();
  releaseLegacyMarker(db, marker);
  priced('Розетка', 100);
  expect(legacyMarkers(db)).toMatchObject([{phase: 'return_prepared'}]);
});

test('the dialog comes once, and offers to lift the first two blocks', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // `appDb` is still an empty object here, and the failed reading must neither throw nor open a
  // dialog.
  warnLegacy();
  expect(currentDialog()).toBeNull();

  const {db, object, transferMarker} = openCapturedBooks();
  for (const name of ['Дача', 'Гараж', 'Баня']) transferMarker(object(name));
  app.appDb = db;
  warnLegacy();
  warnLegacy();
  const {id, buttons} = currentDialog()!;
  expect(buttons.map(({text}) => text)).toEqual([
    'Снять блокировку «Дача»',
    'Снять блокировку «Гараж»',
    'Понятно',
  ]);
  // Lifts the block of «Гараж» alone. That no dialog follows shows that the second `warnLegacy`
  // queued none.
  closeDialog(id, buttons[1]);
  expect(legacyMarkers(db).map(({name}) => name)).toEqual(['Дача', 'Баня']);
  expect(currentDialog()).toBeNull();
  warn.mockRestore();
});
