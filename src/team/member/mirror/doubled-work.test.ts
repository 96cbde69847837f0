import {expect, it, vi} from 'vitest';
import {addKnownWorkToObject, listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {PUSH} from '../../../../tests/sync/syncing-books';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import {workingMember} from '../../../../tests/team/member-books';

/** The owner's phone and the computer on his desk put one work on the house in the same moment. */
async function withDoubledWork() {
  const phone = await workingMember();
  const {standIn, owner, db, site} = phone;
  const {deps, house, garage} = owner;
  const shield = createWorkType(owner.db, {name: 'Щит', unit: 'шт', default_price: 700_00}, deps);
  addKnownWorkToObject(owner.db, garage.id, shield, 700_00, deps);
  await owner.push();
  const desk = await syncingPhone(standIn);
  await desk.sync();

  for (const device of [owner, desk]) {
    addKnownWorkToObject(device.db, house.id, shield, 700_00, device.deps);
  }
  standIn.faults.add(PUSH, async (request, pass) => {
    await desk.sync();
    return pass(request);
  });
  await owner.sync();
  return {...phone, desk, list: () => listObjectPrice(db, site)};
}

it('brings the crew its new rates, and a list that stays when the owner settles it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const {owner, member, desk, pass, list, work, standIn} = await withDoubledWork();
  const clash = {kind: 'conflict'};
  expect([await owner.sync(), await desk.sync()]).toMatchObject([clash, clash]);

  await owner.setShare(member.id, 70);
  await pass();
  const offered = list();
  expect(offered).toMatchObject([
    {name: 'Розетка', price: 245_00},
    {name: 'Штроба', price: 63_00},
    {name: 'Щит', price: 0},
  ]);
  expect(offered).toHaveLength(3);
  work(2, {items: [{object_work_id: offered[2]!.object_work_id, qty: 2}]});
  await pass();

  for (const device of [owner, desk, owner]) {
    expect(await device.sync(true)).toMatchObject({kind: 'done'});
  }
  await pass();
  expect(list()).toEqual(offered);
  const [request] = standIn.crews.waiting();
  const held = listObjectPrice(owner.db, owner.house.id).find(({name}) => name === 'Щит')!;
  expect(request!.items).toMatchObject([{ref: held.object_work_id, qty: 2}]);
  expect(listObjectPrice(desk.db, owner.house.id)).toContainEqual(held);
});
