/*
 * Checks how a crew's rates and material terms are settled, in general and for single objects, and
 * what the crew then sees. Most tests start from `onBothObjects`, where one kind of work has a
 * different price on each of two objects, so that a general figure can be told from an object's
 * own. The owner changes an agreement through `team`, and the result is read back both from his
 * lists and from the member's view.
 */
import {expect, test} from 'vitest';
import {
  addObjectWork,
  removeObjectWork,
  setObjectWorkPrice,
} from '#/ledger/prices/object-price-list';
import {deleteObject} from '#/ledger/trash/deletion';
import type {RateChange} from '#/server/client/team/crew-calls';
import {crewOwner, joinCrew, OWNER, withCrew} from '../../tests/server/crew';
import {bareDevice} from '../../tests/server/device';
import {testStandIn} from '../../tests/server/stand-in';
import {uuid} from '../../tests/server/team-replies';

/** A crew without rates on both objects; chasing costs 123,45 ₽ in the garage. */
async function onBothObjects() {
  const owner = await crewOwner(testStandIn());
  const {house, garage, space, team, works} = owner;
  setObjectWorkPrice(owner.db, garage.chasing, 123_45, owner.deps);
  await owner.push();
  // A null share leaves the crew without rates, so its prices start as null and not as zero.
  const member = await joinCrew(owner, {objects: [house.id, garage.id], share: null});
  const view = (object: string) => member.team.sharedView(space, object);
  return {
    ...owner,
    member,
    view,
    // Without `object` the rate is set for the whole crew, and with it as the exception of that
    // object.
    setChasing: (mode: RateChange['mode'], value: number, object?: string) =>
      team.saveRates(space, member.id, [{work_type_id: works.chasing, mode, value}], object),
    chasingPrices: async () =>
      [await view(house.id), await view(garage.id)].map(
        ({works}) => works.find(work => work.name === 'Штроба')!.price,
      ),
  };
}

test('a share is taken of each object’s price, and in the general list of the work’s', async () => {
  const {house, garage, setChasing, chasingPrices} = await onBothObjects();
  expect(await chasingPrices()).toEqual([null, null]);
  // 3333 is 33.33 percent. Of 90_00 that makes 2999.7 kopecks, rounded to 30_00, and of 123_45 it
  // makes 4114.6, rounded to 41_15.
  expect(await setChasing('share', 3333)).toMatchObject({
    changed: 1,
    rates: [
      {name: 'Розетка', mode: 'none', value: 0, brigade_price: null, updated_at: null},
      {
        name: 'Штроба',
        base_price: 90_00,
        base_source: 'work_type',
        brigade_price: 30_00,
        objects: [
          {object_id: house.id, base_price: 90_00, brigade_price: 30_00},
          {object_id: garage.id, base_price: 123_45, brigade_price: 41_15},
        ],
      },
    ],
  });
  expect(await chasingPrices()).toEqual([30_00, 41_15]);
  // Saving the same rate again counts as no change.
  expect(await setChasing('share', 3333)).toMatchObject({changed: 0});
});

test('an object’s own rate goes before the crew’s, until it inherits again', async () => {
  const {garage, setChasing, chasingPrices} = await onBothObjects();
  await setChasing('fixed', 50_00);
  const general = {default_mode: 'fixed', default_value: 50_00};
  // Half of 123_45 is 6172.5 kopecks, which rounds up to 61_73. The share is taken of the garage's
  // own price, though the general 90_00 is shown beside it.
  expect((await setChasing('share', 5000, garage.id)).rates).toMatchObject([
    {source: 'brigade', mode: 'none'},
    {source: 'object', mode: 'share', base_price: 123_45, owner_price: 90_00, ...general},
  ]);
  expect(await chasingPrices()).toEqual([50_00, 61_73]);
  // `none` is an exception in its own right: it hides the price in the garage and does not fall
  // back to the crew's 50 ₽. Only `inherit` removes the exception.
  await setChasing('none', 0, garage.id);
  expect(await chasingPrices()).toEqual([50_00, null]);
  await setChasing('inherit', 0, garage.id);
  expect(await chasingPrices()).toEqual([50_00, 50_00]);
});

test('an object’s terms go before the crew’s, until it inherits again', async () => {
  const {team, space, member, house, garage, view} = await onBothObjects();
  expect(await team.materialTerms(space, member.id)).toMatchObject({
    enabled: true,
    mode: 'compensate',
    modes: ['compensate', 'member', 'given_only'],
  });
  // The exception is saved before the general terms, to show that a later change for the whole
  // crew leaves it standing.
  await team.saveMaterialTerms(space, member.id, 'given_only', garage.id);
  expect((await team.saveMaterialTerms(space, member.id, 'member')).objects).toMatchObject([
    {object_id: house.id, object_name: 'Дом', mode: 'member', source: 'brigade', exception: false},
    {object_id: garage.id, mode: 'given_only', source: 'object', exception: true},
  ]);
  expect(await view(garage.id)).toMatchObject({material_terms: 'given_only'});
  await team.saveMaterialTerms(space, member.id, 'inherit', garage.id);
  expect(await view(garage.id)).toMatchObject({material_terms: 'member'});
});

test('what no client would send is refused in Russian, and changes nothing', async () => {
  const {standIn, owner, member, space} = await withCrew();
  const device = await bareDevice(standIn, OWNER);
  const crew = `/razu/spaces/${space}/members/${member.id}`;
  // A sound line goes first in each list of rates, so that the comparison at the end would show if
  // it had been saved before the bad one was refused. The value 10_000 is the full 100 percent,
  // and 10_001 is just past it.
  const sound = {work_type_id: owner.works.socket, mode: 'share', value: 10_000};
  const before = await owner.team.rates(space, member.id);
  for (const [address, body] of [
    [`PUT ${crew}/rates`, {rates: [sound, {...sound, value: 10_001}]}],
    [`PUT ${crew}/rates`, {rates: [sound, {...sound, mode: 'inherit'}]}],
    [`PUT ${crew}/material-terms`, {mode: 'inherit'}],
    [`PATCH ${crew}`, {color: 10}],
    [`PATCH ${crew}`, {name: 'Элек\0трики'}],
    [`PATCH /razu/spaces/${space}`, {name: 'Строй\u202eДом'}],
  ] as const) {
    // Four Cyrillic letters in a row are enough to tell a Russian message from a validator's
    // English one.
    const detail = expect.stringMatching(/[а-я]{4}/) as string;
    expect(await device.send(address, body)).toEqual({status: 422, body: {detail}});
  }
  expect(await owner.team.rates(space, member.id)).toEqual(before);
});

test('a crew sees live lines, also of a work made for one object, and the materials in use there', async () => {
  const {db, deps, push, house, garage, view} = await onBothObjects();
  // The new work exists in the garage alone, and the socket is then removed only there, so the two
  // lists must differ in both directions.
  addObjectWork(db, garage.id, {name: 'Ворота', unit: 'шт', price: 5000_00}, deps);
  removeObjectWork(db, garage.socket, deps);
  await push();
  async function names(object: string) {
    const {works, materials} = await view(object);
    return [...works, ...materials].map(({name}) => name).sort();
  }
  expect(await names(house.id)).toEqual(['Кабель', 'Подрозетник', 'Розетка', 'Штроба']);
  expect(await names(garage.id)).toEqual(['Ворота', 'Штроба']);
});

test('an object that is deleted or not pushed yet is like one that never was', async () => {
  const {db, deps, push, team, space, member, house, garage, view} = await onBothObjects();
  // Puts `uuid(1)` into the crew's scope though no such object was ever pushed.
  await team.scope(space, member.id, [uuid(1), house.id, garage.id]);
  deleteObject(db, garage.id, deps);
  await push();
  const onlyHouse = [{id: house.id, name: 'Дом', address: 'Лесная, 5'}];
  expect(await member.team.sharedObjects(space)).toEqual(onlyHouse);
  // The three cases are an object deleted after it was shared, one in scope but never pushed, and
  // one in neither. The member gets the same 404 for each, and the owner an empty list of rates.
  for (const object of [garage.id, uuid(1), uuid(2)]) {
    await expect(view(object)).rejects.toMatchObject({status: 404, message: 'Объект не найден'});
    expect(await team.rates(space, member.id, object)).toEqual([]);
  }
});
