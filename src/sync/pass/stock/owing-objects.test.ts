/*
 * When two devices together use more than an object had, the lack must show as a minus there and
 * be explained in three places: the data check, home and the bill. `openDevices` gives both
 * devices the same books, the tests let them act apart or in turn, and `read` collects the three
 * texts. A move from the object where more lies must silence them all.
 */
import {expect, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {localDay} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {collectInsights} from '#/notify/insights';
import {reportChecks} from '#/reports/screen/data-checks';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';

/** Ten were bought for the house, where five were used, and ten for the cottage. */
async function openDevices() {
  const phone = await openSyncingBooks();
  const {site, object, material, buy, later} = phone;
  const [cable, cottage] = [material(), object('Дача')];
  const bought = buy(cable, 10, 100, site);
  later(60);
  buy(cable, 10, 100, cottage);
  later(60);
  const spend = ({db, deps}: Device, qty: number) =>
    void createManualWriteoff(db, {material_id: cable, object_id: site, qty}, deps);
  spend(phone, 5);
  const desk = await phone.secondPhone();
  const meet = async () => {
    for (const device of [phone, desk, phone, desk]) await device.sync();
  };
  await meet();
  // Bringing the purchase down from 10 to 6 stands for goods put back. Alone it leaves the house
  // 1, as 5 are used.
  const lower = ({db, deps}: Device) => {
    const {purchase, items} = getPurchaseForEdit(db, bought)!;
    const less = items.map(item => ({...item, qty: 6}));
    updatePurchase(db, bought, {...purchase, items: less}, deps);
  };
  /** What the data check, home and the bill say of a lack. */
  const read = ({db, deps}: Device) => {
    // The day comes from the device's own clock, and the bill is read for that one day.
    const today = localDay(deps.now());
    const texts = [
      auditFindings(db).filter(({kind}) => kind === 'negative_stock'),
      collectInsights(db, new Date(deps.now())).filter(({kind}) => kind === 'writeoff_no_income'),
      reportChecks(db, site, {from: today, to: today}, today).filter(text => /больше/.test(text)),
    ];
    // A source with nothing to say gives '[]'. Non-breaking spaces become plain ones, so that the
    // expected texts can be written with ordinary spaces.
    return texts.map(said => JSON.stringify(said).replaceAll('\u00a0', ' '));
  };
  return {phone, desk, site, cottage, cable, spend, lower, meet, read};
}

type Books = Awaited<ReturnType<typeof openDevices>>;

const RETURNED = 'Если товар вернули, уменьшите и списание от 05.04.2026';
const LIES_THERE = 'На объекте «Дача» лежит 10 м: переместите сюда, сколько взяли';

// Both ways end at minus 4. Where 4 are put back, 6 bought less 5 and 5 used; where the desk uses
// 4, 10 bought less 5, 4 and 5.
test.each<[string, act: (books: Books) => void, lacking: number, isLater: boolean, advice: string]>(
  [
    ['has put back in part', ({lower, desk}) => lower(desk), 4, false, RETURNED],
    ['puts back in part later', ({lower, desk}) => lower(desk), 4, true, RETURNED],
    ['has used, too', ({spend, desk}) => spend(desk, 4), 4, false, LIES_THERE],
  ],
)(
  'an object is named where one device uses what the other %s, while more lies elsewhere',
  async (_, act, lacking, isLater, advice) => {
    const books = await openDevices();
    const {phone, desk, site, cottage, cable, spend, meet, read} = books;
    const start = Date.parse(phone.deps.now());
    const at = (device: Device, hours: number) =>
      device.deps.at(new Date(start + hours * 3_600_000).toISOString());
    // The calls run in the same order in each case; only the clocks say whose act was later.
    at(desk, isLater ? 2 : 1);
    act(books);
    at(phone, isLater ? 1 : 2);
    spend(phone, 5);
    const quiet = ['[]', '[]', '[]'];
    // The phone still sees 10 bought and 5 and 5 used, which is exactly zero. The lack arises only
    // when the devices meet.
    expect(read(phone)).toEqual(quiet);
    await meet();
    for (const device of [phone, desk]) {
      expect(placeQty(device.db, cable, site).own).toBe(-lacking);
      const texts = read(device);
      for (const said of texts) expect(said).toContain(advice);
      const way = {materialId: cable, from: cottage, to: site, qty: lacking};
      // Home also offers the move itself, with its quantity, but only where fetching is the
      // advice. Where goods went back, the write-off should shrink instead.
      if (advice === LIES_THERE) expect(texts[1]).toContain(JSON.stringify(way));
      expect(texts[0]).toContain(`Минус на объекте «Дом»: «Кабель» \u2212${lacking} м`);
      expect(texts[1]).toContain(`«Кабель» на «Дом»: списано на ${lacking} м больше, чем там было`);
    }
    const way = {from_object_id: cottage, to_object_id: site, move_date: '2026-04-05'};
    // The cottage has 10, so 4 can go to the house and bring it to zero. The phone must fall
    // silent before any sync.
    createMove(phone.db, {material_id: cable, qty: lacking, ...way}, phone.deps);
    expect(read(phone)).toEqual(quiet);
  },
);

test('what was used out of an empty warehouse is fetched from the object where it lies', async () => {
  const {phone, desk, site, cottage, cable, spend, meet, read} = await openDevices();
  spend(phone, 5);
  // The house is already at zero here, with 5 and 5 used of 10, so all 6 are lacking.
  await meet();
  // On the cottage there are ten.
  spend(phone, 6);
  const [, home, bill] = read(phone);
  expect(home).toContain('«Кабель» на «Дом»: списано на 6 м больше, чем там было');
  for (const said of [home, bill]) {
    // With no other device's act behind the lack, the advice goes on to the other likely cause, a
    // purchase entered on another object.
    expect(said).toContain(`${LIES_THERE}, а если нет, возможно, закупка внесена на другом`);
    expect(said).not.toContain('на это устройство');
  }
  const way = {materialId: cable, from: cottage, to: site, qty: 6};
  expect(home).toContain(JSON.stringify(way));
  const move = {from_object_id: cottage, to_object_id: site, move_date: '2026-04-05'};
  createMove(phone.db, {material_id: cable, qty: 6, ...move}, phone.deps);
  await meet();
  // After the sync the desk must be silent as well: it gets both the 6 used and the 6 fetched.
  for (const device of [phone, desk]) expect(read(device)).toEqual(['[]', '[]', '[]']);
});
