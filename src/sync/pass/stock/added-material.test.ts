/*
 * Adds a material to a work that is already entered and checks that phone and desk then value
 * their stock alike. The phone does all the entering and the desk just syncs, so it must reach the
 * same figures from the records it receives. The clock moves on between the steps, because the
 * order of entry decides which purchases can price a write-off. The devices are compared with each
 * other and not with fixed sums.
 */
import {expect, test} from 'vitest';
import {getOutputForEdit, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {listMaterials} from '#/ledger/stock/materials';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';

/** Between the work and its correction the price has doubled. */
test.each<[string, hasOther: boolean, isMoved: boolean, isMovedBefore?: boolean]>([
  ['and nothing before', false, false],
  ['beside another one', true, false],
  ['and moves', false, true],
  ['beside another one and moves', true, true],
  ['beside another one and once it has moved', true, true, true],
])(
  'work that takes a material later, %s, leaves stock of one value on both devices',
  async (_, hasOther, isMoved, isMovedBefore = false) => {
    const phone = await openSyncingBooks();
    const {db, deps, site, object, material, buy, priced, work, later} = phone;
    const [cable, pipe, shed] = [material(), material({name: 'Труба'}), object('Сарай')];
    const desk = await phone.secondPhone();
    const meet = async () => {
      // Two rounds, so that whatever the desk works out from the phone's records gets back to the
      // phone.
      for (const device of [phone, desk, phone, desk]) await device.sync();
    };
    const bring = (price: number) => {
      // The cable has to lie where the corrected work will stand, while the pipe stays where the
      // work was entered.
      buy(cable, 10, price, isMoved ? shed : site);
      buy(pipe, 10, price, site);
      later(3600);
    };
    bring(100);
    const others = hasOther ? [{material_id: pipe, qty: 1}] : [];
    const id = work(priced('Розетка', 300), 1, '2026-03-10', {writeoffs: others});
    later(3600);
    bring(200);
    await meet();
    const correct = (output: string, writeoffs: typeof others) => {
      const saved = getOutputForEdit(db, output)!;
      const object_id = isMoved ? shed : site;
      const isThere = saved.output.object_id === object_id;
      // Once an earlier correction has moved the work, there is nothing left to plan.
      const moves = isThere ? [] : planOutputMove(db, saved.items, shed);
      const input = {...saved.output, object_id, items: saved.items, writeoffs};
      return updateOutput(db, output, input, deps, moves);
    };
    // The next correction has to start from the id that this one returns.
    const before = isMovedBefore ? correct(id, others) : id;
    later(3600);
    // At 100 each the 5 cost 500, at 200 each 1000, so a device that places the write-off
    // elsewhere in the order shows it.
    correct(before, [...others, {material_id: cable, qty: 5}]);
    later(3600);
    await meet();
    const values = [phone, desk].map(device =>
      listMaterials(device.db).map(({name, stock_qty, avg_price}) => [name, stock_qty, avg_price]),
    );
    expect(values[1]).toEqual(values[0]);
    const places = 'SELECT cost FROM writeoffs WHERE deleted_at IS NULL ORDER BY qty';
    expect(column(desk.db, places)).toEqual(column(db, places));
  },
);

test('work that takes what has come to its object only since leaves stock of one value, too', async () => {
  const phone = await openSyncingBooks();
  const {db, deps, site, material, buy, priced, work, later} = phone;
  const cable = material();
  const desk = await phone.secondPhone();
  const bring = async (qty: number, price: number) => {
    buy(cable, qty, price, site, {doc_date: '2026-03-12'});
    for (const device of [phone, desk, phone, desk]) await device.sync();
    later(3600);
  };
  await bring(2, 100);
  const id = work(priced('Розетка', 300), 1, '2026-03-10', {writeoffs: []});
  later(3600);
  await bring(10, 200);
  const {output, items} = getOutputForEdit(db, id)!;
  // When the work was entered 2 lay there, so 4 of these 6 can come from the later 10 alone.
  updateOutput(db, id, {...output, items, writeoffs: [{material_id: cable, qty: 6}]}, deps);
  later(3600);
  await bring(10, 300);
  const prices = [phone, desk].map(device => listMaterials(device.db)[0]!.avg_price);
  expect(prices[1]).toBe(prices[0]);
});
