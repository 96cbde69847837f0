/*
 * Drives restore, undo and start over on simulated phones, and compares books, kept files and
 * settings before and after. Most cases make a copy on one phone and restore it on another. A
 * phone set up under a name has an object of that name and a photo `photos/<name>.jpg`, so a list
 * of names tells whose books or files are there. The clock stands at 09:00 on 10 March 2026 until
 * a test moves it with `deps.at`, which matters because the way back expires.
 */
import {describe, expect, it, vi} from 'vitest';
import {withEntries, withStatements} from '../../../tests/backup/archives';
import {
  enterEverything,
  enterWork,
  insertRow,
  phoneWith,
  shareObjects,
} from '../../../tests/backup/books';
import {BackupPhone} from '../../../tests/backup/phone';
import {connectionOf, snapshotOf} from '../../../tests/sqlite';
import {memoryDb} from '../../../tests/support';
import {dataRevision, shouldCreateBackup} from '#/backup/due';
import {seedShippedContent} from '#/content/shipped';
import {getSetting, setSetting} from '#/db/settings';
import {sha256Hex} from '#/domain/sha256';
import {applyPresetFromCache} from '#/ledger/trades/onboarding';
import {authStampOf} from '#/server/identity/account-store';

const NO_UNDO = 'нет сохранённых данных до восстановления';
const NOT_A_COPY = 'это не копия Zurade Doda';

const objectsOf = (phone: BackupPhone) =>
  phone.sql.all('SELECT name FROM objects ORDER BY rowid').map(({name}) => name);

function store(phone: BackupPhone, settings: Record<string, string>): void {
  for (const [key, value] of Object.entries(settings)) setSetting(phone.db, key, value, phone.deps);
}

/**
 * Reads the names in `keys` and ignores the values, so one object can serve both to pick the
 * settings and as the expected result. A setting that isn't there reads as null.
 */
function stored(phone: BackupPhone, keys: object): Record<string, string | null> {
  return Object.fromEntries(Object.keys(keys).map(key => [key, getSetting(phone.db, key)]));
}

describe('a restore', () => {
  it('brings back every row in its order and every file, under another documents folder', async () => {
    // The quote would end a string literal if the address were pasted into the SQL instead of
    // bound, and `%20` has to be matched as it is written.
    const lost = new BackupPhone({documents: "file:///data/user's%20files/"});
    enterEverything(lost);
    // Neither of these may arrive: below, the phone still has its own token, and no reminder.
    store(lost, {device_token: 'of the lost phone', evening_reminder: '1'});
    const phone = new BackupPhone();
    enterWork(phone, 'trial');
    shareObjects(phone);
    // The phone's own backup folder lies under the lost phone's documents on purpose. Addresses
    // are rewritten in the rows that are copied, so this one has to come through unchanged.
    const own = {device_token: 'own', backup_dir_uri: `${lost.device.files.documents}copies`};
    store(phone, {...own, text_scale: '2'});
    // This backup was of the books about to be replaced. The restore has to forget it, which shows
    // below as empty times and a backup that is due again.
    phone.keeper.markBackupDone({revision: 1, created_at: phone.deps.now()});

    // Includes the SQL of the triggers, so the comparison after the restore proves that they were
    // all put back word for word. Sorting by name keeps the order of their creation out of it.
    const schema = () => phone.sql.all('SELECT type, name, sql FROM sqlite_master ORDER BY name');
    const [before, revision] = [schema(), dataRevision(phone.db)];

    const result = await phone.restore(await lost.copy());

    const books = lost.books();
    expect(phone.books()).toEqual(books);
    // Without a count, the match below would also pass if the lost phone had no files at all.
    expect(Object.keys(lost.keptFiles())).toHaveLength(8);
    // A match and not equality: the phone may also hold files of the books it had before, which an
    // undo would need.
    expect(phone.keptFiles()).toMatchObject(lost.keptFiles());
    const expected = {...own, evening_reminder: null, backup_last_at: '', cloud_backup_last_at: ''};
    expect(stored(phone, expected)).toEqual(expected);
    expect(shouldCreateBackup(phone.db, 'local', phone.deps.now())).toBe(true);
    expect(schema()).toEqual(before);
    expect(dataRevision(phone.db)).toBeGreaterThan(revision);
    // Settings that stay with the phone are counted in `rows`, since the whole table is counted
    // after filling, but `books()` leaves them out.
    const ownSettings = 5;
    expect(result).toEqual({
      tables: Object.keys(books).length,
      rows: Object.values(books).flat().length + ownSettings,
    });
    expect(phone.leftovers()).toEqual([]);
    expect(phone.sql.all('PRAGMA foreign_keys')).toEqual([{foreign_keys: 1}]);
  });

  it('takes a copy from before stock by place', async () => {
    // Of 0.8 in stock, 0.1 is the customer's at `a`. The zero at `b` and the row of 5 with an `x`
    // in its fourth column must not count. The extra column, with a quote in its name, is unknown
    // to the phone and has to be skipped.
    const old = connectionOf(memoryDb(10));
    old.execSync(`
      INSERT INTO objects (id, created_at, updated_at, name) VALUES ('a', '', '', 'A'), ('b', '', '', 'B'), ('c', '', '', 'C');
      INSERT INTO materials (id, created_at, updated_at, name, unit, stock_qty) VALUES ('m', '', '', 'Кабель', 'м', 0.8);
      INSERT INTO customer_stock VALUES ('1', '', '', NULL, 'm', 'a', 0.1), ('2', '', '', NULL, 'm', 'b', 0), ('3', '', '', 'x', 'm', 'c', 5);
      ALTER TABLE objects ADD COLUMN "dropped "" since" text`);
    const phone = phoneWith('house');
    insertRow(phone, 'trash', {});

    // Swaps the database inside an otherwise ordinary archive, so the manifest and the photos
    // still fit together and the restore gets as far as the old tables.
    await phone.restore(withEntries(await phone.copy(), {'varnek-kelo.db': snapshotOf(old)}));

    // The customer's 0.1 stays at `a`, and the remaining 0.7 is the phone's own, at no object.
    // Plain 0.8 - 0.1 gives 0.7000000000000001 in floating point, so the exact 0.7 rules out an
    // unrounded subtraction.
    expect(phone.books()).toMatchObject({
      trash: [],
      materials: [{stock_qty: 0.8, customer_qty: 0.1}],
      material_stock: [
        {object_id: 'a', own_qty: 0, customer_qty: 0.1},
        {object_id: null, own_qty: 0.7, customer_qty: 0},
      ],
    });
  });

  it('starts team work afresh, and keeps only the payouts that the server has not heard of', async () => {
    const phone = phoneWith('house');
    // Made before any team work, so whatever payouts are left at the end are rows that the phone
    // itself has kept.
    const archive = await phone.copy();
    shareObjects(phone);
    phone.sql.exec('UPDATE _team_state SET cursor = 9');
    insertRow(phone, '_team_versions', {});

    for (const status of ['queued', 'sent', 'cancelled'])
      insertRow(phone, '_team_payouts', {id: status, status});
    // Sent once, but with a later edit that has not gone out. That edit makes it survive, while
    // the plain `sent` row goes.
    insertRow(phone, '_team_payouts', {id: 'edited', status: 'sent', edit_pending: 1});

    await phone.restore(archive);

    const {sql} = phone;
    expect(sql.all('SELECT * FROM _team_state')).toMatchObject([{cursor: 0, suppressed: 0}]);
    expect(sql.all('SELECT 1 FROM _team_versions UNION SELECT 1 FROM _team_dirty')).toEqual([]);
    expect(sql.all('SELECT id FROM _team_payouts ORDER BY id')).toEqual([
      {id: 'edited'},
      {id: 'queued'},
    ]);
  });

  // Both helpers give back a function, so that the table below can name the damage and the test
  // can apply it to a fresh archive.
  const statements = (sql: string) => (archive: Uint8Array) => withStatements(archive, sql);
  const database = (content: string) => (archive: Uint8Array) =>
    withEntries(archive, {'varnek-kelo.db': content});

  // The cases follow the order of the checks: one migration more than the phone has, a workspace
  // table, a missing `settings`, files that are no database, and last a copy that passes them all
  // and fails on its links. That message stops at `output_` because `toThrow` looks for a part of
  // the text, and which child table is reported first doesn't matter.
  it.each([
    [
      'копия сделана более новой версией приложения - сначала обновите приложение',
      statements(`INSERT INTO __drizzle_migrations (hash) VALUES ('')`),
    ],
    [
      'Это база бригады. Личное восстановление её не поддерживает.',
      statements('CREATE TABLE _razu_workspace (id)'),
    ],
    [NOT_A_COPY, statements('DROP TABLE settings')],
    [NOT_A_COPY, database('')],
    [NOT_A_COPY, database('no database '.repeat(100))],
    ['копия повреждена: нарушены связи в таблице output_', statements('DELETE FROM outputs')],
  ])('that is refused keeps the books and the way back: %s', async (message, spoil) => {
    const phone = phoneWith('real');
    const real = phone.books();
    // A good restore first, so that there is a way back to `real` which the refused one could
    // spoil.
    await phone.restore(await phoneWith('mistaken').copy());
    const mistaken = phone.books();

    await expect(phone.restore(spoil(await phoneWith('other').copy()))).rejects.toThrow(message);

    expect([phone.books(), phone.leftovers()]).toEqual([mistaken, []]);
    // The broken links come to light inside the transaction, after `prepareRestore` has moved the
    // files in. The other refusals come from `checkCopy`, before any file is moved, so there the
    // photo must not have arrived.
    expect('photos/other.jpg' in phone.keptFiles()).toBe(message.includes('связи'));
    await phone.keeper.undoRestore();
    expect(phone.books()).toEqual(real);
  });

  it('refuses a copy of which the system has cleared a part away', async () => {
    const phone = phoneWith('real');
    const picked = await phone.open(await phoneWith('other').copy());
    // Stands for the cache being cleared between picking and confirming. The database is still
    // there, so it is the count of attachments against the manifest that refuses.
    phone.contents.delete('file:///cache/restore/photos/other.jpg');
    await expect(phone.keeper.restoreBackup(picked)).rejects.toThrow('архив неполный');
    expect(objectsOf(phone)).toEqual(['real']);
  });

  it('sets aside what was entered while it brought the files in', async () => {
    const phone = phoneWith('real');
    const picked = await phone.open(await phoneWith('other').copy());
    // Enters work at the moment when the photo is written, which is before the safety copy is
    // taken. The undo therefore has to bring back `late` along with `real`.
    phone.onWrite = write => {
      if (write.endsWith('documents/photos/other.jpg')) enterWork(phone, 'late');
    };
    await phone.keeper.restoreBackup(picked);
    await phone.keeper.undoRestore();
    expect(objectsOf(phone)).toEqual(['real', 'late']);
  });
});

describe('the way back that the user was promised', () => {
  const restoring = (name: string) => async (phone: BackupPhone) =>
    void (await phone.restore(await phoneWith(name).copy()));
  const startingOver = (phone: BackupPhone) => phone.keeper.startOver();
  // Fills the books with shipped content only. That is not work of the user, so it must not push
  // out the safety copy of `real`.
  const picksTrade = (phone: BackupPhone) => {
    seedShippedContent(phone.db, phone.deps);
    applyPresetFromCache(phone.db, ['electrical'], phone.deps);
    return Promise.resolve();
  };
  const works = (phone: BackupPhone) => Promise.resolve(void enterWork(phone, 'new'));

  // A second replacement takes over the way back only if the user has worked since the first.
  // After two restores in a row it still leads to `real`. With work in between it leads to the
  // restored `old` together with `new`, and after a start over to `new` alone.
  it.each<[string, ((phone: BackupPhone) => Promise<void>)[], string[]]>([
    ['two restores', [restoring('wrong'), restoring('other')], ['real']],
    ['a restore and a start over', [restoring('wrong'), startingOver], ['real']],
    ['a start over and a restore', [startingOver, restoring('wrong')], ['real']],
    ['a trade picked anew', [startingOver, picksTrade, restoring('wrong')], ['real']],
    ['work between them', [restoring('old'), works, restoring('wrong')], ['old', 'new']],
    ['work after a start over', [startingOver, works, restoring('wrong')], ['new']],
  ])('leads to the last books that he worked on: %s', async (_, steps, names) => {
    const phone = phoneWith('real');
    for (const [hours, step] of steps.entries()) {
      // The index becomes a digit of the hour: the steps run at 10:00, 11:00 and 12:00, well
      // within the three days of the offer.
      phone.deps.at(`2026-03-10T1${hours}:00:00.000Z`);
      await step(phone);
    }
    await phone.keeper.undoRestore();
    expect(objectsOf(phone)).toEqual(names);
  });

  // Here the names are those of the books in place at the end. Work after a restore adds to the
  // restored books, hence both `new` and `other`; an undo drops what was entered after the start
  // over.
  it.each<[string, ((phone: BackupPhone) => Promise<unknown>)[], string[]]>([
    ['a start over', [startingOver, works], ['new']],
    ['a restore', [restoring('other'), works], ['new', 'other']],
    ['an undo', [startingOver, works, phone => phone.keeper.undoRestore()], ['real']],
  ])('over, no photos stay of the books that %s has replaced', async (_, steps, names) => {
    const phone = phoneWith('real');
    for (const step of steps) await step(phone);
    // Four days after the steps, so the three days are over and the safety copy no longer protects
    // any photo.
    phone.deps.at('2026-03-14T09:00:00.000Z');
    await phone.keeper.clearLeftovers();
    const photos = names.map(name => `photos/${name}.jpg`);
    expect(Object.keys(phone.keptFiles()).sort()).toEqual(photos);
  });
});

describe('an undo', () => {
  /** Takes the photos out of the books, as the user would. */
  function takeOutPhotos(phone: BackupPhone): void {
    const photos = phone.sql.all<{uri: string}>('SELECT uri FROM output_photos');
    phone.sql.exec('DELETE FROM output_photos');
    // `holdFile` answers whether the way back still needs the file; if it doesn't, the caller
    // deletes it. The addresses were read before the rows went, as nothing would name the files
    // afterwards.
    for (const {uri} of photos) if (!phone.keeper.holdFile(uri)) phone.contents.delete(uri);
  }

  it('finds the photos that were taken out of the books since', async () => {
    const phone = phoneWith('real');
    const archive = await phone.copy();
    const [books, files] = [phone.books(), phone.keptFiles()];
    // The phone restores its own copy, so the new books and the safety copy name the same photos.
    // Taking them out of the books must not take them from the undo.
    await phone.restore(archive);
    takeOutPhotos(phone);
    await phone.keeper.clearLeftovers();

    await phone.keeper.undoRestore();
    // Run a second time because the photos are now held by the books again and no longer by the
    // safety copy; a stale list would delete them.
    await phone.keeper.clearLeftovers();
    expect([phone.books(), phone.keptFiles()]).toEqual([books, files]);
  });

  it('keeps no photo longer than it is on offer, and none that it has no need of', async () => {
    const phone = phoneWith('real');
    await phone.restore(await phoneWith('other').copy());
    takeOutPhotos(phone);
    // `other.jpg` belonged to the restored books alone and went at once, while `real.jpg` is held
    // for the undo until the offer ends.
    expect(Object.keys(phone.keptFiles())).toEqual(['photos/real.jpg']);
    phone.deps.at('2026-03-14T09:00:00.000Z');
    await phone.keeper.clearLeftovers();
    expect(phone.keptFiles()).toEqual({});
  });

  it('works once, and leaves the settings of the phone as they are', async () => {
    const phone = phoneWith('real');
    const real = phone.books();
    await expect(phone.keeper.undoRestore()).rejects.toThrow(NO_UNDO);
    await phone.restore(await phoneWith('other').copy());
    // Set after the restore, so an undo that brought back the old settings whole would lose them.
    const own = {backup_last_at: phone.deps.now(), account: '{}'};
    store(phone, own);

    await phone.keeper.undoRestore();

    expect([phone.books(), stored(phone, own)]).toEqual([real, own]);
    // The undo uses up the safety copy: no date is on offer and no database path is left in the
    // pool.
    expect([phone.keeper.safetyCopyDate(), [...phone.pool.paths]]).toEqual([null, []]);
    await expect(phone.keeper.undoRestore()).rejects.toThrow(NO_UNDO);
  });

  it('is on offer for exactly three days', async () => {
    const phone = phoneWith('real');
    await phone.keeper.startOver();
    // Exactly three days after the start over the offer still stands; one millisecond later it is
    // gone, and its database with it.
    phone.deps.at('2026-03-13T09:00:00.000Z');
    expect(phone.keeper.safetyCopyDate()).toEqual(new Date('2026-03-10T09:00:00.000Z'));
    phone.deps.at('2026-03-13T09:00:00.001Z');
    expect([phone.keeper.safetyCopyDate(), [...phone.pool.paths]]).toEqual([null, []]);
  });
});

it('a start over wipes the books, and a second one keeps the way back to them', async () => {
  const phone = new BackupPhone();
  enterEverything(phone);
  const kept = {backup_dir_uri: 'folder', theme_mode: 'dark'};
  store(phone, {...kept, cloud_backup_key: 'KEY', notify_prefs: '{}'});
  const [books, files] = [phone.books(), phone.keptFiles()];

  await phone.keeper.startOver();
  // The backup folder is kept as well, but as a setting of the phone it doesn't appear in
  // `books()`; it is checked through `stored` below.
  expect(Object.values(phone.books()).flat()).toMatchObject([{key: 'theme_mode'}]);
  const expected = {...kept, cloud_backup_key: null, notify_prefs: null};
  expect(stored(phone, expected)).toEqual(expected);

  // Choosing a preset alone is not work, so the second start over must not replace the safety copy
  // of the full books with one of the empty ones.
  store(phone, {active_preset: 'none'});
  await phone.keeper.startOver();
  await phone.keeper.undoRestore();
  expect([phone.books(), phone.keptFiles()]).toEqual([books, files]);
});

it('crews lose the objects of a signed-in start over, and its undo shares none again', async () => {
  const phone = phoneWith('house');
  shareObjects(phone);
  store(phone, {account: '{"phone": "+79001234567"}', device_token: 'own'});
  // Taken from the database once the account and the token are in it, and stored with account 7.
  // The same number goes into `_team_state`, together with a space, so that `clearsSpace` holds
  // and the start over takes its signed-in branch.
  const stamp = sha256Hex(authStampOf(phone.db));
  store(phone, {razu_identity: JSON.stringify({account: 7, stamp})});
  phone.sql.exec(`UPDATE _team_state SET space = 'own', account = 7`);
  // Empties the queue and marks the objects as known to the server. What stands in `_team_dirty`
  // afterwards can then come only from the start over.
  phone.sql.exec(`DELETE FROM _team_dirty;
    INSERT INTO _team_versions (entity, record_id, revision) SELECT 'objects', id, 1 FROM objects`);
  await phone.keeper.startOver();
  expect(phone.sql.all('SELECT entity FROM _team_dirty')).toContainEqual({entity: 'objects'});
  await phone.keeper.undoRestore();
  // The objects return without being announced and without `shared_at`: the undo resets the team
  // state, so sharing has to be chosen anew.
  expect(phone.sql.all('SELECT entity FROM _team_dirty')).toEqual([]);
  expect(phone.sql.all('SELECT shared_at FROM objects')).toEqual([{shared_at: null}]);
});

describe('what is left of handing objects to a workspace', () => {
  const RETURN = 'Сначала завершите возврат объекта.';
  const TRANSFER = 'Сначала завершите перенос объекта.';
  // The last two outcomes of a marked phone, for restore and start over; what the copy says
  // differs by phase and is put in front.
  const MARKED = [
    'Сначала завершите возврат объектов из бригады. Восстановление личной базы сейчас заблокировано.',
    'Сначала завершите возврат объектов из бригады. Сброс личной базы заблокирован.',
  ];
  const marker = (phase: string) => (phone: BackupPhone) =>
    insertRow(phone, 'razu_transfer_markers', {phase, archive_json: '[["settings", []]]'});

  // The expected messages are in the order in which the test acts: copy, restore, start over.
  it.each<[string, (phone: BackupPhone) => void, string[]]>([
    [
      'a workspace',
      phone => phone.sql.exec('CREATE TABLE _razu_workspace (id)'),
      [
        'Для копии бригады нужно резервирование с учётом пространства.',
        'Для базы бригады нужно восстановление с учётом пространства. Личная копия сюда не загружается.',
        'Сброс базы бригады через личные настройки заблокирован.',
      ],
    ],
    [
      'a prepared return',
      phone => insertRow(phone, 'razu_return_marks', {phase: 'prepared'}),
      [RETURN, RETURN, RETURN],
    ],
    ['an applied transfer', marker('applied'), [TRANSFER, ...MARKED]],
    ['one that rolls back', marker('rolling_back'), [TRANSFER, ...MARKED]],
    ['an active one of foreign tables', marker('active'), ['Повреждён архив переноса', ...MARKED]],
    ['one that was rolled back', marker('rolled_back'), ['done', 'done', 'done']],
  ])('%s: copy, restore and start over', async (_, leave, expected) => {
    const phone = phoneWith('house');
    // Made while the phone is still in order, so that a refused restore is due to the phone's
    // state and not to the archive.
    const archive = await phone.copy();
    leave(phone);
    const outcomes: string[] = [];
    // `startOver` is handed over without its object, so it has to work when it is called without
    // `this`.
    for (const act of [() => phone.copy(), () => phone.restore(archive), phone.keeper.startOver]) {
      outcomes.push(
        await act().then(
          () => 'done',
          (error: Error) => error.message,
        ),
      );
    }
    expect(outcomes).toEqual(expected);
    // A refusal has to come before the safety copy is taken, so one exists only in the case where
    // all three acts went through.
    expect(phone.keeper.safetyCopyDate() !== null).toBe(expected[0] === 'done');
  });
});

describe('taking turns', () => {
  it('runs what is asked at once in the order of asking', async () => {
    const phone = phoneWith('real');
    const picked = await phone.open(await phoneWith('other').copy());
    const {keeper} = phone;
    // None of the calls waits for the one before, and `allSettled` lets the rest go on when one
    // fails. The fourth has to fail, because by its turn the third has discarded the picked copy.
    const [, , , second] = await Promise.allSettled([
      keeper.buildBackupZip('before.zip'),
      keeper.restoreBackup(picked),
      keeper.discardPicked(picked),
      keeper.restoreBackup(picked),
      keeper.buildBackupZip('after.zip'),
      keeper.undoRestore(),
    ]);
    expect([second.status, objectsOf(phone)]).toEqual(['rejected', ['real']]);
    // The archives show what the books held at each turn: `real` before the restore, `other` after
    // it and before the undo.
    for (const [name, object] of Object.entries({before: 'real', after: 'other'})) {
      await phone.restore(phone.contents.get(`file:///cache/${name}.zip`)!);
      expect(objectsOf(phone)).toEqual([object]);
    }
  });

  it('replaces the books under the guards and tells every listener before they open', async () => {
    const phone = phoneWith('real');
    const log: string[] = [];
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    // The guards nest: the one added first closes first and opens last.
    for (const name of ['outer', 'inner']) {
      phone.watch.addGuard(async replace => {
        log.push(`${name} closed`);
        await replace();
        log.push(`${name} open`);
      });
    }
    phone.watch.subscribe(() => JSON.parse('') as void);
    // Counts the objects at the moment of being told. The 0 in the log shows that the books were
    // already empty then, and its place shows that both guards were still closed.
    phone.watch.subscribe(how => log.push(`${how}: ${objectsOf(phone).length}`));

    await phone.keeper.startOver();
    warn.mockRestore();
    expect(log).toEqual([
      'outer closed',
      'inner closed',
      'start over: 0',
      'inner open',
      'outer open',
    ]);
  });

  it.each([
    ['before the work began: it never runs', false, 'не дождались сети', ['real']],
    ['in the middle of the work: its outcome counts', true, 'done', ['other']],
  ])('a guard gives up %s', async (_, begins, outcome, objects) => {
    const phone = phoneWith('real');
    let late = () => Promise.resolve();
    phone.watch.addGuard(replace => {
      // Started but not waited for, so the guard gives up while the work is under way. The restore
      // then reports how the work ended, not the guard's error.
      if (begins) void replace();
      else late = replace;
      return Promise.reject(new Error('не дождались сети'));
    });
    const restoring = phone.restore(await phoneWith('other').copy());
    expect(
      await restoring.then(
        () => 'done',
        (error: Error) => error.message,
      ),
    ).toBe(outcome);
    // Calls the work after the restore has already been reported as failed; it must do nothing,
    // and the books stay `real`. Where the work did begin, this is the empty function from above.
    await late();
    expect([objectsOf(phone), phone.leftovers()]).toEqual([objects, []]);
  });
});
