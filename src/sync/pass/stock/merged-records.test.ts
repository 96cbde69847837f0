/*
 * Merges cards or corrects records on one device and checks that prices and stock come out the
 * same on the other. What matters is the order of entry, the card a record was entered on and the
 * time it got its price, which the receiving device has to work out for itself. One clock counter
 * serves all devices, so each step is later than the one before, whoever takes it. Expected
 * figures are sums that change if two cards or two moments get mixed.
 */
import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {recostZeroWriteoffs} from '#/ledger/money/home-money';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';

async function openPhone() {
  const books = await openSyncingBooks();
  const {db, deps, site, material} = books;
  const [cable, double] = [material(), material({name: 'Кабель ВВГ'})];
  let hour = 0;
  // Sets the device's clock an hour past the last step of any device. Months count from 0, so the
  // first call gives 01:00 on 6 April.
  const later = ({deps}: Pick<Device, 'deps'> = books) =>
    deps.at(new Date(Date.UTC(2026, 3, 6, ++hour)).toISOString());
  return {
    ...{...books, cable, double, later},
    buy: (material_id: string, qty: number, price: number): string => {
      later();
      return books.buy(material_id, qty, price, site);
    },
    use: (material_id: string, qty: number): void => {
      later();
      createManualWriteoff(db, {material_id, object_id: site, qty}, deps);
    },
    correct: (device: Device, purchase: string, price: number): void => {
      later(device);
      const {purchase: old, items} = getPurchaseForEdit(device.db, purchase)!;
      const mended = items.map(item => ({...item, price}));
      updatePurchase(device.db, purchase, {...old, items: mended}, device.deps);
    },
    meet: async (...devices: Device[]): Promise<void> => {
      for (const device of [...devices, ...devices]) {
        // Unlike a meeting that may repeat a conflict, this one fails on any result but "done".
        expect(await device.sync()).toMatchObject({kind: 'done'});
      }
    },
    // The average price of the kept card, and the cost of each live write-off whatever its card.
    figures: ({db}: Device) => [
      column(db, `SELECT avg_price FROM materials WHERE id = '${cable}'`)[0],
      column(db, 'SELECT cost FROM writeoffs WHERE deleted_at IS NULL'),
    ],
  };
}

const DESKS = ['knew both cards', 'came after the merge'] as const;

test.each(DESKS)('a price of before a merge is corrected at a desk that %s', async desk => {
  const phone = await openPhone();
  const {db, deps, cable, double, buy, use, later, meet, correct, figures} = phone;
  buy(cable, 300, 60_00);
  const mistyped = buy(double, 40, 900_00);
  use(double, 30);
  // A desk that comes after the merge never sees the purchase on its first card, so it can't learn
  // that from a change of card.
  const early = desk === 'knew both cards' ? await phone.secondPhone() : null;
  if (early) await meet(phone, early);
  later();
  mergeMaterials(db, cable, double, deps);
  await phone.sync();
  const device = early ?? (await phone.secondPhone());
  await meet(phone, device);
  correct(device, mistyped, 90_00);
  await meet(device, phone);
  // The 30 used were all of the second card: 30 × 90.00 = 2700.00. Its other 10 join the 300: (300
  // × 60.00 + 10 × 90.00) / 310 = 60.97. Mixed before the use, all 340 would share one average and
  // the cost would be wrong.
  const right = [60_97, [2_700_00]];
  expect([device, phone].map(figures)).toEqual([right, right]);
});

test('what got its price later follows it at a desk that came after', async () => {
  const phone = await openPhone();
  const {db, deps, cable, buy, use, later, meet, correct, figures} = phone;
  // Used before anything was bought, so it has no price until it is recosted below.
  use(cable, 20);
  const mistyped = buy(cable, 100, 45_00);
  later();
  recostZeroWriteoffs(db, [cable], deps);
  await phone.sync();
  const desk = await phone.secondPhone();
  await meet(phone, desk);
  correct(desk, mistyped, 4_50);
  await meet(desk, phone);
  // 20 × 4.50 = 90.00: the use has to follow the purchase that priced it, although it was entered
  // earlier.
  const right = [4_50, [90_00]];
  expect([desk, phone].map(figures)).toEqual([right, right]);
});

test('what was corrected on one device keeps its place in the order on the other', async () => {
  const phone = await openPhone();
  const {db, deps, site, cable, buy, use, later, meet, correct, figures} = phone;
  const mistyped = buy(cable, 200, 450_00);
  use(cable, 100);
  buy(cable, 100, 54_00);
  later();
  const [used] = column<string>(db, 'SELECT id FROM writeoffs');
  // The corrected write-off is made after the second purchase but has to keep its place before it.
  updateWriteoff(db, used!, {material_id: cable, object_id: site, qty: 10}, deps);
  await phone.sync();
  const desk = await phone.secondPhone();
  await meet(phone, desk);
  correct(desk, mistyped, 45_00);
  await meet(desk, phone);
  // 10 × 45.00 = 450.00. Placed after the second purchase, it would take the average of 200 at
  // 45.00 and 100 at 54.00, which is 48.00, and cost 480.00.
  for (const device of [phone, desk]) expect(figures(device)[1]).toEqual([450_00]);
});

test.each([
  ['before the merge', 'phone'],
  ['before the merge', 'desk'],
  ['after the merge', 'phone'],
  ['after the merge', 'desk'],
  ['and tells it before the merge', 'desk'],
] as const)(
  'a desk that has used more of one card than lay there takes it from the other: %s, the %s sends first',
  async (when, first) => {
    const phone = await openPhone();
    const {db, deps, site, cable, double, buy, use, later, meet} = phone;
    buy(double, 20, 50_00);
    use(double, 16);
    buy(cable, 10, 50_00);
    const desk = await phone.secondPhone();
    await meet(phone, desk);
    const merge = () => {
      later();
      mergeMaterials(db, cable, double, deps);
    };
    // The desk isn't told, so it still uses the card that the phone has just merged away.
    if (when === 'after the merge') merge();
    later(desk);
    createManualWriteoff(desk.db, {material_id: double, object_id: site, qty: 10}, desk.deps);
    // Here the server knows of the shortage before there is a merge.
    if (when === 'and tells it before the merge') await meet(desk, phone);
    if (when !== 'after the merge') merge();
    const devices = first === 'phone' ? [phone, desk] : [desk, phone];
    await meet(...devices);
    for (const device of devices) {
      // 20 - 16 leave 4 of the second card, so the desk's 10 are 6 short. The other card's 10
      // cover these and 4 remain.
      expect(placeQty(device.db, cable, site).own).toBe(4);
      // The shortage must not be taken from the warehouse, where nothing lies.
      expect(placeQty(device.db, cable, null).own).toBe(0);
      expect(getMaterialOrThrow(device.db, cable).stock_qty).toBe(4);
    }
  },
);

test.each(['phone', 'desk'])(
  'two cards that each device has joined into the other one cost the same on both: the %s sends first',
  async first => {
    const phone = await openPhone();
    const {cable, double, buy, later, meet} = phone;
    buy(cable, 25, 480_00);
    buy(double, 10, 50_00);
    const desk = await phone.secondPhone();
    await meet(phone, desk);
    later();
    mergeMaterials(phone.db, cable, double, phone.deps);
    later(desk);
    // The other way round than on the phone: each device drops the card that the other one keeps.
    mergeMaterials(desk.db, double, cable, desk.deps);
    await meet(...(first === 'phone' ? [phone, desk] : [desk, phone]));
    const cards = ({db}: Device) =>
      [cable, double].map(id => {
        const {stock_qty, avg_price} = getMaterialOrThrow(db, id);
        return [stock_qty, avg_price];
      });
    // Both merges take effect, so the cards stay and swap their purchases: the 10 at 50.00 move to
    // the first and the 25 at 480.00 to the second.
    expect(cards(phone)).toEqual([
      [10, 50_00],
      [25, 480_00],
    ]);
    expect(cards(desk)).toEqual(cards(phone));
  },
);
