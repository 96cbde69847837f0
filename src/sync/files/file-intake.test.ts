import {expect, test, vi} from 'vitest';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {takeCopy} from '../../../tests/backup/copies';
import {column, DOWNLOAD, openSyncingBooks, PUSH, UPLOAD} from '../../../tests/sync/syncing-books';
import {syncingPhone} from '../../../tests/sync/syncing-phone';
import {forgetTeamSync} from '#/sync/pass/step-store';
import type {FileSource} from './file-intake';
import {FileIntake} from './file-intake';

const DONE = {kind: 'done', result: {pending: 0, quarantined: 0}};
const DAY = '2026-03-10';
const HALF_AN_HOUR = 1_800_000;

/**
 * Oldest first, so the newest photo is the last in every list that `photos()` gives.
 */
const NAMED = `SELECT uri FROM output_photos WHERE deleted_at IS NULL ORDER BY created_at`;
const isHere = (uri: string) => uri.startsWith('file:');

/** The owner's phone has sent three days' work with a photo each. */
async function openPhotos(days = 3) {
  const books = await openSyncingBooks();
  const line = books.priced('Розетка', 100);
  // The minute between entries gives each photo its own `created_at`, on which the order of
  // downloads rests.
  for (let day = 1; day <= days; day++) {
    books.later(60);
    books.work(line, day, DAY, {photo_uris: [books.photo(`${day}`)]});
  }
  await books.sync();
  const fresh = await syncingPhone(books.standIn);
  // The new phone has its own clock, which must be set to the time of the first one.
  fresh.deps.at(books.deps.now());
  const photos = () => column(fresh.db, NAMED).map(isHere);
  const qty = () => column(fresh.db, 'SELECT qty FROM output_items');
  return {...books, fresh, photos, qty};
}

test('a new phone has the records before the first photo, and then the newest photo first', async () => {
  const {fresh, photos, qty, standIn} = await openPhotos();
  const photo = standIn.faults.hold(DOWNLOAD);
  const syncing = fresh.sync();
  await photo.arrived;
  expect([qty(), photos()]).toEqual([
    [1, 2, 3],
    [false, false, false],
  ]);
  // Placed before the first photo is released, or the second download could slip through before
  // the check.
  const second = standIn.faults.hold(DOWNLOAD);
  photo.release();
  await second.arrived;
  expect(photos()).toEqual([false, false, true]);
  second.release();
  expect(await syncing).toMatchObject(DONE);
  expect(photos()).toEqual([true, true, true]);
});

test('a photo that the server refuses stops neither the others nor a record, and is asked for again later', async () => {
  const {fresh, photos, qty, standIn, sync, wish, later, deps} = await openPhotos();
  // The refusal meets the first request, which is for the newest photo; hence the last place stays
  // false.
  standIn.faults.answer(DOWNLOAD, 404, {detail: 'Нет файла'});
  expect(await fresh.sync()).toMatchObject(DONE);
  expect([qty(), photos()]).toEqual([
    [1, 2, 3],
    [true, true, false],
  ]);
  wish('Гофра');
  await sync();
  // The count must not change over the next sync: a new record arrives, but the refused photo is
  // not asked for before its wait is over.
  const before = standIn.requests(DOWNLOAD).length;
  expect(await fresh.sync()).toMatchObject(DONE);
  expect(column(fresh.db, 'SELECT name FROM buy_items')).toEqual(['Гофра']);
  expect(standIn.requests(DOWNLOAD)).toHaveLength(before);
  expect(await fresh.fetchFiles()).toBe(HALF_AN_HOUR);

  // `later` takes seconds and the wait is in milliseconds: 1,800,000 / 1000 = 1800 seconds.
  later(HALF_AN_HOUR / 1000);
  fresh.deps.at(deps.now());
  expect(await fresh.fetchFiles()).toBeNull();
  expect(photos()).toEqual([true, true, true]);
});

test('over a bad line photos go on coming, and the wait grows only while none does', async () => {
  const {fresh, photos, standIn} = await openPhotos(6);
  // Three drops among six photos leave none here, so a run gives up after the third failure
  // instead of trying the rest.
  standIn.faults.dropRequest(DOWNLOAD, 3);
  expect(await fresh.sync()).toMatchObject(DONE);
  standIn.faults.dropRequest(DOWNLOAD, 3);
  expect(await fresh.fetchFiles()).toBe(60_000);
  expect(photos()).not.toContain(true);

  // Two requests pass before three are dropped. As two photos came, the wait is back to 30 seconds
  // from 60.
  standIn.faults.add(DOWNLOAD, (request, pass) => pass(request), 2);
  standIn.faults.dropRequest(DOWNLOAD, 3);
  expect(await fresh.fetchFiles()).toBe(30_000);
  expect(photos().filter(Boolean)).toHaveLength(2);
  expect(await fresh.fetchFiles()).toBeNull();
  expect(photos()).not.toContain(false);
});

test('a record that is edited before its photo has come keeps it, on all devices', async () => {
  const {fresh, photos, standIn, sync, db, files, onServer} = await openPhotos(1);
  standIn.faults.dropRequest(DOWNLOAD);
  await fresh.sync();
  // The edit is made while the row still names the photo by its reference, and that must not reach
  // the other phone as a loss.
  fresh.db.run(`UPDATE output_photos SET updated_at = '2026-05-01T00:00:00.000Z'`);
  standIn.faults.dropRequest(DOWNLOAD);
  expect(await fresh.sync()).toMatchObject(DONE);
  await sync();
  expect(column(db, NAMED).every(uri => files.has(uri))).toBe(true);
  await fresh.fetchFiles();
  expect(photos()).toEqual([true]);
  // The one upload is the first phone's own; the edit on the new phone adds none.
  expect(standIn.requests(UPLOAD)).toHaveLength(1);
  expect(onServer('output_photos')).toHaveLength(1);
});

test('what is entered goes before photos that wait, and the newest of them first', async () => {
  const books = await openSyncingBooks();
  const {db, deps, site, standIn, priced, work, photo, material, wish, later, sync} = books;
  const line = priced('Розетка', 100);
  for (let day = 1; day <= 12; day++) {
    later(60);
    work(line, 1, DAY, {photo_uris: [photo(`${day}`)]});
  }
  const items = [{material_id: material(), qty: 5, price: 100}];
  createManualPurchase(
    db,
    {doc_date: DAY, object_id: site, items, photo_uris: [photo('чек')]},
    deps,
  );
  // Holding the first upload shows that all twelve work records are on the server before any photo
  // is.
  const upload = standIn.faults.hold(UPLOAD);
  const syncing = sync();
  await upload.arrived;
  expect(books.onServer('output_items')).toHaveLength(12);
  wish('Гофра');
  let left = 0;
  standIn.faults.add(PUSH, (request, pass) => pass(request));
  // The first push passes unseen; the second must carry the new wish. There are 13 files, twelve
  // photos and a receipt, so more than 7 left means that at most 5 uploads had begun.
  standIn.faults.add(PUSH, async (request, pass) => {
    left = 13 - standIn.requests(UPLOAD).length;
    expect(JSON.stringify(await request.clone().json())).toContain('Гофра');
    return pass(request);
  });
  upload.release();
  expect(await syncing).toMatchObject(DONE);
  expect(left).toBeGreaterThan(7);
  expect(books.onServer('purchase_items')).toHaveLength(1);
});

// A 413 sets the one record aside for good and the sync counts as done; a 500 asks for another
// try, which then succeeds. Either way the second photo goes up in the first sync.
test.each([
  [413, 'done', 1],
  [500, 'retry', 0],
])('an upload answered with %i holds up no other: %s', async (status, kind, quarantined) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const {standIn, sync, work, priced, photo, onServer, later} = await openSyncingBooks();
  const line = priced('Розетка', 100);
  for (const name of ['щит', 'ввод']) work(line, 1, DAY, {photo_uris: [photo(name)]});
  standIn.faults.answer(UPLOAD, status, {detail: 'Отказ'});
  expect(await sync()).toMatchObject({kind});
  expect([onServer('output_items').length, onServer('output_photos').length]).toEqual([2, 1]);
  later(30);
  expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0, quarantined}});
  warn.mockRestore();
});

test('a restored copy sends no photo again, and gets those that it had no room for', async () => {
  const books = await openSyncingBooks();
  const {db, deps, site, standIn, priced, work, photo, material, files, sync, onServer} = books;
  const photo_uris = ['щит', 'ввод'].map(photo);
  work(priced('Розетка', 100), 1, DAY, {photo_uris});
  const items = [{material_id: material(), qty: 5, price: 100}];
  const receipt = {doc_date: DAY, object_id: site, items, photo_uris: [photo('чек')]};
  createManualPurchase(db, receipt, deps);
  await sync();
  const sent = onServer();
  const uploads = () => standIn.requests(UPLOAD).length;
  const before = uploads();
  const restore = takeCopy(db);
  restore();
  // Removed after the restore, so the books name a file that the phone lacks: one download, no
  // upload.
  files.delete(photo_uris[0]!);

  expect(await sync()).toMatchObject(DONE);
  expect([uploads(), standIn.requests(DOWNLOAD).length]).toEqual([before, 1]);
  expect(column(db, NAMED).every(uri => files.has(uri))).toBe(true);
  // Changes no value, yet it is an update like any other, and must not send the photos again.
  db.run(`UPDATE output_photos SET updated_at = updated_at`);
  expect(await sync()).toMatchObject(DONE);
  expect(uploads()).toBe(before);
  expect(onServer().map(({data}) => data)).toEqual(
    expect.arrayContaining(sent.map(({data}) => data)),
  );
});

test('files of books that are replaced meanwhile are left alone', async () => {
  const {db, deps, sync, account} = await openPhotos();
  await sync();
  // Without a digest the files count as not yet looked at, so the intake calls `takeOver` for
  // them.
  db.run(`UPDATE _team_files SET sha256 = NULL`);
  const files: FileSource = {
    fetch: () => Promise.reject(new Error('Nothing is missing')),
    takeOver: (id, store) => {
      // The books are replaced in the middle of the intake's work; the `expectFile` that follows
      // must not turn the rows back into references.
      forgetTeamSync(db);
      store.expectFile(id);
      return Promise.resolve();
    },
  };
  expect(await new FileIntake(db, account(), {...deps, files}).run()).toBeNull();
  expect(column(db, NAMED).every(isHere)).toBe(true);
});

test('what was bought is known to all before its receipt has gone up', async () => {
  const {db, deps, site, material, photo, sync, standIn, later, fresh} = await openPhotos(1);
  await fresh.sync();
  const items = [{material_id: material(), qty: 5, price: 100}];
  const photo_uris = [photo('receipt')];
  createManualPurchase(db, {doc_date: DAY, object_id: site, items, photo_uris}, deps);
  standIn.faults.dropRequest(UPLOAD);
  expect(await sync()).toMatchObject({kind: 'retry'});
  await fresh.sync();
  const bought = 'SELECT total FROM purchases WHERE deleted_at IS NULL';
  const receipts = 'SELECT photo_uri FROM purchases WHERE photo_uri IS NOT NULL';
  // The purchase has come with its total, 5 × 100 = 500, while no row names a receipt yet.
  expect([column(fresh.db, bought), column(fresh.db, receipts)]).toEqual([[500], []]);
  // An hour is enough to outlast the wait after the dropped upload.
  later(3600);
  expect(await sync()).toMatchObject(DONE);
  await fresh.sync();
  expect(column(fresh.db, receipts).map(isHere)).toEqual([true]);
});
