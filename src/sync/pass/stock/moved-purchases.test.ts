import {expect, test} from 'vitest';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {placeQty} from '#/ledger/stock/places';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import {DAY, DONE} from '../../../../tests/sync/three-devices';

/** What the work has used by then, and another one that is new. */
const CASES = [
  [1, 0],
  [6, 0],
  [0, 0],
  [4, 3],
  [1, 2],
  [0, 5],
  [9, 2],
] as const;

test.each(
  CASES.flatMap(used => (['phone', 'desk'] as const).map(first => [...used, first] as const)),
)(
  'of a purchase that goes to its right object there lies what is left, though another device says meanwhile that %i and %i kg were used on the wrong one: the %s sends first',
  async (corrected, added, first) => {
    const phone = await openSyncingBooks();
    const {site, object, material, priced, buy, later} = phone;
    const right = object('Парковая');
    const grout = material({name: 'Затирка', unit: 'кг'});
    const purchase = buy(grout, 100, 100, site);
    const items = [{object_work_id: priced('Затирка швов', 300), qty: 1}];
    const done = (qty: number) => ({
      ...{object_id: site, work_date: DAY, items},
      writeoffs: [{material_id: grout, qty}],
    });
    const output = createOutput(phone.db, done(4), phone.deps);
    const desk = await phone.secondPhone();
    const act = async (device: Device, does: (device: Device) => unknown) => {
      later(60);
      device.deps.at(phone.deps.now());
      await does(device);
    };
    const meet = async (...order: readonly Device[]) => {
      for (const device of [...order, ...order]) {
        await act(device, async () => expect(await device.sync()).toMatchObject(DONE));
      }
    };
    await meet(phone, desk);

    await act(phone, ({db, deps}) => {
      const {purchase: saved, items: bought} = getPurchaseForEdit(db, purchase)!;
      updatePurchase(db, purchase, {...saved, object_id: right, items: bought}, deps);
    });
    await act(desk, ({db, deps}) => {
      if (corrected > 0) updateOutput(db, output, done(corrected), deps);
      else deleteOutput(db, output, deps);
    });
    if (added > 0) await act(desk, ({db, deps}) => createOutput(db, done(added), deps));
    await meet(...(first === 'phone' ? [phone, desk] : [desk, phone]));
    for (const {db} of [phone, desk]) {
      const lies = [null, site, right].map(place => placeQty(db, grout, place).own);
      expect(lies).toEqual([0, 0, 100 - corrected - added]);
    }
  },
);
