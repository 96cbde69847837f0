/*
 * Plays out two devices of one owner that list the same work on one house at once, while a crew
 * member records work under one of the two lines. The shared setup makes the doubled lines; the
 * tests then let the owner's side accept or correct a record, and mirror the outcome to the
 * member's phone. They check that the crew's price list keeps its ids and that the pay follows the
 * rate at acceptance.
 */
import {expect, it, vi} from 'vitest';
import {outputItems} from '#/db/schema/ledger';
import {
  addKnownWorkToObject,
  listObjectPrice,
  objectWorksByIds,
} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {PUSH} from '../../../../tests/sync/syncing-books';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import {applyDepsInMemory} from '../../../../tests/team/applying';
import {workingMember} from '../../../../tests/team/member-books';

/** The owner's phone and the computer on his desk put one work on the house in the same moment. */
async function withDoubledWork() {
  const phone = await workingMember();
  const {standIn, owner, db, site} = phone;
  const {deps, house, garage} = owner;
  const shield = createWorkType(owner.db, {name: 'Щит', unit: 'шт', default_price: 700_00}, deps);
  // The garage carries the work type to the desk, so that later just the lines on the house are
  // doubled and not the type itself.
  addKnownWorkToObject(owner.db, garage.id, shield, 700_00, deps);
  await owner.push();
  const desk = await syncingPhone(standIn);
  await desk.sync();

  for (const device of [owner, desk]) {
    addKnownWorkToObject(device.db, house.id, shield, 700_00, device.deps);
  }
  // The desk syncs while the owner's push is held up, so neither device knows of the other's line
  // when it sends its own.
  standIn.faults.add(PUSH, async (request, pass) => {
    await desk.sync();
    return pass(request);
  });
  await owner.sync();
  return {...phone, desk, list: () => listObjectPrice(db, site)};
}

it('brings the crew its new rates, and a list that stays when the owner settles it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const {owner, member, desk, pass, list, work, standIn, space} = await withDoubledWork();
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
  // Each device has only its own line, and the crew's is the other one's.
  const [request] = await owner.team.requests(space);
  const [ref] = standIn.crews.waiting()[0]!.items.map(item => item.ref!);
  // The accepting device is the one that lacks the line named in the request, so acceptance has to
  // find the work by something other than that id.
  const other = [owner, desk].find(({db}) => objectWorksByIds(db, [ref!]).length === 0)!;
  const {deps, client} = other;
  const context = applyDepsInMemory(deps, undefined, client.razu, space);
  await acceptRequest(other.db, client.team, space, request!, context);

  // The owner syncs again after the desk, to get what the desk sent in between.
  for (const device of [owner, desk, owner]) {
    expect(await device.sync(true)).toMatchObject({kind: 'done'});
  }
  await pass();
  // The ids are compared too: a changed line id would cut the member's records off from their
  // price.
  expect(list()).toEqual(offered);
  for (const {db} of [owner, desk]) {
    expect(listObjectPrice(db, owner.house.id)).toContainEqual(
      expect.objectContaining({name: 'Щит', object_work_id: ref}),
    );
    // One item on both devices shows that the acceptance was neither lost nor entered twice.
    expect(db.select().from(outputItems).all()).toMatchObject([{qty: 2}]);
  }
});

it('takes the owner’s correction under either line, at the price of his acceptance', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const {owner, member, desk, pass, work, rows, total, standIn, space} = await withDoubledWork();
  const lines = [owner, desk].map(({db}) =>
    listObjectPrice(db, owner.house.id).find(({name}) => name === 'Щит')!,
  );
  const setRate = (percent: number) => {
    // The share is in hundredths of a percent: 60 becomes 6000, which makes 420_00 of the work's
    // 700_00.
    const share = {mode: 'share', value: percent * 100} as const;
    const rate = {work_type_id: lines[0]!.work_type_id, ...share};
    return owner.team.saveRates(space, member.id, [rate]);
  };
  await setRate(60);
  for (const {object_work_id: ref} of lines) {
    const id = work(10);
    await pass();
    const [request] = standIn.crews.waiting();
    const edit = {owner_rev: 0, date: '2026-03-10', note: '', items: [{ref, qty: 2}]};
    await owner.team.ownerEdit(space, request!.id, edit);
    standIn.crews.accept(request!.id);
    // The rate falls after the acceptance but before the member's phone hears of it. At 50 percent
    // the two pieces would come to 700_00 instead of 840_00.
    await setRate(50);
    await pass();
    const row = rows().at(-1)!;
    expect(row).toMatchObject({status: 'approved', error: null});
    // The correction stands under another local id than the record the member entered, and has the
    // owner's quantity of 2, not the 10 sent.
    expect([row.local_id === id, total(row.local_id!)]).toEqual([false, 2 * 420_00]);
    // The second line has to start from the same 60 percent.
    await setRate(60);
  }
});
