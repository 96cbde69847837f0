/*
 * Lets a phone and a desk buy, correct and use material, syncs them and compares the average price
 * and the write-off costs on both. The average isn't sent, so each device has to work it out from
 * the records that arrive; the expected figures are mostly means weighted by the stock left at
 * each purchase. Whatever is done between two rounds of `meet` is still unknown to the other
 * device, and that gap is what most tests turn on.
 */
import {expect, test} from 'vitest';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {forgetTeamSync} from '#/sync/pass/step-store';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Waiting} from '../../../../tests/sync/syncing-phone';
import type {Device} from '../../../../tests/sync/three-devices';

const DAY = '2026-04-06';

async function openDevices() {
  const books = await openSyncingBooks();
  const {site: object_id, material} = books;
  const material_id = material();
  const desk = await books.secondPhone();
  let minute = 0;
  // One counter serves both devices, so each act made through these helpers is a minute later than
  // the one before, whoever does it. Tests that call the ledger directly don't move it, and a 61st
  // act would give an invalid time.
  const at = ({deps}: Device) => deps.at(`${DAY}T10:${String(minute++).padStart(2, '0')}:00.000Z`);
  const lines = (qty: number, price: number) => ({
    ...{doc_date: DAY, object_id},
    items: [{material_id, qty, price}],
  });
  return {
    ...{phone: books, desk, lines},
    buy: (device: Device, qty: number, price: number): string => {
      at(device);
      return createManualPurchase(device.db, lines(qty, price), device.deps);
    },
    correct: (device: Device, purchase: string, qty: number, price: number): void => {
      at(device);
      updatePurchase(device.db, purchase, lines(qty, price), device.deps);
    },
    use: (device: Device, qty: number): void => {
      at(device);
      createManualWriteoff(device.db, {material_id, object_id, qty}, device.deps);
    },
    meet: async (): Promise<void> => {
      for (const device of [books, desk, books]) {
        expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
      }
    },
    prices: () =>
      [books, desk].map(
        ({db}) =>
          column<number>(db, `SELECT avg_price FROM materials WHERE id = '${material_id}'`)[0],
      ),
    // Sorted by when they were made, so that both devices' lists can be compared place by place.
    costs: () =>
      [books, desk].map(({db}) =>
        column<number>(
          db,
          'SELECT cost FROM writeoffs WHERE deleted_at IS NULL ORDER BY created_at',
        ),
      ),
  };
}

test('what was bought on the phone costs the same at the desk, and in the next mix', async () => {
  const {phone, desk, buy, use, meet, prices, costs} = await openDevices();
  buy(phone, 100, 47_00);
  await meet();
  expect(prices()).toEqual([47_00, 47_00]);
  use(desk, 10);
  // The desk has 90 left at 47_00 and adds 90 at 57_00, which makes 52_00.
  buy(desk, 90, 57_00);
  await meet();
  expect(prices()).toEqual([52_00, 52_00]);
  use(phone, 1);
  await meet();
  expect(costs()).toEqual([
    [470_00, 52_00],
    [470_00, 52_00],
  ]);
});

test('what the desk has used at a price that was old by then tells nobody the price', async () => {
  const {phone, desk, buy, use, meet, prices} = await openDevices();
  buy(phone, 50, 100);
  await meet();
  buy(phone, 50, 300);
  // The desk still reckons with 100 here, while the phone is at (50 * 100 + 50 * 300) / 100 = 200.
  // Buying 10 more at 200 leaves 200 only if the older price in this write-off isn't believed.
  use(desk, 10);
  await meet();
  buy(desk, 10, 200);
  await meet();
  expect(prices()).toEqual([200, 200]);
});

test.each([
  ['phone', 'desk'],
  ['desk', 'phone'],
] as const)(
  'what the desk has used without knowing of a purchase costs what it would have: the %s sends first',
  async (...inTurn) => {
    const {buy, use, meet, prices, costs, ...devices} = await openDevices();
    buy(devices.phone, 10, 900_00);
    await meet();
    buy(devices.phone, 30, 980_00);
    // Entered when the desk knows only 900_00; with the second purchase the price is (10 * 900_00
    // + 30 * 980_00) / 40 = 960_00, and the write-off has to follow.
    use(devices.desk, 9);
    for (const name of inTurn) await devices[name].sync();
    await meet();
    expect(prices()).toEqual([960_00, 960_00]);
    expect(costs()).toEqual([[9 * 960_00], [9 * 960_00]]);
  },
);

// Of the 10 used, 4 were in stock at 120 and 6 were short, so these take the price of what the
// desk enters: 4 * 120 + 6 * 150 = 1380. From two parts they take 2 at 150 first, then 4 at 200.
// With the receipt deleted, all 10 fall back to 120.
test.each<[string, act: (books: Awaited<ReturnType<typeof openDevices>>) => unknown, cost: number]>(
  [
    ['bought there', ({desk, buy}) => buy(desk, 10, 150), 4 * 120 + 6 * 150],
    [
      'bought there in two parts',
      ({desk, buy}) => [buy(desk, 2, 150), buy(desk, 8, 200)],
      4 * 120 + 2 * 150 + 4 * 200,
    ],
    [
      'corrected at once',
      ({desk, buy, correct}) => correct(desk, buy(desk, 10, 1500), 10, 150),
      4 * 120 + 6 * 150,
    ],
    [
      'corrected later',
      async ({desk, buy, correct, meet}) => {
        const mistyped = buy(desk, 10, 1500);
        // The wrong price goes round before it is corrected, so costs already worked out from 1500
        // have to be undone.
        await meet();
        correct(desk, mistyped, 10, 150);
      },
      4 * 120 + 6 * 150,
    ],
    [
      'deleted later',
      async ({desk, buy, meet}) => {
        const wrong = buy(desk, 10, 1500);
        await meet();
        deletePurchase(desk.db, wrong, desk.deps);
      },
      10 * 120,
    ],
  ],
)(
  'what the phone has used before the receipt came costs what the desk has entered for it: %s',
  async (_, act, cost) => {
    // The desk enters its receipt either knowing of the phone's write-off or not; the cost must be
    // the same.
    for (const isTold of [true, false]) {
      const books = await openDevices();
      const {phone, buy, use, meet, costs} = books;
      buy(phone, 4, 120);
      await meet();
      use(phone, 10);
      if (isTold) await meet();
      await act(books);
      await meet();
      // A cost that changes in the first round may need a second one to reach the other device.
      await meet();
      expect(costs()).toEqual([[cost], [cost]]);
    }
  },
);

test('what the desk has used before is left out of the next mix', async () => {
  const {phone, desk, buy, use, meet, prices} = await openDevices();
  buy(phone, 50, 100);
  await meet();
  use(desk, 40);
  // The phone buys without knowing that only 10 are left: (10 * 100 + 10 * 300) / 20 = 200. Mixed
  // with all 50, it would be about 133.
  buy(phone, 10, 300);
  await meet();
  expect(prices()).toEqual([200, 200]);
});

test('what both buy at the same time is mixed on both', async () => {
  const {phone, desk, buy, meet, prices} = await openDevices();
  buy(phone, 10, 100);
  await meet();
  buy(phone, 10, 400);
  buy(desk, 20, 200);
  // Until now the phone has 250 and the desk about 167; together it is (10 * 100 + 10 * 400 + 20 *
  // 200) / 40 = 225.
  await phone.sync();
  await desk.sync();
  await desk.sync(true);
  await meet();
  expect(prices()).toEqual([225, 225]);
});

test('a purchase corrected or deleted on the phone has its new price at the desk', async () => {
  const {phone, buy, lines, meet, prices} = await openDevices();
  const first = buy(phone, 100, 40_00);
  const second = buy(phone, 100, 60_00);
  await meet();
  expect(prices()).toEqual([50_00, 50_00]);
  // (100 * 50_00 + 100 * 60_00) / 200 = 55_00; without the second purchase 50_00 is left.
  updatePurchase(phone.db, first, lines(100, 50_00), phone.deps);
  await meet();
  expect(prices()).toEqual([55_00, 55_00]);
  deletePurchase(phone.db, second, phone.deps);
  await meet();
  expect(prices()).toEqual([50_00, 50_00]);
});

test('a correction that has lost to a later one leaves no price behind', async () => {
  const {phone, desk, buy, lines, meet, prices} = await openDevices();
  buy(phone, 10, 100);
  // `pipe` is declared on the next line, which works because the function is first called after
  // that.
  const pipes = (qty: number) => ({...lines(0, 0), items: [{material_id: pipe, qty, price: 100}]});
  const pipe = phone.material({name: 'Труба'});
  const purchase = createManualPurchase(phone.db, pipes(10), phone.deps);
  await meet();
  phone.deps.at(`${DAY}T11:00:00.000Z`);
  // The phone turns the line of pipes into 10 of the other material at 500, which alone would lift
  // its price to 300. The desk's version is an hour later and keeps the pipes, so the price has to
  // return to 100.
  updatePurchase(phone.db, purchase, lines(10, 500), phone.deps);
  desk.deps.at(`${DAY}T12:00:00.000Z`);
  updatePurchase(desk.db, purchase, pipes(12), desk.deps);
  for (const device of [desk, phone, desk]) await device.sync(true);
  expect(prices()).toEqual([100, 100]);
});

// Corrections of different fields are both kept; where both change the price, the desk's 130 wins,
// being the later one.
test.each<[onPhone: object | null, onDesk: object | null, price: number]>([
  [{price: 120}, null, 120],
  [null, {price: 120}, 120],
  [{price: 120}, {supplier: 'Леруа'}, 120],
  [{supplier: 'Леруа'}, {price: 120}, 120],
  [{price: 120}, {price: 130}, 130],
  [{price: 120, qty: 20}, {price: 130}, 130],
])(
  'the phone corrects a purchase to %j, the desk to %j: all that was used costs %i',
  async (onPhone, onDesk, price) => {
    for (const isDeskFirst of [false, true]) {
      const {phone, desk, buy, use, lines, meet, prices, costs} = await openDevices();
      const purchase = buy(phone, 10, 100);
      use(phone, 2);
      await meet();
      for (const [device, change] of [
        [phone, onPhone],
        [desk, onDesk],
      ] as const) {
        // One use before the correction and one after it on each device: the first is booked at
        // the old price and has to be costed again.
        use(device, 1);
        const {items, ...bought} = lines(10, 100);
        // The change goes into both the purchase and its line, so a case can name a field of
        // either; spreading null adds nothing.
        const corrected = {...bought, ...change, items: [{...items[0]!, ...change}]};
        if (change) updatePurchase(device.db, purchase, corrected, device.deps);
        use(device, 1);
      }
      const order = isDeskFirst ? [desk, phone, desk] : [phone, desk, phone];
      for (const device of order) await device.sync(true);
      await meet();
      // The phone's 2 come first, then two single uses on the phone and two at the desk; at 120
      // that is 240 and four times 120.
      const used = [2, 1, 1, 1, 1].map(qty => qty * price);
      expect([prices(), costs()]).toEqual([
        [price, price],
        [used, used],
      ]);
    }
  },
);

test('a long receipt has its prices at the desk although the app was ended meanwhile', async () => {
  let isEnded = false;
  // While `isEnded` is set, each pause fails. Prices are worked out ten cards at a time with a
  // pause between, so of 25 cards a part stays undone.
  const waiting: Waiting = (name, work) =>
    isEnded && name === 'pause' ? Promise.reject(new Error('Ended')) : work();
  const {db, deps, site, material, secondPhone, sync} = await openSyncingBooks();
  const desk = await secondPhone(waiting);
  const cards = Array.from({length: 25}, (_, i) => material({name: `Кабель ${i}`}));
  for (const [hour, price] of [100, 300].entries()) {
    deps.at(`${DAY}T1${hour}:00:00.000Z`);
    const items = cards.map(material_id => ({material_id, qty: 1, price}));
    createManualPurchase(db, {doc_date: DAY, object_id: site, items}, deps);
    await sync();
    // Only the second receipt is cut short; the desk's outcome isn't checked, as the sync may fail
    // there.
    isEnded = price === 300;
    await desk.sync();
  }
  isEnded = false;
  forgetTeamSync(desk.db);
  desk.deps.at(`${DAY}T12:00:00.000Z`);
  expect(await desk.sync()).toMatchObject({kind: 'done'});
  // One of each card at 100 and one at 300 make 200. A card left at its old price would show up as
  // a second value.
  expect(column(desk.db, 'SELECT DISTINCT avg_price FROM materials')).toEqual([200]);
});
