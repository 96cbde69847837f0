import {expect, test} from 'vitest';
import {otherWarehouse, returnText} from '#/crews/material/crew-material';
import {reserveOf} from '#/ledger/crews/reserve';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {createObject} from '#/ledger/objects/objects';
import {createMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {expectRefused} from '../../../../tests/books/books';
import {noteOtherDevice} from '#/sync/capture/state';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import {column} from '../../../../tests/sync/syncing-books';
import {handingOver} from '../../../../tests/team/handing-over';
import type {OwnerDevice} from '../../../../tests/team/owner-device';
import {nextOwnerDevice, ownerDevice} from '../../../../tests/team/owner-device';
import {cancelHandover, createHandover} from './gives';
import {listHandovers} from './handover-rows';
import {decideReturn, takeBackRemainder} from './returns';
import {syncHandovers} from './sync-handovers';

/** The phone has 100 m of cable in its warehouse, and gives 40 of them to the crew; the desk has none. */
async function openDevices(isReceived: boolean) {
  const world = await handingOver();
  const {owner: phone, standIn, space, cable, house, member} = world;
  const desk = await syncingPhone(standIn);
  createObject(desk.db, {name: 'Баня'}, desk.deps);
  const devices = [phone, desk];
  // Exchanges the handovers alone, without the books, so a test can let a device learn of a
  // handover before the other's moves reach it.
  const handOver = ({db, client, deps}: typeof desk) => syncHandovers(db, client.team, space, deps);
  async function pass(...order: (typeof desk)[]): Promise<void> {
    for (const device of order) {
      expect(await device.sync()).toMatchObject({kind: 'done'});
      await handOver(device);
    }
  }
  // Two rounds, as the phone goes first: what the desk sends in the first round can reach the
  // phone only in the second.
  for (let twice = 0; twice < 2; twice++) await pass(phone, desk);
  const give = await (isReceived ? world.received(40) : world.sent(40));
  await pass(phone, desk, phone);
  return {
    ...{phone, desk, pass, handOver, house, cable, world},
    // Changes the desk's books only; the server hears of it at the desk's next `handOver` or
    // `pass`.
    cancel: () => cancelHandover(desk.db, give, desk.deps),
    takeBack: () =>
      takeBackRemainder(desk.db, desk.client.team, space, member.id, house, desk.deps),
    /** In the warehouse, on the object, and held by the crew. */
    metres: () =>
      devices.map(({db}) => [
        placeQty(db, cable, null).own,
        placeQty(db, cable, house).own,
        reserveOf(db, house, cable).own,
      ]),
    notes: () => devices.map(({db}) => otherWarehouse(db, listHandovers(db)[0]!)),
  };
}

/**
 * Shown on the device whose warehouse the material didn't return to; the other one shows nothing,
 * hence the null beside it in the expectations.
 */
const ON_OTHER = 'Материал - на складе устройства, с которого его передали, или ещё на объекте.';

test.each(['desk', 'phone'])(
  'a give that the desk cancels returns to the phone’s warehouse, once: the %s is first to sync',
  async first => {
    const {phone, desk, pass, handOver, cancel, metres, notes} = await openDevices(false);
    cancel();
    await handOver(desk);
    if (first === 'phone') await handOver(phone);
    else {
      await desk.sync();
      // The desk's warehouse never had these 40 m, so in its books they are free on the object, no
      // longer held by the crew, until the phone fetches them.
      expect(metres()[1]).toEqual([0, 40, 0]);
    }
    await pass(desk, phone, desk, phone, desk);
    // The phone has its 60 + 40 = 100 m again. A second booking of the return would show here as
    // 140 m, or as metres in the desk's warehouse.
    expect(metres()).toEqual([
      [100, 0, 0],
      [0, 0, 0],
    ]);
    expect(notes()).toEqual([null, ON_OTHER]);
  },
);

test('the desk, whose warehouse is empty, leads to the device that has the material', async () => {
  const {desk, house: object_id, cable: material_id} = await openDevices(false);
  const {db, deps} = desk;
  const there =
    '. Возможно, закупка внесена на другом вашем устройстве: тогда второй раз её не вносите, а';
  const crew = {space: 'space', member_id: 'crew', brigade: null, object_id, date: '2026-03-10'};
  const lines = [{material_id, qty: 50, part: 'own' as const}];
  const give = (source_object_id: string | null) => () =>
    createHandover(db, {...crew, source_object_id, lines}, deps);
  const move = {material_id, qty: 5, from_object_id: null, to_object_id: object_id};
  const most = 'Передать «Кабель» можно не больше 0\u00a0м - столько на';
  expectRefused(db, give(null), `${most} складе${there} передайте с него`);
  // The object does hold 40 m, but all of them are given to the crew already, so nothing is free
  // to give from there.
  expectRefused(db, give(object_id), `${most} объекте без уже выданного`);
  expectRefused(
    db,
    () => createMove(db, {...move, move_date: '2026-03-10'}, deps),
    `Переместить можно не больше 0${there} переместите с него`,
  );
});

test('what the desk takes back returns to the phone’s warehouse', async () => {
  const {phone, desk, pass, takeBack, metres, notes} = await openDevices(true);
  await takeBack();
  await pass(desk, phone, phone, desk);
  // The give had been received here, so it is the take-back that brings the 40 m to the phone,
  // though the desk asked for it.
  expect(metres()).toEqual([
    [100, 0, 0],
    [0, 0, 0],
  ]);
  expect(notes()).toEqual([null, ON_OTHER]);
});

/** Each has its own cable in its warehouse: the phone has given 40 m of 100, the desk gives 5 of 50. */
async function bothGiving() {
  const devices = await openDevices(true);
  const {desk, cable: material_id, house: object_id, world} = devices;
  const items = [{material_id, qty: 50, price: 47_00}];
  createManualPurchase(desk.db, {doc_date: '2026-03-09', object_id: null, items}, desk.deps);
  const {space, member, standIn} = world;
  const crew = {space, member_id: member.id, brigade: null, object_id, date: '2026-03-10'};
  const lines = [{material_id, qty: 5, part: 'own' as const}];
  function giveFromDesk() {
    // Puts the desk's give later than the phone's, which matters because the last give tells to
    // whose warehouse a return goes.
    standIn.moveClock(60);
    return createHandover(desk.db, {...crew, source_object_id: null, lines}, desk.deps);
  }
  return {...devices, giveFromDesk};
}

test('what the phone has taken back stays in its warehouse alone if the desk gives more meanwhile', async () => {
  const {phone, desk, pass, handOver, house, world, giveFromDesk, metres} = await bothGiving();
  const {team} = phone.client;
  await takeBackRemainder(phone.db, team, world.space, world.member.id, house, phone.deps);
  // The desk hasn't heard of the take-back yet, so it gives while its books still show the crew
  // holding the phone's 40 m.
  giveFromDesk();
  await handOver(desk);
  await pass(desk, phone, desk, phone);
  // The phone has 60 + 40 = 100 m, the desk 50 - 5 = 45. The crew keeps just the desk's 5 m, which
  // both devices see on the object.
  expect(metres()).toEqual([
    [100, 5, 5],
    [45, 5, 5],
  ]);
});

test('a return goes to one warehouse, also if the desk hears of it together with the last give', async () => {
  const {phone, desk, pass, handOver, world, giveFromDesk, metres} = await bothGiving();
  const give = giveFromDesk();
  await handOver(desk);
  await world.pass();
  await world.receive(give);
  await pass(desk, phone);
  // The phone's 10 m must be the latest give, later than the desk's 5, for the return to belong to
  // the phone.
  world.standIn.moveClock(60);
  await world.received(10);
  const back = world.giveBack(3);
  await world.pass();
  await decideReturn(phone.db, phone.client.team, world.space, back, true, phone.deps);
  // Here the desk first hears of the 10 m give and of the return, in one list. Merged before the
  // give, the return would seem to follow the desk's own give and go to its warehouse.
  await handOver(desk);
  await pass(desk, phone, desk, phone);
  // The phone has 100 - 40 - 10 + 3 = 53 m and the desk 50 - 5 = 45. On the object the crew holds
  // 40 + 5 + 10 - 3 = 52.
  expect(metres()).toEqual([
    [53, 52, 52],
    [45, 52, 52],
  ]);
});

test('what was given from the object stays there when it comes back, and both texts say so', async () => {
  const {owner, space, member, house, cable, received} = await handingOver();
  const {db, deps} = owner;
  noteOtherDevice(db, '2026-03-10', '2026-03-10');
  // The 55 m are moved to the object first, so that the give can name the object as its source and
  // not the warehouse.
  const move = {material_id: cable, from_object_id: null, to_object_id: house, qty: 55};
  createMove(db, {...move, move_date: '2026-03-10'}, deps);
  await received(55, {source_object_id: house});
  await takeBackRemainder(db, owner.team, space, member.id, house, deps);
  const [back] = listHandovers(db);
  // All 55 m are still on the object but none is reserved for the crew: the take-back has freed
  // them without a move to the warehouse.
  expect([placeQty(db, cable, house).own, reserveOf(db, house, cable).own]).toEqual([55, 0]);
  expect([returnText(db, back!), otherWarehouse(db, back!)]).toEqual([
    'Принятое останется на объекте «Дом».',
    'Осталось на объекте «Дом»: Кабель.',
  ]);
});

test('of a cancelled give the phone fetches what the desk has left on the object', async () => {
  const {phone, desk, pass, cancel, metres, house, cable} = await openDevices(false);
  cancel();
  await pass(desk);
  // Done before the phone has synced: of the 40 m lying free on the object the desk takes 15,
  // which leaves 25 for the phone to fetch.
  const taken = {material_id: cable, from_object_id: house, qty: 15, move_date: '2026-03-11'};
  createMove(desk.db, taken, desk.deps);
  await pass(desk, phone, phone, desk);
  // The phone has 60 + 25 = 85 m and the desk 15, together the 100 there were at the start.
  expect(metres()).toEqual([
    [85, 0, 0],
    [15, 0, 0],
  ]);
});

test.each(['desk', 'phone'])(
  'what the desk accepts of material from the phone’s warehouse costs what that is worth: the %s is first to sync',
  async first => {
    const {owner, standIn, space, member, house, cable, received} = await handingOver();
    const phone = ownerDevice(owner, space);
    const desk = await nextOwnerDevice(standIn, space);
    const inTurn = first === 'desk' ? [desk, phone] : [phone, desk];
    const pass = async () => {
      // Each device passes twice, so that what the second one sends also reaches the first,
      // whichever leads.
      for (const device of [...inTurn, ...inTurn]) {
        device.later();
        await device.pass();
      }
    };
    const accept = async (qty: number) => {
      // `given` marks the material as taken from what the crew was handed; the 10 and 20 m used
      // below stay within the 40 received.
      const {id} = await member.post({kind: 'writeoff', items: [{ref: cable, qty, given: true}]});
      await desk.accept(id);
    };
    // Sorted by quantity, the 10 m write-off comes before the 20 m one on both devices, so the
    // costs can be compared by position.
    const costs = ({db}: OwnerDevice) => column(db, 'SELECT cost FROM writeoffs ORDER BY qty');
    await received(40);
    await pass();
    await accept(10);
    await pass();
    const items = [{material_id: cable, qty: 90, price: 67_00}];
    createManualPurchase(phone.db, {doc_date: '2026-03-10', items}, phone.deps);
    await pass();
    await accept(20);
    // In kopecks: 10 × 47 ₽ and, for now, 20 × 47 ₽. The dearer purchase counts in the second only
    // after the next pass.
    expect(costs(desk)).toEqual([470_00, 940_00]);
    await pass();
    // By then there are 90 m at 47 ₽ and as many at 67 ₽.
    for (const device of inTurn) {
      // Equal amounts at 47 and 67 ₽ average 57 ₽, so the 20 m cost 1140 ₽. The first write-off
      // came before the purchase and keeps its 470 ₽, which makes 1610 ₽ for the object.
      expect(costs(device)).toEqual([470_00, 1140_00]);
      expect(getObjectFinance(device.db, house).material).toBe(1610_00);
    }
  },
);
