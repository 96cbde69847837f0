import {describe, expect, it} from 'vitest';
import {openBooks} from '../../tests/books/books';
import {getSetting, setSetting} from '#/db/settings';
import type {BackupKind} from './due';
import {
  captureBackupSnapshot,
  dataChangedAt,
  lastDeliveryAt,
  noteBackupFailure,
  parseBackupSnapshot,
  recordBackupDelivered,
  shouldCreateBackup,
  staleBackupDays,
} from './due';

const START = '2026-03-10T09:00:00.000Z';
const after = (hours: number) => new Date(Date.parse(START) + hours * 3_600_000).toISOString();

/** Books with an object, of which a local copy was delivered at the start. */
function copiedBooks({withSnapshot = true} = {}) {
  const books = openBooks(START);
  const {db, deps} = books;
  books.object();
  recordBackupDelivered(db, 'local', withSnapshot ? captureBackupSnapshot(db, START) : null, deps);
  deps.at(after(1));
  return books;
}

describe('a copy is due', () => {
  it.each([
    [false, 1000, false],
    [true, 23.99, false],
    [true, 24, true],
    [true, -1, true],
  ])('changed: %s, after %d hours: %s', (isChanged, hours, isDue) => {
    const {db, object} = copiedBooks();
    if (isChanged) object();
    expect(shouldCreateBackup(db, 'local', after(hours))).toBe(isDue);
  });

  it('at once where the record of the last one is missing or damaged', () => {
    expect(shouldCreateBackup(copiedBooks({withSnapshot: false}).db, 'local', START)).toBe(true);
    const {db, deps, object} = copiedBooks();
    expect(shouldCreateBackup(db, 'cloud', START)).toBe(true);
    object();
    setSetting(db, 'backup_last_at', 'вчера', deps);
    expect(shouldCreateBackup(db, 'local', START)).toBe(true);
  });
});

describe('the warning', () => {
  it.each([true, false])(
    'comes after four days with changes; revision stored: %s',
    withSnapshot => {
      const {db, object} = copiedBooks({withSnapshot});
      expect(staleBackupDays(db, START, after(200))).toBeNull();
      object();
      expect([95.9, 96].map(hours => staleBackupDays(db, START, after(hours)))).toEqual([null, 4]);
    },
  );

  it.each([
    ['yesterday', 216, null],
    ['as long ago', 72, 7],
  ])('heeds the copy on the server that went %s', (_, hours, days) => {
    const {db, deps, object} = copiedBooks();
    deps.at(after(hours));
    recordBackupDelivered(db, 'cloud', captureBackupSnapshot(db, after(hours)), deps);
    object();
    expect(staleBackupDays(db, lastDeliveryAt(db), after(240))).toBe(days);
  });

  it('counts from the first object without a copy, and not at all after a restore', () => {
    const {db, object} = openBooks(START);
    expect(staleBackupDays(db, null, after(240))).toBeNull();
    object();
    expect([null, ''].map(lastAt => staleBackupDays(db, lastAt, after(240)))).toEqual([10, null]);
  });
});

it('a failure is shown until a later copy of its kind has succeeded', () => {
  const {db, deps} = openBooks(START);
  const left = (failed: BackupKind) =>
    (['local', 'cloud'] as const).map(succeeded => {
      noteBackupFailure(db, failed, 'нет связи', deps);
      recordBackupDelivered(db, succeeded, null, deps);
      return getSetting(db, 'backup_last_error');
    });
  expect(left('local')).toEqual(['', 'нет связи']);
  expect(left('cloud')).toEqual(['копия на сервер: нет связи', '']);
});

it('the latest change is one of records or of settings that follow the data', () => {
  const {db, deps, object} = openBooks(START);
  const changedAfter = (hours: number, change: () => unknown) => {
    deps.at(after(hours));
    change();
    return dataChangedAt(db);
  };
  expect(changedAfter(1, () => setSetting(db, 'account', '{}', deps))).toBeNull();
  expect(changedAfter(2, object)).toBe(after(2));
  expect(changedAfter(3, () => setSetting(db, 'share_log', '[]', deps))).toBe(after(2));
  expect(changedAfter(4, () => setSetting(db, 'profile_name', 'Иван', deps))).toBe(after(4));
});

it.each([
  [`{"revision": 0, "created_at": "${START}"}`, {revision: 0, created_at: START}],
  [`{"revision": -1, "created_at": "${START}"}`, null],
  [`{"revision": 1.5, "created_at": "${START}"}`, null],
  ['{"revision": 1, "created_at": "вчера"}', null],
  ['{', null],
  [null, null],
])('reads the stored snapshot %s', (text, snapshot) => {
  expect(parseBackupSnapshot(text)).toEqual(snapshot);
});
