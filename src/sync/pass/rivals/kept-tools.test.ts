/*
 * Follows the use of one drill through edits made on two devices that haven't heard of each other.
 * First the desk corrects the output while the phone corrects the drill's price, then both correct
 * the output. Each time one live use must remain at the right cost, and it must go when the output
 * that stands is deleted.
 */
import {expect, test} from 'vitest';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {teamHasOutgoing} from '#/sync/capture/state';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';

const DAY = '2026-03-10';

/** Work that took a drill, on both devices. */
async function openDrilledBooks() {
  const phone = await openSyncingBooks();
  const {db, deps, site, material, buy, priced, later} = phone;
  // A price of 1000 spread over 4 objects makes each use cost 250.
  const drill = material({name: 'Бур', unit: 'шт', is_reusable: true, resource_objects: 4});
  const purchase = buy(drill, 1, 1000, site);
  const line = priced('Розетка', 300);
  later(60);
  // Just the amount of work varies; the one drill is named in every version.
  const done = (qty: number) => ({
    ...{object_id: site, work_date: DAY, items: [{object_work_id: line, qty}]},
    writeoffs: [{material_id: drill, qty: 1}],
  });
  const output = createOutput(db, done(1), deps);
  const desk = await phone.secondPhone();
  for (const device of [phone, desk, phone]) await device.sync();
  const costs = () =>
    [phone, desk].map(device =>
      column(device.db, 'SELECT cost FROM material_uses WHERE deleted_at IS NULL'),
    );
  return {phone, desk, site, drill, purchase, output, done, costs};
}

test.each(['phone', 'desk'])(
  'a tool goes with the output that the desk corrected before the phone corrected its price: the %s sends first',
  async first => {
    const {phone, desk, site, drill, purchase, output, done, costs} = await openDrilledBooks();
    const {db, deps} = phone;
    desk.deps.at('2026-05-04T10:00:00.000Z');
    const corrected = updateOutput(desk.db, output, done(2), desk.deps);
    deps.at('2026-05-04T11:00:00.000Z');
    const items = [{material_id: drill, qty: 1, price: 2000}];
    // The phone still has the use under the old output, so the new cost is written, an hour later,
    // on a use that names a version the desk has replaced.
    updatePurchase(db, purchase, {doc_date: DAY, object_id: site, items}, deps);
    const inTurn = first === 'phone' ? [phone, desk] : [desk, phone];
    for (const device of [...inTurn, ...inTurn]) {
      expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
    }
    // 2000 over 4 objects is 500, and a single entry shows that the use was neither lost nor
    // doubled.
    expect(costs()).toEqual([[500], [500]]);

    desk.deps.at('2026-05-04T12:00:00.000Z');
    deleteOutput(desk.db, corrected, desk.deps);
    for (const device of [desk, phone]) await device.sync();
    expect(costs()).toEqual([[], []]);
    // Handing the use on mustn't leave either device with a change still to send.
    for (const device of [phone, desk]) expect(teamHasOutgoing(device.db)).toBe(false);
  },
);

test.each(['phone', 'desk'])(
  'a tool stays with the work that two devices have corrected, and goes with it: the %s sends first',
  async first => {
    const {phone, desk, output, done, costs} = await openDrilledBooks();
    const inTurn = first === 'phone' ? [phone, desk] : [desk, phone];
    phone.deps.at('2026-05-04T10:00:00.000Z');
    updateOutput(phone.db, output, done(2), phone.deps);
    desk.deps.at('2026-05-04T11:00:00.000Z');
    const corrected = updateOutput(desk.db, output, done(3), desk.deps);
    for (const device of [...inTurn, ...inTurn]) {
      expect(await device.sync(true)).toMatchObject({kind: 'done', result: {pending: 0}});
    }
    expect(costs()).toEqual([[250], [250]]);

    phone.deps.at('2026-05-04T12:00:00.000Z');
    // The phone deletes by the id of the desk's correction, the later of the two, so that version
    // must be the one standing here whichever was sent first.
    deleteOutput(phone.db, corrected, phone.deps);
    for (const device of [phone, desk]) await device.sync();
    expect(costs()).toEqual([[], []]);
  },
);
