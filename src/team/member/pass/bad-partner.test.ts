import {beforeEach, expect, test, vi} from 'vitest';
import {isActiveBrigadeObject} from '#/ledger/crews/links';
import {listObjects} from '#/ledger/objects/objects';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {brigadeObjectId} from '#/team/member/mirror/materialize';
import {CHASING, HOUSE, ownerId, SPACE, workingMember} from '../../../../tests/team/member-books';
import {refreshMemberObjects} from './refresh-objects';

// `void` matters: vitest runs a function returned from beforeEach as its cleanup, and the spy is
// itself a function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const PARTNER = {id: SPACE, name: 'Петров'};
const DACHA = {id: HOUSE, name: 'Дача', address: null};
const SHED = {id: ownerId(3), name: 'Сарай', address: null};
/**
 * Differs from CHASING by its id alone, so serving it in the view of Дача makes a price line that
 * belongs to another object.
 */
const SHED_WALL = {...CHASING, id: ownerId(160)};
const view = (works: unknown) => ({id: HOUSE, name: 'Дача', works, materials: []});

/** What the server says of a second owner, for whom the member works, too. */
interface Replies {
  partner: unknown;
  objects: unknown;
  listStatus: number;
  dacha: unknown;
  shed: unknown;
}

async function withPartner(poison: Partial<Replies> = {}) {
  const phone = await workingMember();
  const {db, member, standIn, deps, owner, space} = phone;
  const crews = await member.team.sharedSpaces();
  const replies: Replies = {
    partner: PARTNER,
    objects: [DACHA, SHED],
    listStatus: 200,
    dacha: view([CHASING]),
    shed: view([SHED_WALL]),
    ...poison,
  };
  const spaces = '/razu/shared/spaces';
  // Functions, not values: they look into `replies` at the time of the request, so poison assigned
  // later takes effect.
  const answers: [string, () => unknown][] = [
    [spaces, () => ({...crews, spaces: [replies.partner, ...crews.spaces]})],
    [`${spaces}/${SPACE}/objects`, () => ({objects: replies.objects})],
    [`${spaces}/${SPACE}/objects/${HOUSE}`, () => replies.dacha],
    [`${spaces}/${SPACE}/objects/${SHED.id}`, () => replies.shed],
  ];
  for (const [path, answer] of answers) {
    // The status applies to the list of objects alone; Infinity below keeps the answer in place
    // for later passes.
    const status = () => (path.endsWith('/objects') ? replies.listStatus : 200);
    const reply = () => Promise.resolve(Response.json(answer(), {status: status()}));
    standIn.faults.add(path, reply, Infinity);
  }
  return {
    ...phone,
    replies,
    refresh: () => refreshMemberObjects(db, member.team, () => deps.now()),
    shareGarage: () => owner.team.scope(space, member.id, [owner.house.id, owner.garage.id]),
    names: () =>
      listObjects(db)
        .filter(({id}) => isActiveBrigadeObject(db, id))
        .map(({name}) => name)
        .sort(),
  };
}

test.each<[string, Partial<Replies>]>([
  ['a price line of another object', {dacha: view([SHED_WALL])}],
  ['a price beyond all books', {dacha: view([{...CHASING, price: 9e15}])}],
  ['a price in parts of a kopeck', {dacha: view([{...CHASING, price: 0.5}])}],
  ['a work without a name', {dacha: view([{...CHASING, name: null}])}],
  ['a work whose id is none', {dacha: view([{...CHASING, id: 'x'}])}],
  ['works that are no list', {dacha: view('x')}],
  ['no view at all', {dacha: null}],
  ['an object without a name', {objects: [{...DACHA, name: null}, SHED]}],
  ['an object that is none', {objects: [7, SHED]}],
  ['an object that is listed twice', {objects: [DACHA, DACHA, SHED]}],
  ['no list at all', {objects: null}],
  ['a list that the server refuses to make', {listStatus: 422}],
  ['a crew without an id', {partner: {name: 'Петров'}}],
  ['a crew whose colour is none', {partner: {...PARTNER, color: 'x'}}],
])('%s: the other owner is served, and nothing is taken away', async (_, poison) => {
  const {db, standIn, replies, refresh, names, shareGarage, work, pass} = await withPartner();
  await refresh();
  expect(names()).toEqual(['Дача', 'Дом', 'Сарай']);
  // Comes after a sound refresh, so there is something stored that a bad answer could take away.
  Object.assign(replies, poison);
  await shareGarage();
  work(10);
  await pass();
  expect(names()).toEqual(['Гараж', 'Дача', 'Дом', 'Сарай']);
  expect(listObjectPrice(db, brigadeObjectId(SPACE, HOUSE))).toMatchObject([{price: 54_00}]);
  expect(standIn.crews.waiting()).toHaveLength(1);
});

test('joining counts what the phone can show, and cuts a name without end', async () => {
  const {refresh, names} = await withPartner({
    dacha: view([{...CHASING, price: 9e15}]),
    objects: [DACHA, {...SHED, name: 'я'.repeat(60_000)}],
  });
  // Дача was never stored before and is left out for its price, so 2 counts Дом and the shed,
  // whose name keeps 200 of its 60,000 letters. The array is evaluated in order, so names() reads
  // the books after the refresh.
  expect([await refresh(), names()]).toEqual([2, ['Дом', 'я'.repeat(200)]]);
});
