/*
 * Restores copies of the books, on the same phone or on another one, and checks what syncing makes
 * of the stock afterwards, above all of the warehouse, which is the place with the object id null.
 * The usual path is that records go to the server, a copy is taken, more is booked and synced, the
 * copy replaces the books, and the next sync has to fit the two together. Clocks are moved on by
 * hand between the steps, so that what was booked before the copy and after it differs in time.
 */
import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createObject} from '#/ledger/objects/objects';
import {listMaterials} from '#/ledger/stock/materials';
import {createMove, deleteMove, updateMove} from '#/ledger/stock/moves';
import {purchasesLost} from '#/ledger/stock/overdrawn';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {takeCopy} from '../../../../tests/backup/copies';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import {OWNER, syncingPhone} from '../../../../tests/sync/syncing-phone';

const DAY = '2026-03-10';

/** Of 60 m in the warehouse 2 m were used on the house, and 10 m have gone there. */
async function stocked() {
  const books = await openSyncingBooks();
  const {db, deps, site, material, later} = books;
  const material_id = material();
  const items = (qty: number) => [{material_id, qty, price: 100}];
  createManualPurchase(db, {doc_date: DAY, object_id: null, items: items(60)}, deps);
  later(60);
  const onSite = {material_id, object_id: site};
  // Booked before the move, while the house has nothing of its own, so these 2 m come out of the
  // warehouse. After the move it is left with 60 - 2 - 10 = 48 m, and the books with 58 m in all.
  const writeoff = createManualWriteoff(db, {...onSite, qty: 2}, deps);
  later(60);
  const moved = (qty: number) => ({material_id, to_object_id: site, qty, move_date: DAY});
  const move = createMove(db, moved(10), deps);
  later(60);
  await books.sync();
  // Closures, so that a test can take its copy first and book one of these afterwards.
  const acts = {
    'use 12 m': () => createManualWriteoff(db, {...onSite, qty: 12}, deps),
    'use 5 m of the warehouse': () => createManualWriteoff(db, {...onSite, qty: 15}, deps),
    'have used 6 m': () => updateWriteoff(db, writeoff, {...onSite, qty: 6}, deps),
    'delete the write-off': () => deleteWriteoff(db, writeoff, deps),
    'have moved 7 m': () => updateMove(db, move, moved(7), deps),
    'delete the move': () => deleteMove(db, move, deps),
    'carry 3 m back': () =>
      createMove(db, {material_id, from_object_id: site, qty: 3, move_date: DAY}, deps),
    'buy 8 m for the house': () =>
      createManualPurchase(db, {doc_date: DAY, object_id: site, items: items(8)}, deps),
  };
  return {
    ...books,
    acts,
    inWarehouse: (of = db) => placeQty(of, material_id, null).own,
    // Reads the first material listed, which is enough while the books hold just one.
    total: (of = db) => listMaterials(of)[0]!.stock_qty,
  };
}

type Acts = (keyof Awaited<ReturnType<typeof stocked>>['acts'])[];

// Each figure starts from 48 m. Using 12 m empties the 10 m on the house first and takes 2 m from
// the warehouse, hence 46. Raising the old write-off from 2 m to 6 m takes 4 m more, hence 44. A
// purchase for the house goes past the warehouse and leaves 48.
test.each<[Acts, number]>([
  [['use 12 m'], 46],
  [['use 5 m of the warehouse'], 43],
  [['have used 6 m'], 44],
  [['delete the write-off'], 50],
  [['have moved 7 m'], 51],
  [['delete the move'], 58],
  [['carry 3 m back'], 51],
  [['buy 8 m for the house'], 48],
])('since yesterday’s copy the owner %j: the warehouse is as he left it', async (acts, metres) => {
  const books = await stocked();
  const restore = takeCopy(books.db);
  for (const act of acts) {
    books.later(3600);
    books.acts[act]();
  }
  await books.sync();
  const phone = await syncingPhone(books.standIn);
  // Done before the phone signs in, so that its first sync already meets the restored books.
  restore(phone.db);
  await phone.signIn(OWNER);
  expect(await phone.sync()).toMatchObject({kind: 'done'});
  expect(books.inWarehouse()).toBe(metres);
  // The total is checked beside the place: the warehouse could be right while metres are missing
  // on the house.
  expect([books.inWarehouse(phone.db), books.total(phone.db)]).toEqual([metres, books.total()]);
});

test('what the desk has made of its own records since the copy is not taken from the phone’s warehouse', async () => {
  const phone = await stocked();
  const {db, site, later, inWarehouse} = phone;
  const [material_id] = listMaterials(db).map(({id}) => id) as [string];
  const desk = await phone.secondPhone();
  // Moves the time on before it hands out the desk's deps, so each change booked with them is
  // later than the one before.
  const onDesk = () => {
    later(60);
    desk.deps.at(phone.deps.now());
    return desk.deps;
  };
  const onSite = (qty: number) => ({material_id, object_id: site, qty});
  for (const device of [phone, desk, phone]) await device.sync();
  const [first, second] = [11, 12].map(qty => createManualWriteoff(desk.db, onSite(qty), onDesk()));
  for (const device of [desk, phone]) await device.sync();
  // Taken once the phone has heard of the write-offs of 11 and 12, so that the desk then changes
  // records which the copy already holds.
  const [before, restore] = [inWarehouse(), takeCopy(db)];
  updateWriteoff(desk.db, first!, onSite(15), onDesk());
  deleteWriteoff(desk.db, second!, onDesk());
  restoreFromTrash(desk.db, listTrash(desk.db, desk.deps)[0]!.id, onDesk());
  // The desk sends its changes before the phone is put back, so the restored rows meet newer ones
  // on the server.
  await desk.sync();
  restore();
  later(60);
  for (const device of [phone, desk, phone]) await device.sync(true);
  expect(inWarehouse()).toBe(before);
});

test('cards that were merged since the copy are merged there at what their stock has cost', async () => {
  const {db, deps, sync, later, site, material, buy} = await openSyncingBooks();
  const [kept, dropped] = [material(), material({name: 'Провод'})];
  for (const [material_id, price] of [
    [kept, 150],
    [dropped, 250],
  ] as const) {
    buy(material_id, 50, price);
    later(60);
    createManualWriteoff(db, {material_id, object_id: site, qty: 20}, deps);
    later(60);
  }
  await sync();
  const restore = takeCopy(db);
  mergeMaterials(db, kept, dropped, deps);
  await sync();
  restore();
  later(60);
  await sync();
  // Each card has 50 - 20 = 30 left, so the merged one has 60 at (30 × 150 + 30 × 250) / 60 = 200.
  expect(listMaterials(db)).toMatchObject([{id: kept, stock_qty: 60, avg_price: 200}]);
});

test('what was used of cards that were merged since the copy costs what it did, restored and taken back', async () => {
  const {db, deps, sync, later, site, material, buy} = await openSyncingBooks();
  const [dropped, kept] = [material(), material({name: 'Провод'})];
  const use = (material_id: string, qty: number) => {
    later(60);
    createManualWriteoff(db, {material_id, object_id: site, qty}, deps);
    later(60);
  };
  buy(dropped, 40, 95_00);
  use(dropped, 30);
  await sync();
  const restore = takeCopy(db);
  buy(kept, 60, 99_00);
  // The card has 40 - 30 = 10 left, so this overdraws it by 30, and the merge brings that shortage
  // to the card with 60.
  use(dropped, 40);
  await sync();
  mergeMaterials(db, kept, dropped, deps);
  use(kept, 10);
  await sync();
  const costs = () =>
    column<number>(db, 'SELECT cost FROM writeoffs WHERE deleted_at IS NULL ORDER BY created_at');
  const before = costs();
  // Has to be taken before the loop, which replaces the books: first by those from before the
  // merge, then by these.
  const undo = takeCopy(db);
  for (const replace of [restore, undo]) {
    later(60);
    replace();
    await sync();
    expect(costs()).toEqual(before);
  }
});

test('what a new phone has used of the warehouse, and the old one hasn’t heard of, is gone from the copy that is restored there', async () => {
  const old = await stocked();
  const {site, later, inWarehouse} = old;
  const phone = await syncingPhone(old.standIn);
  await phone.signIn(OWNER);
  await phone.sync();
  const [material_id] = listMaterials(phone.db).map(({id}) => id) as [string];
  const use = (qty: number) => {
    later(60);
    phone.deps.at(old.deps.now());
    return createManualWriteoff(phone.db, {material_id, object_id: site, qty}, phone.deps);
  };
  const used = use(15);
  await phone.sync();
  // The old phone hasn't synced since the 15 m were used, so its copy lacks that write-off.
  const restore = takeCopy(old.db);
  restore(phone.db);
  await phone.sync();
  // Of the 15 m the house gave its 10 and the warehouse 5, hence 48 - 5 = 43. The house is empty,
  // so that is the total too.
  expect([inWarehouse(phone.db), old.total(phone.db)]).toEqual([43, 43]);
  later(60);
  phone.deps.at(old.deps.now());
  // The copy lacks this row, so the edit relies on the sync having brought it back. The 5 m more
  // come from the warehouse: 43 - 5 = 38.
  updateWriteoff(phone.db, used, {material_id, object_id: site, qty: 20}, phone.deps);
  expect(inWarehouse(phone.db)).toBe(38);
});

test('a phone with a warehouse of its own gets just what the copy of another one says', async () => {
  const old = await stocked();
  const desk = await old.secondPhone();
  for (const device of [old, desk, old]) await device.sync();
  const [material_id] = listMaterials(desk.db).map(({id}) => id) as [string];
  const items = [{material_id, qty: 7, price: 100}];
  createManualPurchase(desk.db, {doc_date: DAY, object_id: null, items}, desk.deps);
  // The desk hasn't synced its purchase, so the 7 m reach the other phone through the copy alone.
  const restore = takeCopy(desk.db);
  restore(old.db);
  await old.sync();
  // The 48 m that lay here before the restore are neither kept nor added.
  expect(old.inWarehouse()).toBe(7);
});

test('what a desk has used stays off the warehouse of a phone that takes a restore back', async () => {
  const phone = await stocked();
  const {db, site, later, inWarehouse} = phone;
  const desk = await phone.secondPhone();
  for (const device of [phone, desk, phone]) await device.sync();
  const restore = takeCopy(db);
  later(60);
  desk.deps.at(phone.deps.now());
  const [material_id] = listMaterials(db).map(({id}) => id) as [string];
  createManualWriteoff(desk.db, {material_id, object_id: site, qty: 15}, desk.deps);
  for (const device of [desk, phone]) await device.sync();
  // `undo` holds the desk's write-off, which `restore` lacks. The phone syncs after each of them,
  // and the desk no more.
  const [before, undo] = [inWarehouse(), takeCopy(db)];
  for (const replace of [restore, undo]) {
    later(60);
    replace();
    await phone.sync();
  }
  expect(inWarehouse()).toBe(before);
});

test('an old copy that is taken back leaves a new phone its own warehouse', async () => {
  const {db, deps, site, material, buy, later, sync, standIn} = await openSyncingBooks();
  const gutter = material();
  await sync();
  const old = takeCopy(db);
  later(60);
  buy(gutter, 40, 480_00);
  createManualWriteoff(db, {material_id: gutter, object_id: site, qty: 26}, deps);
  await sync();

  const phone = await syncingPhone(standIn);
  phone.deps.at(deps.now());
  await phone.signIn(OWNER);
  await phone.sync();
  const pipe = [
    {new_material: {name: 'Труба', unit: 'м', is_consumable: false}, qty: 10, price: 600_00},
  ];
  createManualPurchase(phone.db, {doc_date: DAY, items: pipe}, phone.deps);
  await phone.sync();
  // Leaves out places that are empty, so a row of zero makes no difference.
  const lying = () =>
    column(phone.db, 'SELECT own_qty FROM material_stock WHERE object_id IS NULL AND own_qty <> 0');
  const [before, undo] = [lying(), takeCopy(phone.db)];
  old(phone.db);
  await phone.sync();
  undo(phone.db);
  // Looked at before the sync as well, which tells a fault of the copy from one of the sync.
  expect(lying()).toEqual(before);
  await phone.sync();
  expect(lying()).toEqual(before);
});

test('what was bought and moved to an object since the copy lacks its purchase, and what is used after it doesn’t', async () => {
  const {db, deps, site, material, buy, later, sync, standIn} = await openSyncingBooks();
  const [screw, cable] = [material({name: 'Саморез', unit: 'шт'}), material()];
  buy(cable, 10, 100);
  const move = (material_id: string, qty: number) =>
    createMove(db, {material_id, to_object_id: site, qty, move_date: DAY}, deps);
  move(cable, 5);
  const old = takeCopy(db);
  later(60);
  buy(screw, 500, 5_00);
  move(screw, 500);
  later(60);
  createManualWriteoff(db, {material_id: screw, object_id: site, qty: 100}, deps);
  await sync();

  const phone = await syncingPhone(standIn);
  old(phone.db);
  await phone.signIn(OWNER);
  await phone.sync();
  later(60);
  const restoredAt = deps.now();
  // The phone's clock starts from the same moment that `purchasesLost` is given, so the write-off
  // of cable can't count as older than the restore.
  phone.deps.at(restoredAt);
  const shop = createObject(phone.db, {name: 'Магазин'}, phone.deps);
  createManualWriteoff(phone.db, {material_id: cable, object_id: shop, qty: 9}, phone.deps);
  const lacking = [screw, cable].map(id => placeQty(phone.db, id, null).own);
  // The move of 500 screws came without its purchase, and the 100 used lay on the object already.
  // Of the cable 10 - 5 = 5 were left, and using 9 makes -4.
  expect(lacking).toEqual([-500, -4]);
  // Both are below zero, but the cable got there by a use after the restore.
  expect(purchasesLost(phone.db, restoredAt)).toEqual(new Set([screw]));
});
