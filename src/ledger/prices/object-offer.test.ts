/*
 * Follows a changed default price from the offer to the objects' own price lines and, where asked,
 * to work already recorded. An offer is built from the updates, its ticks are changed, and it is
 * then applied or declined. It is a snapshot: the tests alter the books after building it and
 * apply the same offer again.
 */
import {describe, expect, it} from 'vitest';
import {outputs} from '#/db/schema/ledger';
import {readDismissed} from '#/ledger/dismissed-findings';
import {listOutputs} from '#/ledger/output/outputs';
import {openWorkBooks} from '../../../tests/books/work-books';
import {
  applyObjectOffer,
  buildObjectOffer,
  keepObjectPrices,
  setAllOffer,
  toggleOffer,
  workInOffer,
} from './object-offer';
import {listObjectPrice, removeObjectWork} from './object-price-list';
import {setWorkTypePrice} from './work-types';

/** A work at 100 on two objects, at its own price on a third; the default price becomes 150. */
function openChangedPrice() {
  const books = openWorkBooks();
  const {db, deps, object, crewObject, workType, priced} = books;
  const work = workType();
  const [house, sauna, shed] = ['Дом', 'Баня', 'Сарай'].map(name => object(name));
  const lines = {
    house: priced(house!, 100, work),
    sauna: priced(sauna!, 100, work),
    shed: priced(shed!, 120, work),
  };
  // These three must stay out of the offer: a line already at the new price, one on a finished
  // object and one on a crew's object.
  priced(object('Гараж'), 150, work);
  priced(object('Сдан', {status: 'done'}), 100, work);
  priced(crewObject(), 100, work);
  setWorkTypePrice(db, work, 150, deps);
  // Ticks depend on old_price: lines at 100 start ticked, while the shed at 120 has a price of its
  // own.
  const update = {work_type_id: work, name: 'Штроба', old_price: 100, price: 150};
  const priceAt = (objectId: string) => listObjectPrice(db, objectId).map(line => line.price);
  return {...books, house: house!, sauna: sauna!, shed: shed!, lines, update, priceAt};
}

describe('a new default price', () => {
  it('is offered to objects under way, and ticked where the old one still holds', () => {
    const {db, update} = openChangedPrice();
    const [group, ...others] = buildObjectOffer(db, [update]);
    expect(others).toEqual([]);
    expect(group?.rows.map(row => [row.object_name, row.price, row.checked])).toEqual([
      ['Баня', 100, true],
      ['Дом', 100, true],
      ['Сарай', 120, false],
    ]);
  });

  it('is set on the ticked lines that are still there', () => {
    const {db, deps, update, lines, house, shed, priceAt} = openChangedPrice();
    const offered = buildObjectOffer(db, [update]);
    // Removed after the offer was built, so its ticked row is passed over and only the house
    // counts.
    removeObjectWork(db, lines.sauna, deps);
    expect(applyObjectOffer(db, offered, deps)).toBe(1);
    expect([priceAt(house), priceAt(shed)]).toEqual([[150], [120]]);
    expect(applyObjectOffer(db, setAllOffer(offered, false), deps)).toBe(0);
    // The house counts again though it is at 150 already; with the shed that makes two.
    expect(applyObjectOffer(db, setAllOffer(offered, true), deps)).toBe(2);
    expect(priceAt(shed)).toEqual([150]);
    expect(buildObjectOffer(db, [update])).toEqual([]);
  });

  // The last number says how many findings are dismissed once the offer is declined.
  it.each([
    ['that is kept for the running objects', 150, 2],
    ['beside a slip', 1000, 0],
  ])('%s is no oversight to the data check', (_, price, hidden) => {
    const {db, deps, lines, update} = openChangedPrice();
    const offered = buildObjectOffer(db, [{...update, price}]);
    keepObjectPrices(db, offered, deps);
    // Rows that are still ticked are not recorded as kept, and neither is the shed, unticked from
    // the start.
    expect(readDismissed(db)).toEqual([]);
    keepObjectPrices(db, setAllOffer(offered, false), deps);
    const known = [lines.sauna, lines.house].map(id => `low:${id}=50`);
    expect(readDismissed(db)).toEqual(known.slice(0, hidden));
  });

  it('corrects the work recorded at old ones, where that is asked for and ticked', () => {
    const {db, deps, update, lines, house, sauna, shed, ...books} = openChangedPrice();
    const {work, workType, priced} = books;
    const tiling = workType();
    work(sauna, priced(sauna, 200, tiling));
    work(house, lines.house, {items: [{object_work_id: lines.house, qty: 3}]});
    work(sauna, lines.sauna);
    work(shed, lines.shed);
    deps.at('2026-03-12T08:00:00.000Z');
    const updates = [update, {...update, work_type_id: tiling, old_price: 200, price: 250}];
    // Unticks the sauna's line for the first work only; its tiling line stays ticked.
    const groups = toggleOffer(buildObjectOffer(db, updates), lines.sauna);
    // Ticked work is 3 × 100 at the house and 1 × 200 of tiling at the sauna, 500 in all. At the
    // new prices it is 450 + 250 = 700.
    expect(workInOffer(db, groups)).toEqual({amount: 500, corrected: 700});
    applyObjectOffer(db, groups, deps, {withRecorded: true});
    const totals = [house, sauna, shed].map(id => listOutputs(db, id).map(({total}) => total));
    // The sauna's other record stays at 100 and the shed's at 120, as their lines were not ticked.
    expect(totals).toEqual([[450], [250, 100], [120]]);
  });

  it('corrects a record once for all of its works', () => {
    const {db, deps, update, lines, house, workType, priced, work} = openChangedPrice();
    const tiling = workType();
    const both = [lines.house, priced(house, 200, tiling)];
    work(house, lines.house, {items: both.map(object_work_id => ({object_work_id, qty: 1}))});
    deps.at('2026-03-12T08:00:00.000Z');
    const updates = [update, {...update, work_type_id: tiling, old_price: 200, price: 250}];
    applyObjectOffer(db, buildObjectOffer(db, updates), deps, {withRecorded: true});
    // Both prices change in the one record: 100 + 200 becomes 150 + 250.
    expect(listOutputs(db, house).map(({total}) => total)).toEqual([400]);
    // The first version and a single replacement. A correction for each work in turn would leave
    // three rows.
    expect(db.select().from(outputs).all()).toHaveLength(2);
  });
});
