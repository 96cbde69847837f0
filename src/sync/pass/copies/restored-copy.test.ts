/*
 * Checks what becomes of objects, cards, wishes, prices, purchases and payments when a phone goes
 * back to a copy while a second device, the desk, has gone on working. The tests set the clocks of
 * the devices by hand, since which change is the later one decides what stands. Calling the
 * function that takeCopy gives puts the copy back into the database it came from, or into another
 * one passed to it. After that the devices sync in turn, and the tests compare what is live on
 * them and, in some cases, on the server.
 */
import {expect, test} from 'vitest';
import {deleteBuyItem, updateBuyItem} from '#/ledger/buying/buy-list';
import {deletePurchase, splitPurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {renameObject, setObjectStatus} from '#/ledger/objects/objects';
import {deleteNorm, listNorms, upsertNorm} from '#/ledger/prices/norms';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {setWorkTypePrice} from '#/ledger/prices/work-types';
import {updateMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteObject} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {createReport, saveReport} from '#/reports/records/records';
import {teamHasOutgoing} from '#/sync/capture/state';
import {takeCopy} from '../../../../tests/backup/copies';
import {expectRefused} from '../../../../tests/books/books';
import {liveInScope, liveOnServer} from '../../../../tests/sync/expected-records';
import {column, openSyncingBooks, PUSH} from '../../../../tests/sync/syncing-books';
import {OWNER, syncingPhone} from '../../../../tests/sync/syncing-phone';
import type {Device} from '../../../../tests/sync/three-devices';

/** A phone and the browser on the desk, which hold the same. */
async function openDevices() {
  const books = await openSyncingBooks();
  const {db, deps, object, material, priced, wish} = books;
  const shed = object('Сарай');
  priced('Розетка', 300);
  priced('Полка', 400, 'шт', shed);
  const [cable, work] = [material(), column(db, 'SELECT id FROM work_types')[0]!];
  upsertNorm(db, {work_type_id: work, material_id: cable, qty_per_unit: 3}, deps);
  const wanted = wish();
  const desk = await books.secondPhone();
  // The first phone sends, the desk takes it in, and the first phone syncs once more, so that both
  // start level and a later difference comes from the acts alone.
  for (const device of [books, desk, books]) await device.sync();
  const elsewhere = (object_id: string | null) => ({
    name: 'Клеммы',
    object_id,
    who: 'self' as const,
  });
  const acts = {
    'takes the wish off the house': on => updateBuyItem(on.db, wanted, elsewhere(null), on.deps),
    'wants it for another owner’s object': on =>
      updateBuyItem(on.db, wanted, elsewhere(books.crewObject()), on.deps),
    'deletes the wish': on => deleteBuyItem(on.db, wanted, on.deps),
    'deletes the norm': on => deleteNorm(on.db, listNorms(on.db)[0]!.id, on.deps),
    'deletes the shed': on => deleteObject(on.db, shed, on.deps),
    'renames the shed': on => renameObject(on.db, shed, 'Баня', on.deps),
    'buys for the shed': on =>
      createManualPurchase(
        on.db,
        {
          ...{doc_date: '2026-03-10', object_id: shed},
          items: [{material_id: cable, qty: 1, price: 100}],
        },
        on.deps,
      ),
    'asks 500 for the work': on => setWorkTypePrice(on.db, work, 500, on.deps),
  } satisfies Record<string, (on: Device) => unknown>;
  function act(device: Device, names: readonly (keyof typeof acts)[], hour: number): void {
    // All acts of one call share a single moment; only different calls can be ordered by time.
    device.deps.at(`2026-05-04T${hour}:00:00.000Z`);
    for (const name of names) acts[name](device);
  }
  const live = (columns: string, table: string) =>
    column<string | number>(
      db,
      `SELECT ${columns} FROM ${table} WHERE deleted_at IS NULL ORDER BY 1`,
    );
  const story = () => ({
    objects: live('name', 'objects'),
    wishes: live("coalesce(object_id, 'никуда')", 'buy_items'),
    norms: live('qty_per_unit', 'consumption_norms'),
    bought: live('total', 'purchases'),
    lines: live('price', 'object_works'),
    works: live('default_price', 'work_types'),
  });
  return {...books, desk, shed, act, acts, story};
}

type Devices = Awaited<ReturnType<typeof openDevices>>;
type Acts = (keyof Devices['acts'])[];

// The phone acts at 10 and the desk at 11. A shed deleted at 10 stays deleted while the desk
// leaves it alone, but a purchase made for it at 11 brings it back with its price line, so lines
// are [300, 400] again. Renamed as well, it stands as a second 'Баня' beside the one that the
// books already have.
test.each<[unsent: Acts, onDesk: Acts, Partial<ReturnType<Devices['story']>>]>([
  [['takes the wish off the house'], [], {wishes: ['никуда']}],
  [['takes the wish off the house', 'deletes the wish'], [], {wishes: []}],
  [['wants it for another owner’s object'], [], {}],
  [['deletes the norm'], [], {norms: []}],
  [['deletes the shed'], [], {objects: ['Баня', 'Дом'], lines: [300]}],
  [
    ['deletes the shed'],
    ['buys for the shed'],
    {objects: ['Баня', 'Дом', 'Сарай'], lines: [300, 400], bought: [100]},
  ],
  [
    ['deletes the shed'],
    ['buys for the shed', 'renames the shed'],
    {objects: ['Баня', 'Баня', 'Дом'], lines: [300, 400], bought: [100]},
  ],
])('a copy is restored of a phone that %j unsent, the desk %j', async (unsent, onDesk, outcome) => {
  const books = await openDevices();
  const {db, desk, act, story, onServer} = books;
  act(books, unsent, 10);
  // Taken before any sync, so the copy itself carries the unsent acts, and putting it back must
  // not lose them.
  const restore = takeCopy(db);
  act(desk, onDesk, 11);
  await desk.sync();
  restore();
  for (const device of [books, desk, books]) {
    expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  }
  // Only the fields that a case names are compared. The case with {} passes here whatever the
  // story is and rests on the checks below.
  expect(story()).toMatchObject(outcome);
  // Of another owner's object this account's server never hears.
  const places = new Set(onServer('buy_items').map(({data}) => data.object_id));
  const objects = onServer('objects').map(({id}) => id);
  // A wish sent with the foreign id would name an object that the server lacks, and would fail
  // here.
  expect(objects).toEqual(expect.arrayContaining([...places]));
  const sent = liveOnServer(onServer(), () => null);
  for (const device of [db, desk.db]) {
    expect(teamHasOutgoing(device)).toBe(false);
    // What each device holds live is compared with the server's own records, so two devices that
    // agree on something wrong don't pass.
    expect(liveInScope(device, () => null, sent)).toEqual(sent);
  }
});

test('what was changed on the desk since an old copy was made stays', async () => {
  const books = await openDevices();
  const {db, desk, act, story} = books;
  // Taken before the desk acts. The phone then learns of the new price by syncing and forgets it
  // again with the restore, so its row is older than the server's.
  const restore = takeCopy(db);
  act(desk, ['asks 500 for the work', 'buys for the shed'], 11);
  for (const device of [desk, books]) await device.sync();
  restore();
  for (const device of [books, desk]) await device.sync();
  // The 500 has replaced the price of one work, and the other keeps its 400. Had the old row won,
  // the former price would be back in place of 500.
  expect(story().works).toEqual([400, 500]);
  expect(column(desk.db, 'SELECT default_price FROM work_types ORDER BY 1')).toEqual([400, 500]);
});

test('a card keeps the name that the desk gave it before the copy was made, whatever was bought since', async () => {
  const {db, deps, material, buy, site, sync, secondPhone} = await openSyncingBooks();
  const cable = material();
  buy(cable, 10, 100, site);
  const desk = await secondPhone();
  for (const device of [{sync}, desk]) await device.sync();
  desk.deps.at('2026-05-04T10:00:00.000Z');
  const card = {name: 'Кабель ВВГ', unit: 'м', is_consumable: false};
  updateMaterial(desk.db, cable, card, desk.deps);
  await desk.sync();
  // The purchase comes an hour after the new name, on a phone that hasn't heard of it. It mustn't
  // count as a later change of the card, or the old name would win.
  deps.at('2026-05-04T11:00:00.000Z');
  buy(cable, 1, 100, site);
  // Copied and put back at once: the contents stay as they are, but the next sync has to treat
  // them as a restored copy.
  takeCopy(db)();
  for (const device of [{db, sync}, desk]) {
    expect(await device.sync()).toMatchObject({kind: 'done'});
    expect(column(device.db, 'SELECT name FROM materials')).toEqual(['Кабель ВВГ']);
  }
});

test('an object stays deleted in a copy although the desk had corrected what was deleted before it', async () => {
  const {db, deps, material, buy, object, sync, secondPhone} = await openSyncingBooks();
  const [cable, shed] = [material(), object('Сарай')];
  const purchase = buy(cable, 10, 100, shed);
  const desk = await secondPhone();
  for (const device of [{sync}, desk]) await device.sync();
  // The correction to 12 reaches the server at 10, and the phone deletes the purchase at 11
  // without having seen it. The corrected purchase still names the shed, and must not call it back
  // to life.
  desk.deps.at('2026-05-04T10:00:00.000Z');
  const items = [{material_id: cable, qty: 12, price: 100}];
  updatePurchase(desk.db, purchase, {doc_date: '2026-03-10', object_id: shed, items}, desk.deps);
  await desk.sync();
  deps.at('2026-05-04T11:00:00.000Z');
  deletePurchase(db, purchase, deps);
  deleteObject(db, shed, deps);
  takeCopy(db)();
  for (const device of [{db, sync}, desk]) {
    expect(await device.sync()).toMatchObject({kind: 'done'});
    const names = column(device.db, 'SELECT name FROM objects WHERE deleted_at IS NULL');
    expect(names).not.toContain('Сарай');
  }
});

test('a restored copy that lacks nothing sends nothing, and so disturbs no other device', async () => {
  const {db, desk, act, sync, standIn} = await openDevices();
  // The desk doesn't sync yet, so the server has nothing that the copy lacks.
  act(desk, ['renames the shed', 'asks 500 for the work'], 11);
  takeCopy(db)();
  // Counted after the restore and just before the sync, so that the pushes made while the books
  // were set up don't matter.
  const sent = standIn.requests(PUSH).length;
  expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  expect(standIn.requests(PUSH)).toHaveLength(sent);
  expect(await desk.sync()).toMatchObject({kind: 'done'});
});

test('restored twice before its answer is out, a phone keeps all that came of the later correction', async () => {
  const {db, deps, site, object, material, secondPhone, sync, standIn} = await openSyncingBooks();
  const lines = [material(), material({name: 'Труба'})].map(id => ({material_id: id, price: 100}));
  // Quantities are matched to the two materials by position: bought(5) is one line of the first
  // material, and a third quantity would find no material.
  const bought = (...qty: number[]) => ({
    ...{doc_date: '2026-03-10', object_id: site},
    items: qty.map((part, i) => ({...lines[i]!, qty: part})),
  });
  const purchase = createManualPurchase(db, bought(1, 2), deps);
  const shed = object('Сарай');
  const desk = await secondPhone();
  for (const device of [{sync}, desk]) await device.sync();

  deps.at('2026-05-04T10:00:00.000Z');
  const [pipe] = column(db, 'SELECT id FROM purchase_items WHERE qty = 2');
  // The line of 2 goes to the shed as a purchase of 200, and the first id returned belongs to the
  // part that stays, worth 100.
  const [stays] = splitPurchase(db, purchase, [pipe!], shed, deps);
  desk.deps.at('2026-05-04T11:00:00.000Z');
  updatePurchase(desk.db, purchase, bought(9, 9), desk.deps);
  await desk.sync();
  deps.at('2026-05-04T12:00:00.000Z');
  // This correction at 12 is later than the desk's at 11, which was made to the whole purchase as
  // it stood before the split. So 500 has to stand, and the desk's 1800 has to go.
  updatePurchase(db, stays, bought(5), deps);
  takeCopy(db)();
  // The push is lost on its way, so the phone has already weighed the copy against the server but
  // the outcome is not out yet.
  standIn.faults.dropRequest(PUSH);
  expect(await sync()).toMatchObject({kind: 'retry'});
  // The second restore starts from the state that the cut sync left behind. If that state lost
  // track of what is still to be sent, the 200 or the 500 would be missing below.
  takeCopy(db)();

  for (const device of [{db, sync}, desk]) {
    expect(await device.sync()).toMatchObject({kind: 'done'});
    const totals = column(device.db, 'SELECT total FROM purchases WHERE deleted_at IS NULL');
    expect(totals.sort()).toEqual([200, 500]);
  }
});

test('what the desk has corrected since does not come back from the trash of a copy', async () => {
  const books = await openSyncingBooks();
  const {db, deps, site, later} = books;
  const paid = (amount: number) => ({
    ...({kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const),
    ...{amount, object_id: site},
  });
  const payment = createCashOp(db, paid(500), deps);
  const desk = await books.secondPhone();
  for (const device of [books, desk]) await device.sync();
  later(60);
  deleteCashOp(db, payment, deps);
  later(60);
  // The desk's clock is set to the phone's, a minute after the deletion, which makes the
  // correction to 700 the later act.
  desk.deps.at(deps.now());
  updateCashOp(desk.db, payment, paid(700), desk.deps);
  await desk.sync();
  takeCopy(db)();
  for (const device of [books, desk, books]) {
    expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  }
  const line = listTrash(db, deps)[0]!;
  const refusal = 'Запись уже на месте - её исправили позже';
  // The payment of 500 still lies in the trash, but its corrected successor is live. Bringing it
  // back would book the same money twice, as 500 and 700.
  expectRefused(db, () => restoreFromTrash(db, line.id, deps), refusal);
  expect(column(db, 'SELECT amount FROM cash_ops WHERE deleted_at IS NULL')).toEqual([700]);
});

/** What the owner has done since yesterday's copy, on the phone that is lost by now. */
test.each<[string, query: string, value: unknown]>([
  [
    'a payment is deleted',
    "SELECT count(*) FROM cash_ops WHERE kind = 'in' AND deleted_at IS NULL",
    0,
  ],
  ['a purchase is deleted', 'SELECT count(*) FROM purchases WHERE deleted_at IS NULL', 2],
  ['a price is raised', 'SELECT price FROM object_works', 450],
  ['a work costs more', 'SELECT default_price FROM work_types', 900],
  ['the object is done', "SELECT status FROM objects WHERE name = 'Дом'", 'done'],
  ['a report is accepted', 'SELECT accepted_by FROM reports', 'Пётр'],
  ['more cable is bought and used', 'SELECT own_qty FROM material_stock', 13],
])("yesterday's copy on a new phone: %s, and that stands", async (_, query, value) => {
  // Each case goes through the same steps and differs only in the query at the end, which must
  // give exactly one row.
  const books = await openSyncingBooks();
  const {db, deps, site, material, buy, priced, standIn} = books;
  const [material_id, line] = [material(), priced('Розетка', 300)];
  const onSite = {material_id, object_id: site};
  buy(material_id, 10, 100, site);
  // Bought twice alike, so that one can be deleted: with the 5 added later, two of three purchases
  // remain, and the stock is 10 + 10 - 10 + 5 - 2 = 13.
  const doubled = buy(material_id, 10, 100, site);
  const received = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
  const payment = createCashOp(db, {...received, amount: 500, object_id: site}, deps);
  const report = createReport(db, site, () => [], deps);
  const desk = await books.secondPhone();
  for (const device of [books, desk, books]) await device.sync();
  const restore = takeCopy(db);

  // An hour passes after the copy, so each act below is later than the row that the copy holds.
  books.later(3600);
  deletePurchase(db, doubled, deps);
  deleteCashOp(db, payment, deps);
  setObjectWorkPrice(db, line, 450, deps);
  setWorkTypePrice(db, column(db, 'SELECT id FROM work_types')[0]!, 900, deps);
  saveReport(db, report, {accepted_at: deps.now(), accepted_by: 'Пётр'}, deps);
  buy(material_id, 5, 100, site);
  createManualWriteoff(db, {...onSite, qty: 2}, deps);
  setObjectStatus(db, site, 'done', deps);
  // The lost phone sends everything before it goes; from here on only the server and the desk can
  // know of it.
  await books.sync();

  const phone = await syncingPhone(standIn);
  restore(phone.db);
  await phone.signIn(OWNER);
  for (const device of [phone, desk, phone]) {
    expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  }
  // The desk is asked too, since the phone could otherwise be right itself and still have sent
  // yesterday's rows to the others.
  for (const device of [phone, desk]) expect(column(device.db, query)).toEqual([value]);
});
