/*
 * Deletes a purchase whose cable has been moved on, mixes that with corrections, deletions and
 * returns of the move on two devices, then brings the purchase back. A move that merely lost its
 * cargo must return with it, a correction must outlast that loss, and two versions of one move
 * must not carry cable together. The tests pick acts by name, sync, and compare the metres at
 * house and shed.
 */
import {expect, test} from 'vitest';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createMove, deleteMove, updateMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {restoreFromTrash} from '#/ledger/trash/restore';
import type {TrashKind} from '#/ledger/trash/trash';
import {listTrash} from '#/ledger/trash/trash';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';

const DAY = '2026-03-10';

/** Of the cable that was bought for the house 10 m went to the shed. */
async function openDevices(bought = 10) {
  const books = await openSyncingBooks();
  const {db, deps, site, object, material, buy, later} = books;
  const [material_id, shed] = [material(), object('Сарай')];
  const purchase = buy(material_id, bought, 100, site);
  later(60);
  const moved = (qty: number) => ({
    ...{material_id, from_object_id: site, to_object_id: shed},
    ...{qty, move_date: DAY},
  });
  createMove(db, moved(10), deps);
  const desk = await books.secondPhone();
  const devices = {phone: books, desk};
  for (const device of [books, desk, books]) await device.sync();
  // Asked at the time of the act, as a correction leaves a move with a new id standing.
  const standing = (on: typeof desk) =>
    column(on.db, 'SELECT id FROM stock_moves WHERE deleted_at IS NULL')[0]!;
  const bringsBack = (what: TrashKind) => (on: typeof desk) => {
    const line = listTrash(on.db, on.deps).find(({kind}) => kind === what)!;
    restoreFromTrash(on.db, line.id, on.deps);
  };
  const acts = {
    'deletes the purchase': on => deletePurchase(on.db, purchase, on.deps),
    'brings the purchase back': bringsBack('purchase'),
    'brings the move back': bringsBack('move'),
    'deletes the move': on => deleteMove(on.db, standing(on), on.deps),
    'moves 4 m instead': on => updateMove(on.db, standing(on), moved(4), on.deps),
    'moves 6 m instead': on => updateMove(on.db, standing(on), moved(6), on.deps),
  } satisfies Record<string, (on: typeof desk) => unknown>;
  // Phone first, then desk, and for each the house before the shed.
  const metres = () =>
    [books, desk].map(device => [site, shed].map(at => placeQty(device.db, material_id, at).own));
  return {devices, acts, metres};
}

type Act = keyof Awaited<ReturnType<typeof openDevices>>['acts'];

/** Without its purchase a move has nothing to carry; with the purchase it comes back, unless somebody has deleted it. */
test.each<[onPhone: Act[], onDesk: Act[], house: number, shed: number]>([
  [['deletes the purchase'], [], 0, 10],
  [['deletes the purchase'], ['deletes the move'], 10, 0],
  [['moves 4 m instead', 'deletes the purchase'], ['moves 6 m instead'], 4, 6],
])('the phone %j, then the desk %j, and the purchase comes back', async (...given) => {
  // All 10 m had gone to the shed, so the returning purchase gives 0 and 10 with its move, or 10
  // and 0 if the desk has deleted the move. In the last row the desk's 6 m are the later
  // correction, which leaves 10 - 6 = 4 in the house.
  const [onPhone, onDesk, house, shed] = given;
  const {devices, acts, metres} = await openDevices();
  const {phone, desk} = devices;
  // One clock for both devices: what the desk does is later than all that the phone has done
  // before.
  let hour = 10;
  const act = (device: typeof desk, names: readonly Act[]) => {
    for (const name of names) {
      device.deps.at(`2026-05-04T${hour++}:00:00.000Z`);
      acts[name](device);
    }
  };
  act(phone, onPhone);
  act(desk, onDesk);
  // Only who has corrected the same move has to decide.
  const settles = onPhone.length > 1;
  // The desk sends first, so its acts are on the server when the phone's deletion arrives; its
  // second turn fetches the outcome.
  for (const device of [desk, phone, desk]) {
    expect(await device.sync(settles)).toMatchObject({kind: 'done'});
  }
  act(phone, ['brings the purchase back']);
  for (const device of [phone, desk]) expect(await device.sync()).toMatchObject({kind: 'done'});
  expect(metres()).toEqual([
    [house, shed],
    [house, shed],
  ]);
});

// Nothing is synced between the steps: the desk's 4 m at 10:00 and 6 m at 12:00 lie on either side
// of the deletion at 11:00. One move of 6 m must remain, so the 10 m split into 4 and 6.
test('a move that was corrected before and after it had nothing to carry stands alone when the purchase comes back', async () => {
  const {devices, acts, metres} = await openDevices();
  const {phone, desk} = devices;
  const steps: [typeof desk, Act][] = [
    [desk, 'moves 4 m instead'],
    [phone, 'deletes the purchase'],
    [desk, 'moves 6 m instead'],
  ];
  for (const [hour, [device, name]] of steps.entries()) {
    device.deps.at(`2026-05-04T1${hour}:00:00.000Z`);
    acts[name](device);
  }
  for (const device of [phone, desk, phone]) {
    // Just the desk has corrected the move, so it is the one that settles.
    expect(await device.sync(device === desk)).toMatchObject({kind: 'done'});
  }
  acts['brings the purchase back'](phone);
  for (const device of [phone, desk]) expect(await device.sync()).toMatchObject({kind: 'done'});
  expect(metres()).toEqual([
    [4, 6],
    [4, 6],
  ]);
});

test.each<[both: Act[], onDesk: Act, house: number, shed: number]>([
  [['deletes the move'], 'brings the move back', 10, 10],
  [[], 'moves 6 m instead', 14, 6],
])(
  'a move that the phone has brought back, and that has nothing to carry since, gives way: both %j, and the desk %j',
  async (both, onDesk, house, shed) => {
    // With 20 m there is enough for two moves of 10, so a doubled one would show as 0 and 20
    // instead of 10 and 10.
    const {devices, acts, metres} = await openDevices(20);
    const {phone, desk} = devices;
    let hour = 10;
    const act = (device: typeof desk, name: Act) => {
      device.deps.at(`2026-05-04T${hour++}:00:00.000Z`);
      acts[name](device);
    };
    const sync = async () => {
      for (const device of [phone, desk, phone]) await device.sync(true);
    };
    act(phone, 'deletes the move');
    for (const name of both) act(desk, name);
    // Synced only when the desk has deleted the move too. Otherwise the desk must not hear of the
    // phone's deletion yet, or it would have no standing move to correct.
    if (both.length > 0) await sync();
    act(phone, 'brings the move back');
    act(phone, 'deletes the purchase');
    act(desk, onDesk);
    await sync();
    act(phone, 'brings the purchase back');
    // Taken before the last sync: the phone must have the right metres as soon as the purchase is
    // back.
    const here = metres()[0];
    await sync();
    expect([here, ...metres()]).toEqual(Array(3).fill([house, shed]));
  },
);

test.each<[first: 'phone' | 'desk', then: 'phone' | 'desk']>([
  ['phone', 'desk'],
  ['desk', 'phone'],
])(
  'a correction of a move stands though the move had nothing to carry later: the %s sends first',
  async (first, then) => {
    // The purchase is deleted an hour after the correction, yet that takes the move only for want
    // of cargo. The desk's 6 m must win over it in either order of sending, leaving 20 - 6 = 14 in
    // the house.
    const {devices, acts, metres} = await openDevices(20);
    const {phone, desk} = devices;
    desk.deps.at('2026-05-04T10:00:00.000Z');
    acts['moves 6 m instead'](desk);
    phone.deps.at('2026-05-04T11:00:00.000Z');
    acts['deletes the purchase'](phone);
    for (const device of [first, then, first, then]) await devices[device].sync(true);
    acts['brings the purchase back'](phone);
    for (const device of [phone, desk, phone]) await device.sync(true);
    expect(metres()).toEqual([
      [14, 6],
      [14, 6],
    ]);
  },
);

test('a correction of a move that had nothing to carry for a while stands also by a clock that is behind', async () => {
  const {devices, acts, metres} = await openDevices(20);
  const {phone, desk} = devices;
  phone.deps.at('2026-05-04T11:00:00.000Z');
  acts['deletes the purchase'](phone);
  for (const device of [phone, desk]) await device.sync();
  phone.deps.at('2026-05-04T12:00:00.000Z');
  acts['brings the purchase back'](phone);
  // The clock goes back two hours, so the correction bears an earlier time than the deletion and
  // the return that it follows.
  phone.deps.at('2026-05-04T10:00:00.000Z');
  acts['moves 6 m instead'](phone);
  for (const device of [phone, desk, phone]) await device.sync(true);
  expect(metres()).toEqual([
    [14, 6],
    [14, 6],
  ]);
});
