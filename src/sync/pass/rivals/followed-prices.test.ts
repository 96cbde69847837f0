/*
 * Lets the phone raise a price while an output is entered on either device, then syncs and expects
 * both databases to hold the same line price and totals. The cases differ in which act comes
 * first, in the day of the work and in whether a price is given. Each act moves one shared clock
 * on, so the order of calls decides which is later.
 */
import {expect, test} from 'vitest';
import {createOutput} from '#/ledger/output/outputs';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';

/** The phone raises the price of plastering from 600 to 700; 16 m² are recorded. */
async function openDevices() {
  const phone = await openSyncingBooks();
  const plaster = phone.priced('Штукатурка', 600, 'м²');
  phone.work(plaster, 16);
  const desk = await phone.secondPhone();
  for (const device of [phone, desk]) await device.sync();
  let minute = 0;
  // Both devices draw on one counter, so acts are a minute apart in the order they are called; the
  // single digit has room for ten, 10:00 to 10:09.
  const at = ({deps}: Device) => deps.at(`2026-05-04T10:0${minute++}:00.000Z`);
  const sync = async () => {
    for (const device of [phone, desk, phone]) {
      expect(await device.sync()).toMatchObject({kind: 'done'});
    }
  };
  const raise = () => {
    at(phone);
    setObjectWorkPrice(phone.db, plaster, 700, phone.deps);
  };
  // Without a price the line takes the one its device knows at that moment; the default day lies
  // before the rise.
  const enter = (on: Device, price?: number, work_date = '2026-03-12') => {
    at(on);
    const items = [{object_work_id: plaster, qty: 10, price}];
    const work = {object_id: phone.site, work_date, items, writeoffs: []};
    return createOutput(on.db, work, on.deps);
  };
  return {phone: phone as Device, desk: desk as Device, sync, raise, enter};
}

type Books = Awaited<ReturnType<typeof openDevices>>;

const DAY_OF_RISE = '2026-05-04';

test.each<[string, (books: Books) => unknown, number]>([
  [
    'is entered later',
    ({desk, raise, enter}) => [raise(), enter(desk, undefined, DAY_OF_RISE)],
    700,
  ],
  [
    'is entered later and sent first',
    async ({desk, raise, enter}) => {
      // The desk hasn't synced since the rise, so it enters the work at 600, and its output is on
      // the server before the new price.
      raise();
      enter(desk, undefined, DAY_OF_RISE);
      await desk.sync();
    },
    700,
  ],
  [
    'was entered before',
    ({desk, raise, enter}) => [enter(desk, undefined, DAY_OF_RISE), raise()],
    600,
  ],
  ['is entered later for a day before', ({desk, raise, enter}) => [raise(), enter(desk)], 600],
  [
    'has a price of its own',
    ({desk, raise, enter}) => [raise(), enter(desk, 650, DAY_OF_RISE)],
    650,
  ],
  [
    'is entered at the old price where the new one is known',
    ({phone, raise, enter}) => [raise(), enter(phone, 600, DAY_OF_RISE)],
    600,
  ],
])(
  'work takes the price that another device has raised by then, as it does on one device: what %s',
  async (_, does, price) => {
    const books = await openDevices();
    await does(books);
    await books.sync();
    await books.sync();
    for (const {db} of [books.phone, books.desk]) {
      const prices = 'SELECT price FROM output_items WHERE deleted_at IS NULL AND qty = 10';
      const totals = 'SELECT total FROM outputs WHERE deleted_at IS NULL ORDER BY total';
      // 9600 is the 16 m² at 600 from the setup, which no case may change; at 700 the new output
      // comes to 7000 and sorts before it.
      expect([column(db, prices), column(db, totals)]).toEqual([[price], [10 * price, 9600]]);
    }
  },
);
