/*
 * Work that has used cable is moved between objects or corrected, on one device or on both, and
 * the cable must be counted once wherever the work ends up. `movedWork` builds the books and hands
 * out `save`, `meet` and `lies`; a case only calls these, and the test then syncs and compares
 * both devices. Cases that call `meet` between two saves test a known change, the others a
 * conflict.
 */
import {expect, test} from 'vitest';
import {getOutputForEdit, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {placeQty} from '#/ledger/stock/places';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';

/** Of 30 m on the house its work has used 10, as the phone has entered it. The phone's warehouse holds 50. */
async function movedWork() {
  const phone = await openSyncingBooks();
  const {site: house, object, material, buy, priced, work} = phone;
  const [shed, garage] = [object('Сарай'), object('Гараж')];
  const cable = material();
  buy(cable, 50, 100);
  buy(cable, 30, 100, house);
  work(priced('Розетка', 300), 1, '2026-03-10', {writeoffs: [{material_id: cable, qty: 10}]});
  const desk = await phone.secondPhone();
  const devices = {phone, desk};
  const meet = async () => {
    // The phone goes first and last, so it also fetches what the desk sends in its second turn.
    for (const device of [phone, desk, phone, desk, phone]) await device.sync(true);
  };
  await meet();
  let minutes = 0;
  return {
    meet,
    sites: {house, shed, garage},
    save: (on: keyof typeof devices, object_id: string, qty = 10) => {
      const {db, deps}: Device = devices[on];
      // The minutes are shared by both devices, so the order of the `save` calls alone decides
      // which change is later.
      deps.at(new Date(Date.parse('2026-05-04T10:00:00.000Z') + ++minutes * 60_000).toISOString());
      const [id] = column(db, 'SELECT id FROM outputs WHERE deleted_at IS NULL');
      const {output, items} = getOutputForEdit(db, id!)!;
      // A change of object needs moves that carry the material along; a mere correction has none
      // to plan.
      const moves = output.object_id === object_id ? [] : planOutputMove(db, items, object_id);
      const writeoffs = [{material_id: cable, qty}];
      updateOutput(db, id!, {...output, object_id, items, writeoffs}, deps, moves);
    },
    lies: () =>
      [phone, desk].map(({db}) =>
        [null, house, shed, garage].map(place => placeQty(db, cable, place).own),
      ),
  };
}

type Moved = Awaited<ReturnType<typeof movedWork>>;

// The numbers are what lies on the house, the shed and the garage. The house had 30, so 10 used
// leave 20, wherever the work now is.
test.each<[string, (books: Moved) => unknown, lies: number[]]>([
  ['the phone moves it', ({save, sites}) => save('phone', sites.shed), [20, 0, 0]],
  ['the desk moves it', ({save, sites}) => save('desk', sites.shed), [20, 0, 0]],
  [
    'the desk moves it, and the phone corrects it to less',
    async ({save, sites, meet}) => {
      save('desk', sites.shed);
      await meet();
      // Only 7 are needed now, so the other 3 must return to the house and not stay in the shed:
      // 30 less 7 is 23.
      save('phone', sites.shed, 7);
    },
    [23, 0, 0],
  ],
  [
    'the phone moves it, and the desk moves it back',
    async ({save, sites, meet}) => {
      save('phone', sites.shed);
      await meet();
      save('desk', sites.house);
    },
    [20, 0, 0],
  ],
  [
    'both move it at once, the desk later',
    ({save, sites}) => {
      save('phone', sites.shed);
      // Neither has seen the other's move. If both were carried out, 20 would leave the house
      // instead of 10.
      save('desk', sites.garage);
    },
    [20, 0, 0],
  ],
  [
    'the phone corrects it and the desk moves it later',
    ({save, sites}) => {
      save('phone', sites.house, 4);
      // The later save still names the old 10, but the phone's 4 must survive it: 30 less 4 is 26.
      save('desk', sites.garage);
    },
    [26, 0, 0],
  ],
  [
    'the desk moves it and the phone corrects it later',
    ({save, sites}) => {
      save('desk', sites.garage);
      save('phone', sites.house, 4);
    },
    [26, 0, 0],
  ],
])('moved work has its material with it on both devices when %s', async (_, act, lies) => {
  const books = await movedWork();
  await act(books);
  await books.meet();
  // The first number is each device's own warehouse: the phone's 50 stay whole, and the desk has
  // none.
  expect(books.lies()).toEqual([
    [50, ...lies],
    [0, ...lies],
  ]);
});
