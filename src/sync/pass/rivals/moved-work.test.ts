/*
 * Moves an output to the other place on one device while the other device, a minute later,
 * corrects it where it was. The later correction decides the place, and the cable has to follow:
 * of 30 m bought 10 m are used, so 20 m must lie where they were bought, and both devices must
 * agree on it.
 */
import {expect, test} from 'vitest';
import {getOutputForEdit, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {createMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';

const DAY = '2026-04-06';

/** The work takes 10 m of 30 m of cable, and is entered on the house. */
test.each(
  (['phone', 'desk'] as const).flatMap(moves => [
    {moves, bought: 'house', then: 'shed', left: [0, 20, 0]},
    {moves, bought: 'shed', then: 'house', left: [0, 0, 20]},
    {moves, bought: null, then: 'house', left: [20, 0, 0]},
  ]),
)(
  'work that the $moves moves stays with its material where the other device corrects it later: bought for $bought, done in the $then',
  async ({moves, bought, then, left}) => {
    const phone = await openSyncingBooks();
    const places = {house: phone.site, shed: phone.object('Сарай')};
    const placeOf = (name: string | null) => (name ? places[name as 'house'] : null);
    const cable = phone.material();
    phone.buy(cable, 30, 100, placeOf(bought));
    phone.later(60);
    // Cable bought elsewhere must first be carried to the house, 10 m of it, or the work there has
    // none to take.
    if (then === 'house') {
      const way = {from_object_id: placeOf(bought), to_object_id: places.house};
      createMove(phone.db, {material_id: cable, ...way, qty: 10, move_date: DAY}, phone.deps);
      phone.later(60);
    }
    const writeoffs = [{material_id: cable, qty: 10}];
    let output = phone.work(phone.priced('Кабель', 100), 5, DAY, {writeoffs});
    const desk = await phone.secondPhone();
    let minute = 0;
    const save = ({db, deps}: Pick<typeof desk, 'db' | 'deps'>, site: string, note = '') => {
      deps.at(`${DAY}T10:0${minute++}:00.000Z`);
      const {output: old, items} = getOutputForEdit(db, output)!;
      // Work that stays on its object needs no plan; otherwise its material has to follow it to
      // the new one.
      const plan = old.object_id === site ? [] : planOutputMove(db, items, site);
      return updateOutput(
        db,
        output,
        {...old, object_id: site, note, items, writeoffs},
        deps,
        plan,
      );
    };
    // The new id is kept here but not for the two saves below, so that both of those start from
    // the same version.
    if (then === 'shed') output = save(phone, places.shed);
    for (const device of [phone, desk, phone]) await device.sync();
    const [mover, other] = moves === 'phone' ? [phone, desk] : [desk, phone];
    save(mover, then === 'shed' ? places.house : places.shed);
    save(other, placeOf(then)!, 'кухня');
    for (const device of [phone, desk, phone, desk]) await device.sync(true);
    // In the order of the expected amounts: no object, house, shed.
    const lies = [null, places.house, places.shed].map(
      place => placeQty(phone.db, cable, place).own,
    );
    expect(lies).toEqual(left);
    for (const place of [places.house, places.shed]) {
      expect(placeQty(desk.db, cable, place)).toEqual(placeQty(phone.db, cable, place));
    }
  },
);
