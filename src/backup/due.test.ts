/*
 * Checks when a copy is due, when its lack is worth a warning, and what is remembered of each kind
 * of copy. Tests open books at `START`, move the clock that stamps changes with `deps.at`, and
 * hand the present moment to the functions separately. Adding an object or a profile name raises
 * the data revision, which is compared with the one stored at delivery.
 */
import {describe, expect, it} from 'vitest';
import {openBooks} from '../../tests/books/books';
import type {Database} from '#/db/database';
import {setSetting} from '#/db/settings';
import {rememberAccount} from '#/server/identity/account-store';
import {
  captureBackupSnapshot,
  dataChangedAt,
  daysWithoutCopy,
  forgetDeliveries,
  lastCopy,
  lastDeliveryAt,
  noteBackupFailure,
  parseBackupSnapshot,
  recordBackupDelivered,
  shouldCreateBackup,
  staleBackupDays,
} from './due';
import {REPLACED_AT} from './entered-since';

const START = '2026-03-10T09:00:00.000Z';
const after = (hours: number) => new Date(Date.parse(START) + hours * 3_600_000).toISOString();

/** Books with an object, of which a local copy was delivered at the start. */
function copiedBooks({withSnapshot = true} = {}) {
  const books = openBooks(START);
  const {db, deps} = books;
  books.object();
  // Without a snapshot the stored revision is empty and the time comes from the clock, which still
  // stands at `START`.
  recordBackupDelivered(db, 'local', withSnapshot ? captureBackupSnapshot(db, START) : null, deps);
  // Entries are compared with the copy's time by a strict "later than", so what a test adds next
  // must not share its moment.
  deps.at(after(1));
  return books;
}

describe('a copy is due', () => {
  // Unchanged books wait however long. Changed ones are due from exactly 24 hours, and also when
  // the last copy lies in the future, so a clock set back doesn't hold copies up.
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
    // The change has to come first: with equal revisions the function returns before it looks at
    // the damaged time.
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
      // Days are rounded down: 95.9 hours make 3, which is still within the limit, and 96 make 4.
      // With a stored revision the change is found by comparing revisions, without one by looking
      // for rows newer than the copy.
      expect([95.9, 96].map(hours => staleBackupDays(db, START, after(hours)))).toEqual([null, 4]);
    },
  );

  // Seen from hour 240, a server copy of hour 216 is one day old and silences the warning; one of
  // hour 72 is 168 hours old, so 7 days and not the local copy's 10.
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

  const uncopiedDays = (db: Database) => staleBackupDays(db, lastDeliveryAt(db), after(240));

  it('counts from the first object where no copy was ever made', () => {
    const {db, object} = openBooks(START);
    expect(uncopiedDays(db)).toBeNull();
    object();
    expect(uncopiedDays(db)).toBe(10);
  });

  // From hour 240, a restore at hour 24 is 9 days back and one at hour 200 just one day. A restore
  // stamped hour 1000 lies in the future and is ignored, so the count falls back to the first
  // object, 10 days ago.
  it.each([
    ['counts from a restore', 24, 9],
    ['waits four days after it', 200, null],
    ['is not silenced by a restore under a wrong clock', 1000, 10],
  ])('%s', (_, restoredAfter, days) => {
    const {db, deps, object} = copiedBooks();
    setSetting(db, REPLACED_AT, after(restoredAfter), deps);
    forgetDeliveries(db, deps);
    deps.at(after(230));
    // The first object is older than the restores, so without this later one nothing would count
    // as entered since.
    object();
    expect(uncopiedDays(db)).toBe(days);
    expect(daysWithoutCopy(db, after(240))).toBe(days ?? 0);
  });

  it('does not count the age of books that an account has just brought', () => {
    const {db, deps, object} = openBooks(START);
    object();
    deps.at(after(239));
    rememberAccount(db, null, deps);
    expect(uncopiedDays(db)).toBeNull();
    // The count starts at hour 239, when the account was remembered, though the object dates from
    // `START`; 96 hours later it reaches 4.
    expect(staleBackupDays(db, null, after(239 + 96))).toBe(4);
  });

  it('heeds no setting that a copy leaves out', () => {
    const {db, deps} = copiedBooks();
    for (const key of ['photo_errand', 'push_registered']) setSetting(db, key, 'new', deps);
    expect(uncopiedDays(db)).toBeNull();
    setSetting(db, 'profile_name', 'Иван', deps);
    expect(uncopiedDays(db)).toBe(10);
  });
});

it('each kind of copy tells of its own fate', () => {
  const {db, deps} = openBooks(START);
  const fates = () => (['local', 'cloud'] as const).map(kind => lastCopy(db, kind));
  noteBackupFailure(db, 'local', 'нет места', deps);
  noteBackupFailure(db, 'cloud', 'нет связи', deps);
  const none = {at: null, missing: null};
  expect(fates()).toEqual([
    {...none, error: 'нет места'},
    {...none, error: 'нет связи'},
  ]);
  deps.at(after(5));
  // Delivered at hour 5 but dated `START`, because the snapshot's time wins. Delivery clears the
  // error of its own kind only, while forgetting deliveries leaves errors alone.
  recordBackupDelivered(db, 'cloud', {revision: 1, created_at: START, missing: 2}, deps);
  expect(fates()).toEqual([
    {...none, error: 'нет места'},
    {at: START, missing: '2', error: null},
  ]);
  forgetDeliveries(db, deps);
  expect(fates()).toEqual([
    {...none, error: 'нет места'},
    {...none, error: null},
  ]);
});

it('the latest change is one of records or of settings that follow the data', () => {
  const {db, deps, object} = openBooks(START);
  // Sets the clock before the change, so each change carries its own hour and the result shows
  // which one counted.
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

// Revision 0 is valid, so it must not be taken for a missing one. Damaged text gives null instead
// of an error.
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
