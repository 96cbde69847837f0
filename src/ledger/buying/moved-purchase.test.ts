import {expect, test} from 'vitest';
import {
  deleteOutput,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';
import {openReportBooks} from '../../../tests/books/report-books';
import {column, openSyncingBooks} from '../../../tests/sync/syncing-books';
import type {Device} from '../../../tests/sync/three-devices';
import {changeFollowing, followingRecords} from './following-records';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from './purchase-edits';

const DAY = '2026-05-04';

type Name = 'phone' | 'desk';

/** Work on the first of three objects has used 4 of the 10 kg that the phone bought for it. */
async function usedOfPurchase(user: Name, isUsedFirst: boolean) {
  const phone = await openSyncingBooks();
  const {site, object, material, priced, buy} = phone;
  const sites = [site, object('Парковая'), object('Садовая')];
  const grout = material({name: 'Затирка', unit: 'кг'});
  const line = priced('Затирка швов', 300);
  const desk = await phone.secondPhone();
  const devices: Record<Name, Device> = {phone, desk};
  let minutes = 0;
  const later = ({deps}: Device) =>
    deps.at(new Date(Date.parse(`${DAY}T10:00:00.000Z`) + ++minutes * 60_000).toISOString());
  let isOffline = false;
  const act = async (who: Name, does: (device: Device) => void) => {
    later(devices[who]);
    does(devices[who]);
    if (isOffline) return;
    for (const device of [phone, desk, phone, desk]) {
      later(device);
      expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
    }
  };
  const standing = ({db}: Device, table: string) =>
    column(db, `SELECT id FROM ${table} WHERE deleted_at IS NULL`)[0]!;
  await act('phone', () => undefined);
  const steps = [
    () => act('phone', () => void buy(grout, 10, 100, site)),
    () =>
      act(user, ({db, deps}) => {
        const items = [{object_work_id: line, qty: 1}];
        const writeoffs = [{material_id: grout, qty: 4}];
        createOutput(db, {object_id: site, work_date: DAY, items, writeoffs}, deps);
      }),
  ];
  for (const step of isUsedFirst ? steps.reverse() : steps) await step();
  return {
    /** Neither device hears of what the other one does; where the two contradict each other, the later act stands. */
    offline: async (does: () => Promise<unknown>) => {
      isOffline = true;
      await does();
      isOffline = false;
      for (const device of [phone, desk]) {
        later(device);
        await device.sync(true);
      }
      await act('phone', () => undefined);
    },
    purchase: (who: Name, to: number, qty = 10) =>
      act(who, device => {
        const {db, deps} = device;
        const id = standing(device, 'purchases');
        const {purchase, items} = getPurchaseForEdit(db, id)!;
        const lines = items.map(item => ({...item, qty}));
        updatePurchase(db, id, {...purchase, object_id: sites[to], items: lines}, deps);
      }),
    work: (who: Name, to: number, qty = 4) =>
      act(who, device => {
        const {db, deps} = device;
        const id = standing(device, 'outputs');
        const {output, items} = getOutputForEdit(db, id)!;
        const object_id = sites[to]!;
        const moves = output.object_id === object_id ? [] : planOutputMove(db, items, object_id);
        const writeoffs = [{material_id: grout, qty}];
        updateOutput(db, id, {...output, object_id, items, writeoffs}, deps, moves);
      }),
    deleteWork: (who: Name) =>
      act(who, device => deleteOutput(device.db, standing(device, 'outputs'), device.deps)),
    deletePurchase: (who: Name) =>
      act(who, device => deletePurchase(device.db, standing(device, 'purchases'), device.deps)),
    restore: (who: Name) =>
      act(who, ({db, deps}) => void restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps)),
    lies: () =>
      [phone, desk].map(({db}) => [null, ...sites].map(place => placeQty(db, grout, place).own)),
  };
}

type Books = Awaited<ReturnType<typeof usedOfPurchase>>;
type Act = (books: Books) => Promise<void>;

const moves: Act = ({purchase}) => purchase('phone', 1);

test.each<[string, Act[], lies: number[], user?: Name, isUsedFirst?: boolean]>([
  ['nothing else', [], [0, 6, 0]],
  ['nothing else, as used by the desk', [], [0, 6, 0], 'desk'],
  ['nothing else, as used before it was bought', [], [0, 6, 0], 'phone', true],
  ['a move back', [({purchase}) => purchase('phone', 0)], [6, 0, 0]],
  ['a move back by the desk', [({purchase}) => purchase('desk', 0)], [6, 0, 0], 'phone', true],
  ['a move on', [({purchase}) => purchase('desk', 2)], [0, 0, 6], 'desk'],
  [
    'a move back and forth',
    [({purchase}) => purchase('phone', 0), ({purchase}) => purchase('desk', 1)],
    [0, 6, 0],
  ],
  ['another quantity', [({purchase}) => purchase('desk', 1, 12)], [0, 8, 0]],
  ['a move of the work there', [({work}) => work('phone', 1)], [0, 6, 0]],
  ['a move of the work elsewhere', [({work}) => work('desk', 2)], [0, 6, 0]],
  ['a correction of the work', [({work}) => work('phone', 0, 3)], [0, 7, 0]],
  ['the deletion of the work', [({deleteWork}) => deleteWork('desk')], [0, 10, 0]],
  [
    'the deletion of the work and its return',
    [({deleteWork}) => deleteWork('desk'), ({restore}) => restore('desk')],
    [0, 6, 0],
  ],
  [
    'the deletion of the work and another quantity',
    [({deleteWork}) => deleteWork('phone'), ({purchase}) => purchase('phone', 1, 12)],
    [0, 12, 0],
  ],
  [
    'the deletion of both',
    [({deleteWork}) => deleteWork('phone'), ({deletePurchase}) => deletePurchase('desk')],
    [0, 0, 0],
  ],
])(
  'what was used of a purchase stays used where it was once that moves to another object, and after %s',
  async (_, acts, lies, user = 'phone', isUsedFirst = false) => {
    const books = await usedOfPurchase(user, isUsedFirst);
    for (const act of [moves, ...acts]) await act(books);
    expect(books.lies()).toEqual([
      [0, ...lies],
      [0, ...lies],
    ]);
  },
);

test.each<[string, Act[], lies: number[]]>([
  ['moves it there, too', [({purchase}) => purchase('desk', 1)], [0, 6, 0]],
  ['moves it elsewhere', [({purchase}) => purchase('desk', 2)], [0, 0, 6]],
  ['moves the work there', [({work}) => work('desk', 1)], [0, 6, 0]],
  ['deletes the work', [({deleteWork}) => deleteWork('desk')], [0, 10, 0]],
  [
    'deletes both',
    [({deleteWork}) => deleteWork('desk'), ({deletePurchase}) => deletePurchase('desk')],
    [0, 0, 0],
  ],
])(
  'what was used of a purchase is carried back once where the phone moves that to another object, and the desk, offline, %s',
  async (_, acts, lies) => {
    const books = await usedOfPurchase('phone', false);
    await books.offline(async () => {
      for (const act of [moves, ...acts]) await act(books);
    });
    expect(books.lies()).toEqual([
      [0, ...lies],
      [0, ...lies],
    ]);
  },
);

test('a purchase that was moved to another object and back takes nothing along that lay there before', () => {
  const {db, deps, site, object, material, buy} = openReportBooks();
  const later = () => deps.at(new Date(Date.parse(deps.now()) + 60_000).toISOString());
  const [shed, grout] = [object('Сарай'), material({name: 'Затирка', unit: 'кг'})];
  buy(grout, 3, 100, shed);
  later();
  const bought = buy(grout, 10, 100, site);
  later();
  createManualWriteoff(db, {material_id: grout, object_id: site, qty: 4}, deps);
  const moveTo = (id: string, object_id: string) => {
    later();
    const {purchase, items} = getPurchaseForEdit(db, id)!;
    return updatePurchase(db, id, {...purchase, object_id, items}, deps);
  };
  const lies = () => [site, shed].map(place => placeQty(db, grout, place).own);
  const moved = moveTo(bought, shed);
  expect(lies()).toEqual([0, 9]);
  moveTo(moved, site);
  expect(lies()).toEqual([6, 3]);
});

/** 31 lay in the warehouse and 35 in the house; 20 more for the house were entered for the warehouse. */
test.each<[string, moved: number[], used: number, lie: [number, number]]>([
  ['as a whole', [20], 0, [31, 55]],
  ['in part', [12.5], 0, [31, 55]],
  ['in two parts', [12, 8], 0, [31, 55]],
  ['with some more', [15, 15], 0, [21, 65]],
  ['and was used there', [20], 60, [26, 0]],
])(
  'what was carried to its right place before the purchase itself was put right stays there once: %s',
  (_, moved, used, lie) => {
    const {db, deps, cable, object, buy, move, writeOff, later, at} = editBooks();
    const house = object('Дом');
    buy(31, 100);
    buy(35, 100, house);
    const purchase = buy(20, 100);
    for (const qty of moved) move(qty, null, house);
    if (used > 0) writeOff(used, house);
    const saved = getPurchaseForEdit(db, purchase)!;
    const next = {...saved.purchase, items: saved.items, object_id: house};
    const following = followingRecords(db, saved, next);
    later();
    updatePurchase(db, purchase, next, deps);
    changeFollowing(db, following, deps);
    expect([null, house].map(place => at(cable, place)[0])).toEqual(lie);
    expectPlacesMatchCards(db);
  },
);
