/*
 * Plays two phones that each change the same purchase or move without hearing of the other, and
 * checks that after syncing the goods are counted once and in the right warehouse. A warehouse
 * belongs to one phone: asked for the object `null`, `placeQty` answers for the phone whose books
 * it reads. Both helpers first bring the phones level. The tests then set each phone's clock by
 * hand, as the hour of an entry can decide which one stands, and sync in a chosen order.
 */
import {expect, test} from 'vitest';
import {getPurchaseForEdit, splitPurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createMove, deleteMove, updateMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {takeCopy} from '../../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';

const DAY = '2026-03-10';

/** 10 m of cable were bought for the house, and 4 m more came there from the phone's warehouse. */
async function openDevices() {
  const books = await openSyncingBooks();
  const {db, deps, site, material, buy, later} = books;
  const material_id = material();
  const purchase = buy(material_id, 10, 100, site);
  later(60);
  const moved = (qty: number) => ({material_id, to_object_id: site, qty, move_date: DAY});
  const items = (qty: number) => [{material_id, qty, price: 100}];
  createManualPurchase(db, {doc_date: DAY, object_id: null, items: items(20)}, deps);
  later(60);
  // Of the 20 m in the phone's warehouse 4 m go to the house, so the tests start from 16 m there
  // and from none in the desk's.
  const move = createMove(db, moved(4), deps);
  const desk = await books.secondPhone();
  for (const device of [books, desk, books]) await device.sync();
  const acts = {
    'books the purchase to the warehouse': on =>
      updatePurchase(on.db, purchase, {doc_date: DAY, object_id: null, items: items(10)}, on.deps),
    'corrects the purchase to 12 m': on =>
      updatePurchase(on.db, purchase, {doc_date: DAY, object_id: site, items: items(12)}, on.deps),
    'corrects the move to 2 m': on => updateMove(on.db, move, moved(2), on.deps),
    'deletes the move': on => deleteMove(on.db, move, on.deps),
    'brings the move back': on =>
      restoreFromTrash(on.db, listTrash(on.db, on.deps)[0]!.id, on.deps),
    'corrects what came back to 3 m'(on) {
      const [back] = column(on.db, 'SELECT id FROM stock_moves WHERE deleted_at IS NULL');
      updateMove(on.db, back!, moved(3), on.deps);
    },
  } satisfies Record<string, (on: typeof desk) => unknown>;
  // Sets the clock once, so acts named together share one time. They run in the order given: a
  // move must be deleted before it can be brought back.
  function act(on: typeof desk, names: readonly (keyof typeof acts)[], hour: number): void {
    on.deps.at(`2026-05-04T${hour}:00:00.000Z`);
    for (const name of names) acts[name](on);
  }
  const inWarehouses = () =>
    [books, desk].map(device => placeQty(device.db, material_id, null).own);
  return {phone: books, desk, act, inWarehouses};
}

test.each([
  [10, 11],
  [11, 10],
])(
  'the phone books a purchase to its warehouse at %i, the desk corrects it at %i: as corrected it lies there',
  async (atPhone, atDesk) => {
    const {phone, desk, act, inWarehouses} = await openDevices();
    act(phone, ['books the purchase to the warehouse'], atPhone);
    act(desk, ['corrects the purchase to 12 m'], atDesk);
    for (const device of [desk, phone, desk]) {
      expect(await device.sync()).toMatchObject({kind: 'done'});
    }
    // The 16 m that lay there and the purchase at 12 m give 28 m: the phone's place and the desk's
    // figure both stand, whichever was entered first.
    expect(inWarehouses()).toEqual([28, 0]);
  },
);

test('what the desk has taken from its own warehouse is not given to the phone, whose later correction stands', async () => {
  const {phone, desk, act, inWarehouses} = await openDevices();
  act(desk, ['corrects the move to 2 m'], 10);
  act(phone, ['deletes the move'], 11);
  for (const device of [desk, phone]) await device.sync(true);
  // Deleting the move at 11 puts its 4 m back on the 16 m. The desk's 2 m, entered at 10, take
  // nothing from here.
  expect(inWarehouses()[0]).toBe(20);
});

test.each([
  ['the desk has taken it from its own', [], [16, 0]],
  ['the phone has corrected it to 3 m', ['corrects what came back to 3 m'], [17, 0]],
] as const)(
  'both bring back a move out of the warehouse, and one stands: %s',
  async (_, corrected, metres) => {
    const {phone, desk, act, inWarehouses} = await openDevices();
    act(phone, ['deletes the move'], 10);
    act(desk, ['deletes the move'], 11);
    for (const device of [phone, desk, phone]) await device.sync(true);
    // After both deletions the phone's warehouse holds 20 m again. Taking the move out once leaves
    // 16 m, or 17 m when the phone has corrected it to 3 m. The desk brings it back an hour later
    // in both cases, yet its own warehouse must end at 0.
    act(phone, ['brings the move back', ...corrected], 12);
    act(desk, ['brings the move back'], 13);
    for (const device of [desk, phone, desk]) await device.sync(true);
    expect(inWarehouses()).toEqual(metres);
  },
);

/** The phone has booked the pipe of a purchase apart, and the desk, an hour later, has corrected the whole. */
async function openSplitPurchase(isToWarehouse: boolean) {
  const phone = await openSyncingBooks();
  const {db, deps, site, material, object} = phone;
  const [cable, pipe] = [material(), material({name: 'Труба'})];
  const bought = (qty: number, of = [cable, pipe]) => ({
    ...{doc_date: DAY, object_id: site},
    items: of.map(material_id => ({material_id, qty, price: 100})),
  });
  const purchase = createManualPurchase(db, bought(10), deps);
  const target = isToWarehouse ? null : object('Сарай');
  const desk = await phone.secondPhone();
  for (const device of [phone, desk, phone]) await device.sync();
  deps.at('2026-05-04T10:00:00.000Z');
  const {items} = getPurchaseForEdit(db, purchase)!;
  const line = items.find(item => item.material_id === pipe)!.id;
  // Later corrections must name the ids given here and by `updatePurchase` below. The first id of
  // the split is the part that keeps the cable.
  const [stays] = splitPurchase(db, purchase, [line], target, deps);
  desk.deps.at('2026-05-04T11:00:00.000Z');
  const corrected = updatePurchase(desk.db, purchase, bought(12), desk.deps);
  const totals = () =>
    [phone, desk].map(device =>
      column(device.db, 'SELECT total FROM purchases WHERE deleted_at IS NULL'),
    );
  return {phone, desk, cable, pipe, bought, stays, corrected, totals};
}

test.each([
  ['the phone hears of it', false],
  ['a copy of the phone does', true],
])(
  'of a purchase that the phone has split and the desk corrected later, no part stays in the warehouse: %s',
  async (_, isRestored) => {
    const {phone, desk, pipe, totals} = await openSplitPurchase(true);
    for (const device of [phone, desk]) await device.sync(true);
    if (isRestored) takeCopy(phone.db)();
    for (const device of [phone, desk]) await device.sync(true);
    // Two lines of 12 at 100 make 2400. A part left over from the split would show as a second
    // total.
    expect(totals()).toEqual([[2400], [2400]]);
    for (const {db} of [phone, desk]) expect(placeQty(db, pipe, null).own).toBe(0);
  },
);

test('of a split purchase no part stays beside the latest correction, although one had won over an earlier one', async () => {
  const {phone, desk, cable, bought, stays, corrected, totals} = await openSplitPurchase(false);
  await desk.sync();
  phone.deps.at('2026-05-04T12:00:00.000Z');
  // The phone hasn't synced since the split, so it corrects its cable part knowing nothing of the
  // desk's figure of 11 o'clock, which the server already has. This entry is later than that one
  // and earlier than the desk's next.
  updatePurchase(phone.db, stays, bought(11, [cable]), phone.deps);
  desk.deps.at('2026-05-04T13:00:00.000Z');
  updatePurchase(desk.db, corrected, bought(13), desk.deps);
  for (const device of [phone, desk, phone, desk]) await device.sync(true);
  // Two lines of 13 at 100 make 2600. Neither the phone's 11 of cable nor the pipe booked to the
  // shed may stay beside them.
  expect(totals()).toEqual([[2600], [2600]]);
});
