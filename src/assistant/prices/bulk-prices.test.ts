/*
 * Checks bulk price changes against real books: which list they write to, how they are taken back
 * and when they are refused. Each case reads rows with bulkRows, turns them into lines with
 * bulkLines and passes those to applyBulk. Because lines carry the old price as well as the new
 * one, a test can change a price between building and applying them to make the lines stale.
 */
import {describe, expect, it} from 'vitest';
import {createObject} from '#/ledger/objects/objects';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createWorkType, setWorkTypePrice} from '#/ledger/prices/work-types';
import {expectRefused, openBooks} from '../../../tests/books/books';
import {applyBulk, bulkRows, STALE} from './bulk-prices';
import {bulkLines} from './price-ops';

/**
 * Sets up two works and one object. Both helpers take null for the main price list or an object's
 * id for its own, and `raised` builds lines for 10 % more without writing anything.
 */
function openPriceList() {
  const {db, deps, crewObject} = openBooks();
  for (const [name, price] of [
    ['Кабель', 9_000],
    ['Розетка', 35_000],
  ] as const) {
    createWorkType(db, {name, unit: 'шт', default_price: price}, deps);
  }
  const objectId = createObject(db, {name: 'Дом'}, deps);
  const prices = (of: string | null) => bulkRows(db, of).map(({price}) => price);
  const raised = (of: string | null) => {
    const rows = bulkRows(db, of);
    return bulkLines(rows, new Set(rows.map(({key}) => key)), {kind: 'up', pct: 10});
  };
  return {db, deps, objectId, crewObject, prices, raised};
}

describe('a bulk change', () => {
  it('touches one price list and not the other', () => {
    const {db, deps, objectId, prices, raised} = openPriceList();
    expect(applyBulk(db, objectId, raised(objectId), deps)).toEqual([]);
    expect([prices(objectId), prices(null)]).toEqual([
      [9_900, 38_500],
      [9_000, 35_000],
    ]);

    // The main list still has its old prices here, as the change above went to the object alone.
    const [cable, socket] = raised(null);
    // The unticked cable is left out and the socket, given twice, is changed and reported once:
    // 35_000 + 10 % = 38_500.
    expect(applyBulk(db, null, [{...cable!, on: false}, socket!, socket!], deps)).toEqual([
      {work_type_id: socket!.workTypeId, name: 'Розетка', old_price: 35_000, price: 38_500},
    ]);
    expect(prices(null)).toEqual([9_000, 38_500]);
  });

  it('of the default prices can be taken back, but for what has got another price since', () => {
    const {db, deps, prices, raised} = openPriceList();
    // Reads the rows afresh on each call, so the lines follow whatever the prices are by then.
    const takeBack = () => {
      const rows = bulkRows(db, null);
      return bulkLines(rows, new Set(rows.map(({key}) => key)), {kind: 'base'});
    };
    // Nothing has been changed yet, so there is no earlier price to return to.
    expect(takeBack()).toEqual([]);
    applyBulk(db, null, raised(null), deps);
    applyBulk(db, null, raised(null), deps);
    // Two rises in a row: 9_000 → 9_900 → 10_890 and 35_000 → 38_500 → 42_350.
    expect(prices(null)).toEqual([10_890, 42_350]);
    const back = takeBack();
    // A price set by hand after the bulk change takes the socket out of what can be taken back.
    setWorkTypePrice(db, back[1]!.key, 50_000, deps);
    expect(takeBack()).toEqual([back[0]]);
    applyBulk(db, null, takeBack(), deps);
    // Taking back undoes one step, not both: the cable returns to 9_900, not 9_000, and the socket
    // keeps its 50_000.
    expect(prices(null)).toEqual([9_900, 50_000]);
  });

  it('writes nothing when a price was changed meanwhile', () => {
    const {db, deps, objectId, raised} = openPriceList();
    const lines = raised(objectId);
    // The line was built on the old price, so this makes it stale; the cable's line is still good,
    // yet the whole change is refused.
    setObjectWorkPrice(db, lines[1]!.key, 1_00, deps);
    expectRefused(db, () => applyBulk(db, objectId, lines, deps), STALE('Розетка'));

    const defaults = raised(null);
    // The key of a main-list row is the work type's id, while that of an object's row is the id
    // setObjectWorkPrice takes.
    setWorkTypePrice(db, defaults[1]!.key, 1_00, deps);
    expectRefused(db, () => applyBulk(db, null, defaults, deps), STALE('Розетка'));
  });

  it('refuses what can not be written', () => {
    const {db, deps, objectId, crewObject, raised} = openPriceList();
    const lines = raised(objectId);
    const off = lines.map(line => ({...line, on: false}));
    const refuse = (of: string, changed: typeof lines, message: string) =>
      expectRefused(db, () => applyBulk(db, of, changed, deps), message);
    refuse(objectId, off, 'Отметьте строки, которые изменить');
    // One price out of range refuses the call, though the first line is valid.
    refuse(objectId, [lines[0]!, {...lines[1]!, to: 0}], 'Цена «Розетка» вне диапазона');
    const owners = 'На объекте бригады цены заказчика: их меняет заказчик';
    refuse(crewObject(), lines, owners);
  });
});
