/*
 * Two devices change the same stock between two syncs, and these tables check what `placeQty` then
 * reports on each. Books are opened on the phone, `secondPhone` makes the desk from them, and a
 * first `meet` brings both level. Then each acts without knowing what the other did, and a second
 * `meet` runs with one or the other sending first. Acts go through `act`, which keeps the time
 * order of what they write, so the expected figures must hold for both send orders.
 */
import {expect, test} from 'vitest';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {createMove, moveAllFromObject} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import {DAY, DONE} from '../../../../tests/sync/three-devices';

/**
 * The phone's clock is the master: each act moves it on by a minute and gives the acting device
 * the same time. So a later act has a later time even on the other device.
 */
function actsOf({deps}: Device) {
  const act = async (device: Device, does: (device: Device) => unknown) => {
    deps.at(new Date(Date.parse(deps.now()) + 60_000).toISOString());
    device.deps.at(deps.now());
    await does(device);
  };
  // Two rounds are needed, since the first to sync can't yet fetch what the second sends after it.
  // Each sync must end as `DONE`, so a pass that fails doesn't go unnoticed.
  const meet = async (...order: readonly Device[]) => {
    for (const device of [...order, ...order]) {
      await act(device, async () => expect(await device.sync()).toMatchObject(DONE));
    }
  };
  return {act, meet};
}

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

// Each pair runs once for each send order. The first number replaces the 4 kg already entered, the
// second is new work.
test.each(
  CASES.flatMap(used => (['phone', 'desk'] as const).map(first => [...used, first] as const)),
)(
  'of a purchase that goes to its right object there lies what is left, though another device says meanwhile that %i and %i kg were used on the wrong one: the %s sends first',
  async (corrected, added, first) => {
    const phone = await openSyncingBooks();
    const {site, object, material, priced, buy} = phone;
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
    const {act, meet} = actsOf(phone);
    await meet(phone, desk);

    // The phone moves the whole purchase while it knows of 4 kg used; the desk's correction below
    // is made with the purchase still on the wrong object.
    await act(phone, ({db, deps}) => {
      const {purchase: saved, items: bought} = getPurchaseForEdit(db, purchase)!;
      updatePurchase(db, purchase, {...saved, object_id: right, items: bought}, deps);
    });
    await act(desk, ({db, deps}) => {
      // Zero stands for deleting the work, not for a write-off of nothing.
      if (corrected > 0) updateOutput(db, output, done(corrected), deps);
      else deleteOutput(db, output, deps);
    });
    if (added > 0) await act(desk, ({db, deps}) => createOutput(db, done(added), deps));
    await meet(...(first === 'phone' ? [phone, desk] : [desk, phone]));
    for (const {db} of [phone, desk]) {
      // Warehouse, wrong object, right object. With 1 corrected and 2 added, 97 must lie on the
      // right one, and the wrong one must neither keep a rest nor owe anything.
      const lies = [null, site, right].map(place => placeQty(db, grout, place).own);
      expect(lies).toEqual([0, 0, 100 - corrected - added]);
    }
  },
);

const carried = (material_id: string, from_object_id: string, to_object_id: string | null) => ({
  ...{material_id, from_object_id, to_object_id, move_date: DAY},
});

test.each(['phone', 'desk'] as const)(
  'what one device fetches from where the other says that it never lay is no less where it lies: the %s sends first',
  async first => {
    const phone = await openSyncingBooks();
    const {site, object, material, buy} = phone;
    const right = object('Парковая');
    const paint = material({name: 'Краска', unit: 'л'});
    const purchase = buy(paint, 27, 100, site);
    phone.later(60);
    // These 5 are used up on the right object before the devices first meet, so both know of this
    // move. The 8 that the desk fetches later are news to the phone.
    createMove(phone.db, {...carried(paint, site, right), qty: 5}, phone.deps);
    const desk = await phone.secondPhone();
    const {act, meet} = actsOf(phone);
    const uses = (device: Device, qty: number) =>
      act(device, ({db, deps}) =>
        createManualWriteoff(db, {material_id: paint, object_id: right, qty}, deps),
      );
    await uses(phone, 5);
    await meet(phone, desk);
    await act(phone, ({db, deps}) => {
      const {purchase: saved, items} = getPurchaseForEdit(db, purchase)!;
      updatePurchase(db, purchase, {...saved, object_id: right, items}, deps);
    });
    await act(desk, ({db, deps}) => createMove(db, {...carried(paint, site, right), qty: 8}, deps));
    await uses(desk, 8);
    await meet(...(first === 'phone' ? [phone, desk] : [desk, phone]));
    for (const {db} of [phone, desk]) {
      // Of 27 bought, 5 and 8 are used, which leaves 14. If both moves still counted in full after
      // the purchase has moved, the first object would stand at minus 13 and the right one at 27.
      expect([null, site, right].map(place => placeQty(db, paint, place).own)).toEqual([0, 0, 14]);
    }
  },
);

test.each([
  ['phone', 'phone', false],
  ['phone', 'desk', false],
  ['desk', 'phone', false],
  ['desk', 'desk', false],
  ['phone', 'desk', true],
] as const)(
  'what is used of leftovers that another device takes to its warehouse is missing there: the %s acts first, the %s sends first, its purchase was doubled: %s',
  async (acts, first, isDoubled) => {
    const phone = await openSyncingBooks();
    const {site, material, buy} = phone;
    const plaster = material({name: 'Штукатурка', unit: 'кг'});
    buy(plaster, 270, 100, site);
    const desk = await phone.secondPhone();
    const {act, meet} = actsOf(phone);
    if (isDoubled) {
      // The time differs so that the deleted purchase doesn't share its `created_at` with the
      // standing one: `carryLessFromOwing` passes over deleted ones that do.
      phone.later(1);
      deletePurchase(phone.db, buy(plaster, 270, 100, site), phone.deps);
    }
    await meet(phone, desk);
    // `carryLessFromOwing` holds back while the deletion is less than a day before the last move.
    // Two days put the move beyond that.
    if (isDoubled) phone.later(2 * 24 * 3600);
    const steps = [
      () => act(phone, ({db, deps}) => moveAllFromObject(db, site, null, DAY, deps)),
      () =>
        act(desk, ({db, deps}) =>
          createManualWriteoff(db, {material_id: plaster, object_id: site, qty: 60}, deps),
        ),
    ];
    // The steps run one after another, so the one that comes first also gets the earlier time.
    for (const step of acts === 'phone' ? steps : steps.reverse()) await step();
    await meet(...(first === 'phone' ? [phone, desk] : [desk, phone]));
    const lies = [phone, desk].map(({db}) =>
      [null, site].map(place => placeQty(db, plaster, place).own),
    );
    // The phone took all 270 to its warehouse, but 60 of them were used, so 210 are left there.
    // The desk sees nothing in its own warehouse, as the phone's isn't counted there.
    expect(lies).toEqual([
      [210, 0],
      [0, 0],
    ]);
  },
);
