/*
 * Two devices hold the same entry twice, and these tests settle how many remain once each has
 * deleted one. openTwins builds the shared books and, for each table, a way to enter, remove and
 * recognise a twin; the tests then delete on either side and sync in a chosen order. Whether a
 * device had heard of the other's deletion before making its own decides the outcome, so the place
 * of each sync among the deletions matters.
 */
import {describe, expect, test} from 'vitest';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, getCashOp, updateCashOp} from '#/ledger/money/cash';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {createMove, deleteMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import {DAY, DONE} from '../../../../tests/sync/three-devices';

/** A phone and the browser on the desk; each of them has entered the same work, purchase and payment. */
async function openTwins() {
  const books = await openSyncingBooks();
  const {site, priced, material, buy, later} = books;
  const [socket, cable] = [priced('Розетка', 350_00), material()];
  // The site needs stock before anything can leave it: 1 covers two write-offs of 0.5 or two moves
  // of 0.25.
  buy(cable, 1, 100, site);
  const desk = await books.secondPhone();
  const devices: Device[] = [books, desk];
  const sync = async (...order: readonly Device[]) => {
    for (const device of order) {
      later(60);
      // The desk's clock is set from the phone's, so that changes on both are stamped in the order
      // in which the test makes them.
      desk.deps.at(books.deps.now());
      expect(await device.sync()).toMatchObject(DONE);
    }
  };
  await sync(books, desk, books);
  const done = (qty: number, work_date = DAY) => ({
    ...{object_id: site, work_date, items: [{object_work_id: socket, qty}]},
    writeoffs: [],
  });
  /** Each device has its own name for what is new. */
  const bought = (doc_date: string, name: string) => ({
    ...{doc_date, object_id: site},
    items: [{new_material: {name, unit: 'м', is_consumable: false}, qty: 5, price: 100}],
  });
  const used = {material_id: cable, qty: 0.5, object_id: site, for_date: DAY};
  const left = {material_id: cable, qty: 0.25, from_object_id: site, move_date: DAY};
  const paid = {kind: 'in', category: 'customer_payment', amount: 900} as const;
  const kinds = {
    outputs: {
      // 30 at 350.00 make 10,500.00, which is the 1050000 in isOne, as money is kept in
      // hundredths.
      enter: ({db, deps}: Device, day = DAY) => createOutput(db, done(30, day), deps),
      remove: deleteOutput,
      isOne: 'total = 1050000',
    },
    purchases: {
      // The two devices name the new material differently, so the purchases can be matched only by
      // total, price and quantity: 5 at 100 make 500 on both.
      enter: ({db, deps}: Device, day = DAY) =>
        createManualPurchase(db, bought(day, db === books.db ? 'Обои' : 'Плёнка'), deps),
      remove: deletePurchase,
      isOne: 'total = 500',
    },
    writeoffs: {
      enter: ({db, deps}: Device) => createManualWriteoff(db, used, deps),
      remove: deleteWriteoff,
      isOne: 'qty = 0.5',
    },
    stock_moves: {
      enter: ({db, deps}: Device) => createMove(db, left, deps),
      remove: deleteMove,
      isOne: 'qty = 0.25',
    },
    cash_ops: {
      enter: ({db, deps}: Device, op_date = DAY) =>
        createCashOp(db, {...paid, op_date, object_id: site}, deps),
      remove: deleteCashOp,
      isOne: 'amount = 900',
    },
  };
  return {...books, books, desk, devices, sync, done, kinds};
}

describe.each(['outputs', 'purchases', 'writeoffs', 'stock_moves', 'cash_ops'] as const)(
  'of two %s entered twice',
  table => {
    async function open(days: readonly string[] = []) {
      const twins = await openTwins();
      const {enter, remove, isOne} = twins.kinds[table];
      const ids = twins.devices.map((device, at) => {
        twins.later(60);
        twins.desk.deps.at(twins.deps.now());
        return enter(device, days[at]);
      });
      await twins.sync(...twins.devices, ...twins.devices);
      const live = `SELECT id FROM ${table} WHERE deleted_at IS NULL AND ${isOne}`;
      const standing = () => twins.devices.map(({db}) => column(db, live).length);
      // Both devices must hold both entries first. Otherwise a single one at the end might only
      // mean that the other had never arrived.
      expect(standing()).toEqual([2, 2]);
      const removeOn = (device: Device, at: number) => remove(device.db, ids[at]!, device.deps);
      return {...twins, removeOn, standing};
    }

    test('one stays where each device deletes another one', async () => {
      const {books, desk, removeOn, sync, standing} = await open();
      removeOn(books, 0);
      removeOn(desk, 1);
      await sync(books, desk, books, desk);
      expect(standing()).toEqual([1, 1]);
    });

    // SAYINGS allows no days between twin write-offs or moves, so two of different days are not
    // the same entry. Works may lie one day apart, and purchases and customer payments have limits
    // drawn from DAYS_APART.
    const isOfAnyDay = table !== 'writeoffs' && table !== 'stock_moves';
    test.runIf(isOfAnyDay)('one stays of those of two days, too', async () => {
      const {books, desk, removeOn, sync, standing} = await open([DAY, '2026-03-11']);
      removeOn(books, 0);
      removeOn(desk, 1);
      await sync(books, desk, books, desk);
      expect(standing()).toEqual([1, 1]);
    });

    // Here the phone has decided about both entries. The desk's deletion of the second agrees with
    // that and is no reason to restore anything.
    test('none stays that one device has deleted both of', async () => {
      const {books, desk, removeOn, sync, standing} = await open();
      removeOn(books, 0);
      removeOn(books, 1);
      removeOn(desk, 1);
      await sync(books, desk, books, desk);
      expect(standing()).toEqual([0, 0]);
    });

    test('none stays where the second one is deleted once the first is known to be gone', async () => {
      const {books, desk, removeOn, sync, standing} = await open();
      removeOn(books, 0);
      // The desk hears of the first deletion before it makes its own, so it removes what it knows
      // to be the last one, and that has to hold.
      await sync(books, desk);
      removeOn(desk, 1);
      await sync(desk, books);
      expect(standing()).toEqual([0, 0]);
    });
  },
);

test.each<[string, [number, number]]>([
  ['phone', [0, 1]],
  ['desk', [1, 0]],
])(
  'one payment stays where the one that the phone has corrected is deleted later on the desk, the %s sending first',
  async (_, [first, second]) => {
    const {books, desk, devices, kinds, sync, later} = await openTwins();
    const {enter, remove} = kinds.cash_ops;
    const [own, other] = devices.map(device => enter(device)) as [string, string];
    await sync(books, desk, books);
    remove(books.db, other, books.deps);
    // Only the note changes. Amount, kind and category, by which payments are compared, stay the
    // same, so this is still a twin of the deleted one.
    updateCashOp(books.db, own, {...getCashOp(books.db, own), note: 'На карту'}, books.deps);
    // Two hours on, the desk's deletion is clearly later than the phone's correction.
    later(7200);
    desk.deps.at(books.deps.now());
    remove(desk.db, own, desk.deps);
    await sync(devices[first]!);
    // One device has corrected the payment that the other has deleted, so whichever sends second
    // stops at a conflict. Syncing with true gets it past that, and the further rounds let both
    // devices settle on the same books.
    expect(await devices[second]!.sync()).toMatchObject({kind: 'conflict'});
    for (const device of [devices[second]!, ...devices, ...devices]) {
      expect(await device.sync(true)).toMatchObject(DONE);
    }
    for (const {db} of devices) {
      const paid = "SELECT amount FROM cash_ops WHERE deleted_at IS NULL AND kind = 'in'";
      expect(column(db, paid)).toEqual([900]);
    }
  },
);

test('a corrected work is not taken for a deleted one', async () => {
  const {books, desk, devices, kinds, done, sync} = await openTwins();
  const [first, second] = devices.map(device => kinds.outputs.enter(device));
  await sync(...devices, ...devices);
  // The correction to 20 makes 7,000.00. If it passed for a deletion, the desk's work of 30 would
  // come back and a second total would stand beside this one.
  updateOutput(books.db, first!, done(20), books.deps);
  deleteOutput(desk.db, second!, desk.deps);
  await sync(books, desk, books);
  for (const {db} of devices) {
    expect(column(db, 'SELECT total FROM outputs WHERE deleted_at IS NULL')).toEqual([7_000_00]);
  }
});
