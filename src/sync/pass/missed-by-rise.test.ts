/*
 * Plays price rises through two synced devices and checks which price each line of work ends up
 * with on both of them. The books start with 16 m² of work recorded at 600; a case then mixes
 * raises on the phone with entries or corrections on either device, and the devices sync until
 * they agree. The first table looks at which recorded lines are still reported as left at the old
 * price, the second at the price that newly entered work takes. Both devices' clocks are set from
 * one counter, so the order of calls in a case is the order of the edits.
 */
import {expect, test} from 'vitest';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {correctRecordedPrices, missedByRise} from '#/ledger/output/recorded-price';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {recordNow} from '#/ledger/trash/versions';
import {MARCH} from '../../../tests/books/report-books';
import {column, openSyncingBooks} from '../../../tests/sync/syncing-books';
import type {Device} from '../../../tests/sync/three-devices';

/** The phone raises the price of plastering from 600 to 700, that of the 16 m² which are recorded, too. */
async function openDevices() {
  const phone = await openSyncingBooks();
  const plaster = phone.priced('Штукатурка', 600, 'м²');
  const recorded = phone.work(plaster, 16);
  const desk = await phone.secondPhone();
  for (const device of [phone, desk]) await device.sync();
  const change = {old_price: 600, price: 700};
  // Shared by both devices, so that a later call has a later time whichever device makes it. It
  // fills one digit of the time: books can take ten such steps, 10:00 to 10:09, before the string
  // stops being a valid time.
  let minute = 0;
  const at = ({deps}: Device) => deps.at(`2026-05-04T10:0${minute++}:00.000Z`);
  const sync = async () => {
    // The phone goes twice: first to send its changes, then to fetch what the desk sent after
    // receiving them.
    for (const device of [phone, desk, phone]) {
      expect(await device.sync()).toMatchObject({kind: 'done'});
    }
  };
  // Sets the price for work to come; with `isCorrected` the lines already recorded on the phone go
  // from 600 to 700 as well. What the desk has entered and not yet sent is out of reach of that
  // correction.
  const raise = (isCorrected: boolean) => {
    at(phone);
    setObjectWorkPrice(phone.db, plaster, 700, phone.deps);
    if (isCorrected)
      correctRecordedPrices(phone.db, [{...change, lineIds: [plaster]}], () => phone.deps);
  };
  // Without a price, the choice is left to `createOutput` and what that device knows by then. The
  // default day lies before the day of the rise, which decides the price in the second table.
  const enter = (on: Device, price?: number, work_date = '2026-03-12') => {
    at(on);
    const items = [{object_work_id: plaster, qty: 10, price}];
    const work = {object_id: phone.site, work_date, items, writeoffs: []};
    return createOutput(on.db, work, on.deps);
  };
  const priceAt = (on: Device, price: number) => {
    at(on);
    // The output is looked up by its first id on the device that edits it, and the edit goes to
    // the id that comes back.
    const id = recordNow(on.db, 'output', recorded);
    const saved = asSaved(getOutputForEdit(on.db, id)!);
    const items = saved.items.map(line => ({...line, price}));
    updateOutput(on.db, id, {...saved, items}, on.deps);
  };
  // One list for the phone and one for the desk, in that order, so a test also sees whether the
  // two agree.
  const missed = () =>
    [phone, desk].map(({db}) =>
      missedByRise(db, phone.site, MARCH).map(line => [line.name, line.old_price, line.price]),
    );
  return {
    phone: phone as Device,
    desk: desk as Device,
    sync,
    raise,
    enter,
    priceAt,
    missed,
    plaster,
    change,
  };
}

type Books = Awaited<ReturnType<typeof openDevices>>;

const MISSED = [['Штукатурка', 600, 700]];

test.each<[string, (books: Books) => unknown, typeof MISSED]>([
  [
    'the desk enters work before it hears of it',
    ({desk, raise, enter}) => [raise(true), enter(desk)],
    MISSED,
  ],
  [
    'the desk had entered work before',
    ({desk, raise, enter}) => [enter(desk), raise(true)],
    MISSED,
  ],
  ['the recorded work keeps its price', ({desk, raise, enter}) => [enter(desk), raise(false)], []],
  [
    'the phone itself enters work at the old price',
    ({phone, raise, enter}) => [raise(true), enter(phone, 600)],
    [],
  ],
  [
    'the desk gives the work its old price again',
    async ({desk, raise, priceAt, sync}) => {
      // The desk must have received 700 before it sets 600, so that its price is a later decision
      // and not a line that the rise passed by.
      raise(true);
      await sync();
      priceAt(desk, 600);
    },
    [],
  ],
])('of a price that the phone raises for recorded work, too: %s', async (_, does, expected) => {
  const books = await openDevices();
  await does(books);
  await books.sync();
  // The same answer is expected on both devices, though one of them raised the price and the other
  // may have entered the work.
  expect(books.missed()).toEqual([expected, expected]);
  const {db, deps} = books.desk;
  // Later than the minutes that the case has used, so the correction is the newest edit. It is
  // made on the desk, and the sync after it has to clear the phone's list too.
  deps.at('2026-05-04T12:00:00.000Z');
  correctRecordedPrices(db, [{...books.change, lineIds: [books.plaster]}], () => deps);
  await books.sync();
  expect(books.missed()).toEqual([[], []]);
});

/**
 * The day that the devices' clocks show during a case. Work dated on it can take the new price,
 * while work dated 2026-03-12 stays at 600 even if entered after the rise.
 */
const DAY_OF_RISE = '2026-05-04';

test.each<[string, (books: Books) => unknown, number]>([
  [
    'is entered later',
    ({desk, raise, enter}) => [raise(false), enter(desk, undefined, DAY_OF_RISE)],
    700,
  ],
  [
    'is entered later and sent first',
    async ({desk, raise, enter}) => {
      // The desk syncs before the phone has sent its rise, so the server gets the work first and
      // the new price after it.
      raise(false);
      enter(desk, undefined, DAY_OF_RISE);
      await desk.sync();
    },
    700,
  ],
  [
    'was entered before',
    ({desk, raise, enter}) => [enter(desk, undefined, DAY_OF_RISE), raise(false)],
    600,
  ],
  ['is entered later for a day before', ({desk, raise, enter}) => [raise(false), enter(desk)], 600],
  [
    'has a price of its own',
    ({desk, raise, enter}) => [raise(false), enter(desk, 650, DAY_OF_RISE)],
    650,
  ],
  [
    'is entered at the old price where the new one is known',
    ({phone, raise, enter}) => [raise(false), enter(phone, 600, DAY_OF_RISE)],
    600,
  ],
])(
  'work takes the price that another device has raised by then, as it does on one device: what %s',
  async (_, does, price) => {
    const books = await openDevices();
    await does(books);
    await books.sync();
    // A second round passes on whatever a device may have changed while taking in the first.
    await books.sync();
    for (const {db} of [books.phone, books.desk]) {
      const prices = 'SELECT price FROM output_items WHERE deleted_at IS NULL AND qty = 10';
      const totals = 'SELECT total FROM outputs WHERE deleted_at IS NULL ORDER BY total';
      // The 16 m² stay at 600 and make 9600. The new work makes at most 10 × 700 = 7000, so it
      // comes first in the order by total.
      expect([column(db, prices), column(db, totals)]).toEqual([[price], [10 * price, 9600]]);
    }
    expect(books.missed()).toEqual([[], []]);
  },
);
