/*
 * Lets two devices correct or delete the same records before they hear of each other, then checks
 * what lies in each device's own warehouse after they have synced. The setup books stock and one
 * record of four kinds, and hands back the acts to run on either device with a way to read its
 * warehouse. One test goes through the combinations of acts, sending order and clock order; the
 * other throws seeded random acts at a single move and balances the total. Both sync the devices
 * before the acts begin, because the desk must hold the phone's records to act on them.
 */
import {expect, test} from 'vitest';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {createMove, deleteMove, updateMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {diceOf} from '../../../../tests/books/random-bookkeeping';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import {seedsToRun} from '../../../../tests/sync/troubles';

const DAY = '2026-03-10';

/** Of each material 20 m lie in the phone's warehouse, from which one record has taken some, or could have. */
async function openWarehouses() {
  const phone = await openSyncingBooks();
  const {db, deps, site, material, priced, later} = phone;
  const names = ['Труба', 'Кабель', 'Клей', 'Щит'];
  // Each kind of record has a material of its own, so a wrong number in inWarehouse points at one
  // kind.
  const [moved, used, bought, built] = names.map(name => material({name})) as [
    ...[string, string, string, string],
  ];
  const line = priced('Розетка', 300);
  const purchase = (object_id: string | null, qty: number, of: readonly string[]) => ({
    ...{doc_date: DAY, object_id},
    items: of.map(material_id => ({material_id, qty, price: 100})),
  });
  const move = (qty: number) => ({
    ...{material_id: moved, to_object_id: site, qty, move_date: DAY},
  });
  const taken = (qty: number) => ({material_id: used, object_id: site, qty});
  const output = (qty: number) => ({
    ...{object_id: site, work_date: DAY, items: [{object_work_id: line, qty}]},
    writeoffs: [{material_id: built, qty}],
  });
  createManualPurchase(db, purchase(null, 20, [moved, used, bought, built]), deps);
  later(60);
  // The purchase goes straight to the site, so unlike the others it has no part in the warehouse
  // until a correction moves it there.
  const ids = {
    move: createMove(db, move(4), deps),
    use: createManualWriteoff(db, taken(4), deps),
    purchase: createManualPurchase(db, purchase(site, 4, [bought]), deps),
    output: createOutput(db, output(4), deps),
  };
  // The acts take the device as an argument: after a sync both know the records by the same ids.
  const acts = {
    corrects({db, deps}: Device, qty: number) {
      updateMove(db, ids.move, move(qty), deps);
      updateWriteoff(db, ids.use, taken(qty), deps);
      // The place changes along with the quantity: with 3 the warehouse goes from 20 to 23.
      updatePurchase(db, ids.purchase, purchase(null, qty, [bought]), deps);
      updateOutput(db, ids.output, output(qty), deps);
    },
    deletes({db, deps}: Device) {
      deleteMove(db, ids.move, deps);
      deleteWriteoff(db, ids.use, deps);
      deletePurchase(db, ids.purchase, deps);
      deleteOutput(db, ids.output, deps);
    },
  };
  const inWarehouse = ({db}: Device) =>
    [moved, used, bought, built].map(id => placeQty(db, id, null).own);
  return {phone, acts, inWarehouse};
}

type Act = keyof Awaited<ReturnType<typeof openWarehouses>>['acts'];

const ACTS: [Act, Act][] = [
  ['corrects', 'corrects'],
  ['corrects', 'deletes'],
  ['deletes', 'corrects'],
  ['deletes', 'deletes'],
];

// Four pairs of acts, two sending orders and two clock orders make 16 cases.
test.each(
  ACTS.flatMap(acts =>
    ['phone', 'desk'].flatMap(first => ['phone', 'desk'].map(later => [...acts, first, later])),
  ) as [Act, Act, string, string][],
)(
  'the phone %s and the desk %s, the %s sends first, the %s was later: the other one has done nothing to its warehouse',
  async (onPhone, onDesk, first, later) => {
    const {phone, acts, inWarehouse} = await openWarehouses();
    const desk = await phone.secondPhone();
    for (const device of [phone, desk, phone]) await device.sync();
    const devices = {phone, desk};
    // Read after the common sync and before either acts: this is what the overruled device must
    // come back to.
    const was = {phone: inWarehouse(phone), desk: inWarehouse(desk)};
    // The clocks are set apart from the sending order, so the later act may reach the server first
    // or last.
    phone.deps.at(`2026-05-04T${later === 'phone' ? 11 : 10}:00:00.000Z`);
    desk.deps.at(`2026-05-04T${later === 'desk' ? 11 : 10}:00:00.000Z`);
    acts[onPhone](phone, 3);
    acts[onDesk](desk, 1);
    // Read before anything is sent. With the desk later, the phone is expected as it was and the
    // desk as its own act has left it.
    const expected = {...was, [later]: inWarehouse(devices[later as 'phone'])};
    const order = first === 'phone' ? [phone, desk] : [desk, phone];
    for (const device of [...order, ...order, ...order]) await device.sync(true);
    expect({phone: inWarehouse(phone), desk: inWarehouse(desk)}).toEqual(expected);
  },
);

test.each(seedsToRun('33,63,65,89,91,92'))(
  'whatever both do to one move, nothing of the material is lost or doubled: seed %i',
  async seed => {
    const dice = diceOf(seed);
    const phone = await openSyncingBooks();
    const {site, material, buy, later} = phone;
    const material_id = material();
    buy(material_id, 100, 100, null);
    const moved = (qty: number) => ({material_id, to_object_id: site, qty, move_date: DAY});
    const desk = await phone.secondPhone();
    // The act follows from what the device holds: a live move is corrected or, one time in four,
    // deleted; without one, a deleted move may be restored, otherwise a new one is made.
    const actOn = ({db, deps}: Device): void => {
      later(60);
      // Both devices go by the phone's clock, so an act done later also bears the later time.
      deps.at(phone.deps.now());
      const [move] = column(db, 'SELECT id FROM stock_moves WHERE deleted_at IS NULL');
      const [deleted] = listTrash(db, deps);
      if (move && dice.chance(0.25)) deleteMove(db, move, deps);
      else if (move) updateMove(db, move, moved(1 + dice.upTo(8)), deps);
      else if (deleted && dice.chance(0.5)) restoreFromTrash(db, deleted.id, deps);
      else createMove(db, moved(4), deps);
    };
    createMove(phone.db, moved(4), phone.deps);
    for (const device of [phone, desk, phone]) await device.sync();
    const items = [{material_id, qty: 100, price: 100}];
    // Bought after the common sync, so the desk has 100 in its own warehouse besides the phone's
    // 100.
    createManualPurchase(desk.db, {doc_date: DAY, object_id: null, items}, desk.deps);
    for (let day = 0; day < 3; day++) {
      for (let acts = 1 + dice.upTo(3); acts > 0; acts--) {
        actOn(dice.pick([phone, desk]));
        if (dice.chance(0.25)) await dice.pick([phone, desk]).sync(true);
      }
      for (const device of [phone, desk, phone, desk, phone]) await device.sync(true);
      // The warehouses are counted per device, the site once, as both share it: a single move of 4
      // from the phone gives 96 + 100 + 4 = 200.
      const lying = [phone, desk].map(({db}) => placeQty(db, material_id, null).own);
      expect(lying[0]! + lying[1]! + placeQty(phone.db, material_id, site).own).toBe(200);
    }
  },
);
