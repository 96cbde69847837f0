/*
 * Ends a device's sync at one pause after another, restarts it each time, and checks that both
 * devices still reach the same books. In four of the tests `books` and a second phone, `desk`,
 * agree first, then each changes something, and `books` syncs its changes before `desk` has to
 * come through its interruptions. A last sync of `books` fetches the outcome before both databases
 * are compared. The last test uses the same hook to delete a purchase while it is only half
 * received.
 */
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp} from '#/ledger/money/cash';
import {getObject, renameObject} from '#/ledger/objects/objects';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createMove, updateMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {deleteObject} from '#/ledger/trash/deletion';
import {createReport} from '#/reports/records/records';
import {settledClashes} from '#/sync/pass/rivals/settled-clashes';
import {forgetTeamSync} from '#/sync/pass/step-store';
import {endTeamWait} from '#/sync/pass/sync-team';
import {startOver} from '../../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {SyncingPhone, Waiting} from '../../../../tests/sync/syncing-phone';
import {reportLine} from '../../../../tests/sync/three-devices';

const DAY = '2026-03-10';

/** An app that is ended while it settles, each time one pause later. */
function endedApp() {
  let [isSettling, waited, limit] = [false, 0, 0];
  // With `limit` 0 the first pause rejects and raises it to 1; the next run gets past one pause
  // and is ended at the second, and so on. The work of a pause that rejects is not run. Until
  // `isSettling` is set, syncs go through undisturbed, so that the devices can first agree.
  const waiting: Waiting = (name, work) => {
    if (!isSettling || name !== 'pause' || ++waited <= limit) return work();
    [waited, limit] = [0, limit + 1];
    return Promise.reject(new Error('The app was ended'));
  };
  // Syncs until a run gets to its end. `isSettling` stays true afterwards, so the tests sync only
  // the other device from then on.
  async function comeThrough({db, sync}: Pick<SyncingPhone, 'db' | 'sync'>, isAsked = false) {
    isSettling = true;
    const isDone = () =>
      sync(isAsked).then(
        ({kind}) => {
          // This stands in the first callback of `then`, whose second one catches only a sync that
          // rejects. A conflict therefore fails the test instead of counting as one more ended
          // run.
          expect(kind).not.toBe('conflict');
          return kind === 'done';
        },
        () => false,
      );
    while (!(await isDone())) {
      // `limit` is also the number of times that the app has been ended, so a sync that gets no
      // further fails here.
      expect(limit).toBeLessThan(50);
      forgetTeamSync(db);
      endTeamWait(db);
    }
    // At least eleven endings must have happened; a sync with hardly a pause would prove little.
    expect(limit).toBeGreaterThan(10);
  }
  return {waiting, comeThrough};
}

test('the later of two corrections stands alone although the app is ended while it settles them', async () => {
  const {waiting, comeThrough} = endedApp();
  const books = await openSyncingBooks();
  const {site, material, buy, wish, later} = books;
  const material_id = material();
  const purchase = buy(material_id, 10, 100, site);
  await books.sync();
  const desk = await books.secondPhone(waiting);
  await desk.sync();

  // Both corrections start from 10 pieces and change the same quantity, so they can't be joined.
  // The clock of `books` dates both, which makes the 15 of `desk` the later one.
  for (const [{db, deps}, qty] of [[books, 12] as const, [desk, 15] as const]) {
    later(60);
    const now = books.deps.now();
    const items = [{material_id, qty, price: 100}];
    const correction = {doc_date: DAY, object_id: site, items};
    updatePurchase(db, purchase, correction, {...deps, now: () => now});
  }
  // More than one transaction takes.
  for (let i = 0; i <= 200; i++) wish();
  await books.sync();
  await comeThrough(desk);
  await books.sync();
  for (const {db} of [books, desk]) {
    // 15 pieces at 100 make the one payment of 1500. A correction applied twice or only halfway
    // would show in the stock or as another amount.
    expect(placeQty(db, material_id, site).own).toBe(15);
    expect(column(db, 'SELECT amount FROM cash_ops WHERE deleted_at IS NULL')).toEqual([1500]);
  }
  const differs = [
    ['total', 1500, 1200],
    ['qty', 15, 12],
  ];
  // What stands comes first, then what it overruled: 12 pieces at 100 were 1200.
  expect(settledClashes(desk.db)).toMatchObject([{id: purchase, differs}]);
});

test.each(['settles it', 'hears of it'])(
  'a device that is overruled takes back what it did to its warehouse although the app is ended while it %s',
  async role => {
    const {waiting, comeThrough} = endedApp();
    const books = await openSyncingBooks();
    const {site, material, later} = books;
    const material_id = material();
    books.buy(material_id, 20, 100, null);
    later(60);
    const moved = (qty: number) => ({material_id, to_object_id: site, qty, move_date: DAY});
    const move = createMove(books.db, moved(4), books.deps);
    await books.sync();
    const desk = await books.secondPhone(waiting);
    await desk.sync();

    // Moves the shared time on and sets the device's clock to it, so that the order of the calls
    // decides which change is later.
    const act = (device: Pick<SyncingPhone, 'db' | 'deps'>, qty: number) => {
      later(60);
      device.deps.at(books.deps.now());
      updateMove(device.db, move, moved(qty), device.deps);
    };
    act(desk, 3);
    act(books, 1);
    const fillOutbox = () => {
      for (let i = 0; i <= 200; i++) books.wish();
    };
    // Here `desk` sends its change first and `books` meets the clash, so `desk` only receives the
    // result. Otherwise `books` sends first and `desk` settles it itself.
    if (role === 'hears of it') {
      await desk.sync();
      await books.sync();
    }
    fillOutbox();
    await books.sync();
    await comeThrough(desk, role === 'hears of it');
    await books.sync();
    expect(placeQty(books.db, material_id, site).own).toBe(1);
    // Of the 20 bought, 1 was moved, which leaves 19 in the warehouse of `books`. The warehouse of
    // `desk` is counted apart and must keep nothing of its overruled change from 4 to 3.
    expect([books, desk].map(({db}) => placeQty(db, material_id, null).own)).toEqual([19, 0]);
  },
);

test('an object that others have gone on with comes back as they left it although the app is ended meanwhile', async () => {
  const {waiting, comeThrough} = endedApp();
  const books = await openSyncingBooks();
  const {db, deps, object, priced, material, wish, later} = books;
  const shed = object('Сарай');
  const line = priced('Розетка', 300, 'шт', shed);
  await books.sync();
  const desk = await books.secondPhone(waiting);
  await desk.sync();

  later(60);
  renameObject(db, shed, 'Гараж', deps);
  setObjectWorkPrice(db, line, 400, deps);
  const items = [{material_id: material(), qty: 1, price: 100}];
  createManualPurchase(db, {doc_date: DAY, object_id: shed, items}, deps);
  for (let i = 0; i <= 200; i++) wish();
  await books.sync();
  // The deletion is later than all that `books` did to the object, and yet it must give way.
  later(60);
  desk.deps.at(deps.now());
  deleteObject(desk.db, shed, desk.deps);
  await comeThrough(desk);
  await books.sync();
  for (const {db} of [books, desk]) {
    expect(getObject(db, shed)).toMatchObject({name: 'Гараж'});
    expect(column(db, 'SELECT price FROM object_works WHERE deleted_at IS NULL')).toEqual([400]);
  }
  expect(settledClashes(desk.db)).toEqual([]);
});

test('an object on which something is entered while another device starts over keeps its bills although the app is ended meanwhile', async () => {
  const {waiting, comeThrough} = endedApp();
  const books = await openSyncingBooks();
  const {db, site, wish, later} = books;
  createReport(db, site, () => [reportLine('Щит')], books.deps);
  for (let i = 0; i <= 200; i++) wish();
  await books.sync();
  const desk = await books.secondPhone(waiting);
  await desk.sync();

  later(60);
  desk.deps.at(books.deps.now());
  const payment = {kind: 'in' as const, category: 'customer_payment' as const, amount: 500};
  createCashOp(desk.db, {...payment, op_date: DAY, object_id: site}, desk.deps);
  startOver(db);
  await books.sync();
  // Without being asked, the sync stops at a conflict. It has to be met before `comeThrough`,
  // which takes none and therefore asks from its first run.
  expect(await desk.sync()).toMatchObject({kind: 'conflict'});
  await comeThrough(desk, true);
  await books.sync();
  for (const {db} of [books, desk]) {
    expect(column(db, 'SELECT name FROM report_lines WHERE deleted_at IS NULL')).toEqual(['Щит']);
    // Exactly one, so the repeated runs neither lose the report nor enter it twice.
    expect(column(db, 'SELECT id FROM reports WHERE deleted_at IS NULL')).toHaveLength(1);
  }
});

test('a purchase that is deleted before its lines have come takes them along', async () => {
  const books = await openSyncingBooks();
  const {site, material, buy, wish} = books;
  const material_id = material();
  const purchase = buy(material_id, 10, 100, site);
  for (let i = 0; i <= 200; i++) wish();
  await books.sync();

  const linesOf = (db: Database) =>
    column(db, 'SELECT id FROM purchase_items WHERE deleted_at IS NULL');
  let isDeleted = false;
  // Runs at every wait, whatever its name, and deletes the purchase once, as soon as it can be
  // found. It reads `desk`, so it must not be called before `secondPhone` has returned.
  const desk = await books.secondPhone((_, work) => {
    if (!isDeleted && getPurchaseForEdit(desk.db, purchase)) {
      // Proves that the moment is the right one: the purchase is there and its lines are still to
      // come.
      expect(linesOf(desk.db)).toEqual([]);
      deletePurchase(desk.db, purchase, desk.deps);
      isDeleted = true;
    }
    return work();
  });
  // `desk` goes first, to receive the lines and send its deletion, which `books` then fetches.
  for (const device of [desk, books]) expect(await device.sync()).toMatchObject({kind: 'done'});
  expect(isDeleted).toBe(true);
  for (const {db} of [books, desk]) {
    expect(linesOf(db)).toEqual([]);
    expect(placeQty(db, material_id, site).own).toBe(0);
  }
});
