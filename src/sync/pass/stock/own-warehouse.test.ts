/*
 * What a device has taken from its own warehouse may be changed by either device, but only the
 * warehouse it came from may move. The tests go from one-sided changes through every pairing of
 * correcting and deleting to random runs, and end with a purchase sent to the warehouse. Each lets
 * the devices act, syncs them until both know everything, and compares `placeQty` for the place
 * `null`, which is a separate stock on each device.
 */
import {expect, test} from 'vitest';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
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
  // Each kind of record gets a material of its own, so a wrong figure tells which kind went wrong.
  const [moved, used, bought, built] = names.map(name => material({name})) as [
    ...[string, string, string, string],
  ];
  const line = priced('Розетка', 300);
  const purchase = (object_id: string | null, qty: number, of: readonly string[]) => ({
    ...{doc_date: DAY, object_id},
    items: of.map(material_id => ({material_id, qty, price: 100})),
  });
  // Without `from_object_id` the move takes from the warehouse.
  const move = (qty: number) => ({
    ...{material_id: moved, to_object_id: site, qty, move_date: DAY},
  });
  const taken = (qty: number) => ({material_id: used, object_id: site, qty});
  const output = (qty: number) => ({
    ...{object_id: site, work_date: DAY, items: [{object_work_id: line, qty}]},
    writeoffs: [{material_id: built, qty}],
  });
  // The stock has to be there before the records below draw on it.
  createManualPurchase(db, purchase(null, 20, [moved, used, bought, built]), deps);
  later(60);
  // Now 16 of the moved, used and built materials are left in the warehouse. The bought one still
  // has 20, since its 4 went straight to the object.
  const ids = {
    move: createMove(db, move(4), deps),
    use: createManualWriteoff(db, taken(4), deps),
    purchase: createManualPurchase(db, purchase(site, 4, [bought]), deps),
    output: createOutput(db, output(4), deps),
  };
  const acts = {
    // One quantity is put into all four records, so a single number predicts every figure. The
    // desk leaves the purchase on its object, because sending it to the warehouse is refused
    // there, as the last test shows.
    corrects({db, deps}: Device, qty: number) {
      updateMove(db, ids.move, move(qty), deps);
      updateWriteoff(db, ids.use, taken(qty), deps);
      // To the warehouse it goes on the phone alone.
      const place = db === phone.db ? null : site;
      updatePurchase(db, ids.purchase, purchase(place, qty, [bought]), deps);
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

// For 'deletes' the number is only what counts as taken afterwards; the act itself ignores it.
test.each([
  ['corrects', 6],
  ['deletes', 0],
] as const)(
  'the desk %s what the phone has taken from its warehouse: there it is put right, and nowhere else',
  async (act, qty) => {
    const {phone, acts, inWarehouse} = await openWarehouses();
    const desk = await phone.secondPhone();
    for (const device of [phone, desk, phone]) await device.sync();
    phone.deps.at('2026-05-04T10:00:00.000Z');
    desk.deps.at('2026-05-04T10:00:00.000Z');
    acts[act](desk, qty);
    for (const device of [desk, phone, desk]) await device.sync();
    // The bought material is left out, as the desk's change never brings that purchase to the
    // warehouse. Correcting to 6 must leave 14 of the others, deleting gives back all 20.
    const [moved, used, , built] = inWarehouse(phone);
    expect([moved, used, built]).toEqual([20 - qty, 20 - qty, 20 - qty]);
    expect(inWarehouse(desk)).toEqual([0, 0, 0, 0]);
  },
);

type Act = keyof Awaited<ReturnType<typeof openWarehouses>>['acts'];

/**
 * With two send orders and two choices of who was later, these four pairs make 16 cases.
 */
const ACTS: [Act, Act][] = [
  ['corrects', 'corrects'],
  ['corrects', 'deletes'],
  ['deletes', 'corrects'],
  ['deletes', 'deletes'],
];

test.each(
  ACTS.flatMap(acts =>
    ['phone', 'desk'].flatMap(first => ['phone', 'desk'].map(later => [...acts, first, later])),
  ) as [Act, Act, string, string][],
)(
  'the phone %s and the desk %s, the %s sends first, the %s was later: that is what the phone’s warehouse has done',
  async (onPhone, onDesk, first, later) => {
    const {phone, acts, inWarehouse} = await openWarehouses();
    const desk = await phone.secondPhone();
    for (const device of [phone, desk, phone]) await device.sync();
    // The phone's acts are always called first below, so only these clocks decide whose change is
    // the later one.
    phone.deps.at(`2026-05-04T${later === 'phone' ? 11 : 10}:00:00.000Z`);
    desk.deps.at(`2026-05-04T${later === 'desk' ? 11 : 10}:00:00.000Z`);
    // The quantities differ, so the result shows whose correction has won.
    acts[onPhone](phone, 3);
    acts[onDesk](desk, 1);
    const order = first === 'phone' ? [phone, desk] : [desk, phone];
    for (const device of [...order, ...order, ...order]) await device.sync(true);
    // The later act wins whole, whoever sends first. If the phone corrects to 3 and is later, 17
    // are left of three materials.
    const [act, metres] = later === 'phone' ? [onPhone, 3] : [onDesk, 1];
    const qty = act === 'deletes' ? 0 : metres;
    // Only the phone's correction takes the purchase to the warehouse, giving 23 in the example
    // above. If the desk was later, the purchase is on the object or deleted and adds nothing.
    const bought = later === 'phone' ? qty : 0;
    expect({phone: inWarehouse(phone), desk: inWarehouse(desk)}).toEqual({
      phone: [20 - qty, 20 - qty, 20 + bought, 20 - qty],
      desk: [0, 0, 0, 0],
    });
  },
);

test.each(
  seedsToRun('33,63,65,89,91,92,205').flatMap(seed =>
    (['move', 'use', 'output'] as const).map(kind => [kind, seed] as const),
  ),
)(
  'whatever both do to what one of them has entered, only its own warehouse moves: %s, seed %i',
  async (kind, seed) => {
    // All random choices below come from these dice, so the seed in the title stands for the run.
    const dice = diceOf(seed);
    const phone = await openSyncingBooks();
    const {site, material, priced, object, buy, later} = phone;
    const material_id = material();
    const line = priced('Розетка', 300);
    // With it the card comes to the desk.
    buy(material_id, 1, 100, object('Сарай'));
    const desk = await phone.secondPhone();
    for (const device of [phone, desk, phone]) await device.sync();
    const items = [{material_id, qty: 100, price: 100}];
    // Each has its own 100, so a change booked to the wrong warehouse shows on either side.
    for (const {db, deps} of [phone, desk]) {
      createManualPurchase(db, {doc_date: DAY, object_id: null, items}, deps);
    }
    const moved = (qty: number) => ({material_id, to_object_id: site, qty, move_date: DAY});
    const used = (qty: number) => ({material_id, object_id: site, qty});
    const worked = (qty: number) => ({
      ...{object_id: site, work_date: DAY, items: [{object_work_id: line, qty}]},
      writeoffs: [{material_id, qty}],
    });
    // The three kinds are brought to one shape, so that `actOn` need not know which it is dealing
    // with.
    const {table, enter, correct, remove} = {
      move: {
        table: 'stock_moves',
        enter: ({db, deps}: Device) => createMove(db, moved(4), deps),
        correct: ({db, deps}: Device, id: string, qty: number) =>
          updateMove(db, id, moved(qty), deps),
        remove: deleteMove,
      },
      use: {
        table: 'writeoffs',
        enter: ({db, deps}: Device) => createManualWriteoff(db, used(4), deps),
        correct: ({db, deps}: Device, id: string, qty: number) =>
          updateWriteoff(db, id, used(qty), deps),
        remove: deleteWriteoff,
      },
      output: {
        table: 'outputs',
        enter: ({db, deps}: Device) => createOutput(db, worked(4), deps),
        correct: ({db, deps}: Device, id: string, qty: number) =>
          updateOutput(db, id, worked(qty), deps),
        remove: deleteOutput,
      },
    }[kind];
    const owner = dice.pick([phone, desk]);
    const actOn = (device: Device): void => {
      // Time moves on before each act and is taken over by the acting device, so no two acts are
      // at the same moment.
      later(60);
      const {db, deps} = device;
      deps.at(phone.deps.now());
      const [record] = column(db, `SELECT id FROM ${table} WHERE deleted_at IS NULL`);
      const [deleted] = listTrash(db, deps);
      // A standing record is deleted in about a quarter of the acts and otherwise corrected. With
      // none standing, a deleted one may be restored. Only the owner enters a new one, since the
      // check below counts everything taken against the owner's warehouse.
      if (record && dice.chance(0.25)) remove(db, record, deps);
      else if (record) correct(device, record, 1 + dice.upTo(8));
      else if (deleted && dice.chance(0.5)) restoreFromTrash(db, deleted.id, deps);
      else if (device === owner) enter(device);
    };
    later(60);
    owner.deps.at(phone.deps.now());
    enter(owner);
    for (const device of [phone, desk, phone, desk]) await device.sync();
    for (let day = 0; day < 3; day++) {
      for (let acts = 1 + dice.upTo(3); acts > 0; acts--) {
        actOn(dice.pick([phone, desk]));
        // Now and then one device syncs between acts, so the other goes on with books that are
        // behind.
        if (dice.chance(0.25)) await dice.pick([phone, desk]).sync(true);
      }
      for (const device of [phone, desk, phone, desk, phone]) await device.sync(true);
      // SQLite's `total` gives 0 when no record stands, where `sum` would give null. Work is
      // counted by its write-offs, as they hold the material.
      const taken = column<number>(
        phone.db,
        `SELECT total(qty) FROM ${kind === 'move' ? 'stock_moves' : 'writeoffs'} WHERE deleted_at IS NULL`,
      )[0]!;
      const lying = [phone, desk].map(({db}) => placeQty(db, material_id, null).own);
      // If the standing records take 6, the owner must have 94 and the other device still 100.
      expect(lying).toEqual([phone, desk].map(device => (device === owner ? 100 - taken : 100)));
    }
  },
);

test('what the phone has bought for an object goes to the phone’s warehouse, and only there', async () => {
  const phone = await openSyncingBooks();
  const {site, material, buy, at} = phone;
  const board = material({name: 'ГКЛ'});
  buy(board, 40, 100, site);
  createManualWriteoff(phone.db, {material_id: board, object_id: site, qty: 21}, phone.deps);
  const desk = await phone.secondPhone();
  const meet = async () => {
    for (const device of [phone, desk, phone, desk]) await device.sync();
  };
  await meet();
  const bought = ({db}: Device) => column(db, 'SELECT id FROM purchases WHERE deleted_at IS NULL');
  // The purchase is read anew each time and only the given fields are replaced, so a correction
  // doesn't undo an earlier one.
  const correct = (device: Device, change: object) => {
    phone.later(60);
    device.deps.at(phone.deps.now());
    const [id] = bought(device);
    const {purchase, items} = getPurchaseForEdit(device.db, id!)!;
    return updatePurchase(device.db, id!, {...purchase, items, ...change}, device.deps);
  };
  const refusal = 'Эту закупку внесли на другом вашем устройстве. Переведите её на склад там';
  expect(() => correct(desk, {object_id: null})).toThrow(refusal);
  // Whoever has corrected it since, it is the phone's.
  correct(desk, {supplier: 'Рынок'});
  expect(() => correct(desk, {object_id: null})).toThrow(refusal);
  await meet();
  correct(phone, {object_id: null});
  await meet();
  // Of 40 bought 21 were used, so 19 must be left. Only the sum of the phone's warehouse and the
  // object is checked, not how it is split between them.
  expect([at(board, null)[0] + at(board, site)[0], placeQty(desk.db, board, null).own]).toEqual([
    19, 0,
  ]);
  // The purchase now belongs to the phone's warehouse, so it stands there and no longer on the
  // desk.
  expect([phone, desk].map(device => bought(device).length)).toEqual([1, 0]);
});
