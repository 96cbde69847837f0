/*
 * Checks that stock, cost and buying entries made on two devices apart from each other come
 * together by syncing alone, with no question to the user. openDevices enters purchases, a move
 * and a write-off, brings them to a second device by syncing, and returns named acts that can be
 * done on either device, with a story that reads the resulting quantities and costs. The tables
 * pair an act on the phone with one on the desk and expect the same story on both afterwards. The
 * last two tests do the like with open wishes on the buy list.
 */
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {addBuyItem, listOpenBuy, updateBuyItem} from '#/ledger/buying/buy-list';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {column, openSyncingBooks, PUSH} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';

const DAY = '2026-03-10';

/** For the house 10 m of cable were bought at 100 and 10 m at 200, of which 15 m are used and 2 m in the shed. */
async function openDevices() {
  const books = await openSyncingBooks();
  const {db, deps, site, object, material, buy, later} = books;
  // With resource_objects at 4, one use of the drill bears a quarter of its price: bought at
  // 4000_00, it costs 1000_00 per use.
  const [cable, pipe, drill] = [
    material(),
    material({name: 'Труба'}),
    material({name: 'Бур', unit: 'шт', is_reusable: true, resource_objects: 4}),
  ];
  const shed = object('Сарай');
  // A card travels once something names it.
  addBuyItem(db, {name: 'Бур', material_id: drill, object_id: site, who: 'self'}, deps);
  // Time moves on before each entry, so that the two receipts, the move and the write-off have a
  // definite order.
  const [first, second] = [100, 200].map(price => {
    later(60);
    return buy(cable, 10, price, site);
  }) as [string, string];
  later(60);
  const place = {material_id: cable, from_object_id: site, to_object_id: shed};
  createMove(db, {...place, qty: 2, move_date: DAY}, deps);
  later(60);
  const used = createManualWriteoff(db, {material_id: cable, object_id: site, qty: 15}, deps);
  // The second device joins once the entries exist, so the ids kept in first, second and used name
  // the same records on both, which the acts rely on.
  const desk = await books.secondPhone();
  for (const device of [books, desk, books]) await device.sync();

  // A correction hands over the whole purchase, just as a new one does. object_id falls back to
  // the house only when it is left out; an explicit null is kept and means the warehouse.
  const bought = (
    qty: number,
    price: number,
    material_id = cable,
    object_id: string | null = site,
  ) => ({
    ...{doc_date: DAY, object_id},
    items: [{material_id, qty, price}],
  });
  const corrects = (id: string, qty: number, price: number) => (on: Device) =>
    updatePurchase(on.db, id, bought(qty, price), on.deps);
  // The phrases are keys and test titles at once. satisfies checks the shape but keeps the exact
  // keys, so Act is a union of them and a misspelt act in a table fails to compile.
  const acts = {
    'buys 5 m': on => createManualPurchase(on.db, bought(5, 150), on.deps),
    'uses 1 m': on =>
      createManualWriteoff(on.db, {material_id: cable, object_id: site, qty: 1}, on.deps),
    'corrects the first price to 120': corrects(first, 10, 120),
    'corrects the second price to 240': corrects(second, 10, 240),
    'corrects the first quantity to 1 m': corrects(first, 1, 100),
    'deletes the write-off': on => deleteWriteoff(on.db, used, on.deps),
    'has 100 m of pipe in the warehouse, and 40 m on the house'(on) {
      createManualPurchase(on.db, bought(100, 50_00, pipe, null), on.deps);
      // Without from_object_id the move takes from the warehouse: 40 of the 100 m go to the house.
      createMove(on.db, {material_id: pipe, to_object_id: site, qty: 40, move_date: DAY}, on.deps);
    },
    'has got 20 m of pipe for nothing, and uses 10 m'(on) {
      // Free is a known price, not a missing one: the 10 m used cost 0 and must go on costing 0
      // when the desk then buys the same pipe at 50_00.
      createManualPurchase(on.db, bought(20, 0, pipe), on.deps);
      createManualWriteoff(on.db, {material_id: pipe, object_id: site, qty: 10}, on.deps);
    },
    'buys more pipe': on => createManualPurchase(on.db, bought(20, 50_00, pipe), on.deps),
    'uses 10 m of pipe': on =>
      createManualWriteoff(on.db, {material_id: pipe, object_id: site, qty: 10}, on.deps),
    'has a drill in the warehouse': on =>
      createManualPurchase(on.db, bought(1, 4000_00, drill, null), on.deps),
    'uses the drill': on =>
      createUse(on.db, {material_id: drill, object_id: site, use_date: DAY}, on.deps),
  } satisfies Record<string, (on: Device) => unknown>;
  // Deleted rows are left out, so a deleted write-off gives an empty list and not its old cost.
  const costs = (of: Database, table: string, id: string) =>
    column<number>(
      of,
      `SELECT cost FROM ${table} WHERE material_id = '${id}' AND deleted_at IS NULL ORDER BY created_at`,
    );
  const story = (of: Database) => ({
    cable: [site, shed].map(place => placeQty(of, cable, place).own),
    pipe: placeQty(of, pipe, site).own,
    costs: costs(of, 'writeoffs', cable),
    pipeCosts: costs(of, 'writeoffs', pipe),
    drill: costs(of, 'material_uses', drill),
  });
  // Reads the phone's database alone, whichever device has acted.
  const warehouse = () => placeQty(db, cable, null).own;
  return {...books, phone: books as Device, desk, acts, story, warehouse};
}

type Books = Awaited<ReturnType<typeof openDevices>>;
type Act = keyof Books['acts'];

// The house starts with 20 − 2 − 15 = 3 m: two purchases of 5 make 13, one purchase and 1 m used
// make 7. Cost follows the average price: 120 and 240 give 180, and 15 × 180 = 2700. With the
// first receipt cut to 1 m the house has had 1 + 10 − 2 = 9, which remain if the write-off goes; 5
// m more make 14, still fewer than the 15 used, hence 0.
test.each<[phone: Act, desk: Act, Partial<ReturnType<Books['story']>>]>([
  ['buys 5 m', 'buys 5 m', {cable: [13, 2]}],
  ['buys 5 m', 'uses 1 m', {cable: [7, 2]}],
  ['corrects the first price to 120', 'corrects the second price to 240', {costs: [2700]}],
  ['corrects the second price to 240', 'corrects the first price to 120', {costs: [2700]}],
  // Of the 15 m the house then gives 9, and the warehouse of whoever corrects it the rest, till more comes there.
  ['corrects the first quantity to 1 m', 'buys 5 m', {cable: [0, 2]}],
  ['corrects the first quantity to 1 m', 'deletes the write-off', {cable: [9, 2], costs: []}],
  ['deletes the write-off', 'corrects the first quantity to 1 m', {cable: [9, 2], costs: []}],
])('the phone %j and an hour later the desk %j: nobody has to decide', async (...given) => {
  const [onPhone, onDesk, outcome] = given;
  // The times of the acts are fixed while the order of sending is tried both ways, as the outcome
  // must not depend on who reaches the server first. Each round needs fresh devices because the
  // acts change the books.
  for (const isPhoneFirst of [true, false]) {
    const {phone, desk, acts, story} = await openDevices();
    phone.deps.at('2026-05-04T10:00:00.000Z');
    acts[onPhone](phone);
    desk.deps.at('2026-05-04T11:00:00.000Z');
    acts[onDesk](desk);
    const [first, second] = isPhoneFirst ? [phone, desk] : [desk, phone];
    for (const device of [first, second, first, second]) {
      expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
    }
    for (const {db} of [phone, desk]) expect(story(db)).toMatchObject(outcome);
  }
});

test('what the phone had taken from its warehouse comes back there when the desk has deleted the write-off', async () => {
  const {phone, desk, acts, warehouse} = await openDevices();
  acts['corrects the first quantity to 1 m'](phone);
  // The house has 1 + 10 − 2 = 9 m for the 15 used; the other 6 come out of the phone's warehouse,
  // which goes below zero.
  expect(warehouse()).toBe(-6);
  acts['deletes the write-off'](desk);
  // The desk deleted the write-off without knowing of those 6 m, so the phone must give them back
  // itself when the deletion arrives.
  for (const device of [desk, phone]) await device.sync();
  expect(warehouse()).toBe(0);
});

// For the pipe, 40 − 10 = 30 m are left and 10 × 50_00 = 500_00 is the cost; for the drill it is
// 4000_00 / 4 = 1000_00. The phone holds these receipts in its warehouse, yet the desk must end
// with the same costs.
test.each<[phone: Act, desk: Act, Partial<ReturnType<Books['story']>>]>([
  [
    'has 100 m of pipe in the warehouse, and 40 m on the house',
    'uses 10 m of pipe',
    {pipe: 30, pipeCosts: [500_00]},
  ],
  ['has got 20 m of pipe for nothing, and uses 10 m', 'buys more pipe', {pipeCosts: [0]}],
  ['has a drill in the warehouse', 'uses the drill', {drill: [1000_00]}],
])(
  'the phone %j, then the desk %j: what is used costs something as soon as a device knows the price',
  async (onPhone, onDesk, outcome) => {
    const {phone, desk, acts, story, standIn} = await openDevices();
    phone.deps.at('2026-05-04T10:00:00.000Z');
    acts[onPhone](phone);
    await phone.sync();
    await desk.sync();
    desk.deps.at('2026-05-04T11:00:00.000Z');
    acts[onDesk](desk);
    for (const device of [desk, phone, desk]) await device.sync();
    for (const {db} of [phone, desk]) expect(story(db)).toMatchObject(outcome);
    // Once both agree, a further round must push nothing. Devices that answered each other's
    // recounted costs with new ones would never come to rest.
    const sent = standIn.requests(PUSH).length;
    for (const device of [phone, desk]) await device.sync();
    expect(standIn.requests(PUSH)).toHaveLength(sent);
  },
);

/**
 * For 'wants' the number is the new size of the wish, for 'buys' the amount bought.
 */
type Wanting = ['wants' | 'buys', qty: number];

// Purchases on two devices are not added up: 60 bought leaves 40 open on the phone, 30 bought
// leaves 70 on the desk, and the desk's later 70 holds, not 10. Likewise 100 bought at the desk
// closes the wish of 100 it knows, though the phone has raised it to 150.
test.each<[phone: Wanting, desk: Wanting, open: number[]]>([
  [['buys', 60], ['buys', 30], [70]],
  [['buys', 60], ['buys', 100], []],
  [['wants', 150], ['buys', 100], []],
  [['wants', 150], ['wants', 120], [120]],
])(
  'of 100 m that are wanted the phone %j, then the desk %j: the later one holds, and nobody has to decide',
  async (onPhone, onDesk, open) => {
    for (const isPhoneFirst of [true, false]) {
      const phone = await openSyncingBooks();
      const {site, material, buy, later} = phone;
      const cable = material();
      // This metre is bought before the wish exists and takes nothing off its 100.
      buy(cable, 1, 100, site);
      const wish = {name: '', material_id: cable, qty: 100, object_id: site, who: 'self'} as const;
      const wanted = addBuyItem(phone.db, wish, phone.deps);
      const desk = await phone.secondPhone();
      for (const device of [phone, desk]) await device.sync();
      for (const [{db, deps}, [act, qty]] of [[phone, onPhone] as const, [desk, onDesk] as const]) {
        later(60);
        // later moves the phone's clock, so the desk borrows that clock; with its own, its act
        // would not be sure to come second.
        const own = {...deps, now: () => phone.deps.now()};
        const items = [{material_id: cable, qty, price: 100}];
        if (act === 'wants') updateBuyItem(db, wanted, {...wish, qty}, own);
        else createManualPurchase(db, {doc_date: DAY, object_id: site, items}, own);
      }
      const [first, second] = isPhoneFirst ? [phone, desk] : [desk, phone];
      for (const device of [first, second, first]) {
        expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
      }
      for (const {db} of [phone, desk]) {
        expect(listOpenBuy(db).map(({qty}) => qty)).toEqual(open);
      }
    }
  },
);

test('what was bought for one object counts for no wish of another one that was told in the same breath', async () => {
  const phone = await openSyncingBooks();
  const {site, object, material, buy, later} = phone;
  const [cable, dacha] = [material(), object('Дача')];
  buy(cable, 1, 100, site);
  buy(cable, 1, 100, dacha);
  const wish = {name: '', material_id: cable, qty: 100, who: 'self'} as const;
  // Both wishes are added with no later between them, so time cannot tell them apart. Only the id
  // of the first, for site, is kept, and both devices change that one below.
  const [wanted] = [site, dacha].map(object_id =>
    addBuyItem(phone.db, {...wish, object_id}, phone.deps),
  );
  const desk = await phone.secondPhone();
  for (const device of [phone, desk]) await device.sync();
  later(60);
  // Leaves 100 − 60 = 40 open for the dacha. The wish for site must not shrink by it and ends at
  // the desk's later 120.
  buy(cable, 60, 100, dacha);
  for (const [{db, deps}, qty] of [[phone, 150] as const, [desk, 120] as const]) {
    later(60);
    const own = {...deps, now: () => phone.deps.now()};
    updateBuyItem(db, wanted!, {...wish, object_id: site, qty}, own);
  }
  for (const device of [phone, desk, phone]) await device.sync();
  for (const {db} of [phone, desk]) {
    expect(listOpenBuy(db).map(({qty, object_id}) => [object_id, qty])).toEqual([
      [site, 120],
      [dacha, 40],
    ]);
  }
});
