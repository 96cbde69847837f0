import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {objectWorks} from '#/db/schema/ledger';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {openWorkBooks} from '../../../tests/books/work-books';
import {correctRecordedPrice, pricesBefore} from './recorded-price';

test('work that is entered after a rise may have the price of its day', () => {
  const {db, deps, object, priced, work} = openWorkBooks('2026-03-10T09:00:00.000Z');
  const site = object();
  const [plaster, paint] = [priced(site, 600_00), priced(site, 350_00)];
  for (const done of [plaster, paint]) work(site, done);
  // Agreed for one room only.
  work(site, plaster, {items: [{object_work_id: plaster, qty: 1, price: 800_00}], note: 'Ванная'});
  deps.at('2026-03-20T09:00:00.000Z');
  setObjectWorkPrice(db, plaster, 660_00, deps);
  const before = (day: string) => [...pricesBefore(db, site, day)];
  expect(before('2026-03-12')).toEqual([[plaster, 600_00]]);
  expect(['2026-03-09', '2026-03-20'].map(before)).toEqual([[], []]);
  work(site, plaster, {work_date: '2026-03-12'});
  expect(before('2026-03-12')).toEqual([[plaster, 600_00]]);

  // Where another device has changed the list, nobody here knows what was agreed on.
  const hearPrice = (price: number) =>
    db.update(objectWorks).set({price}).where(eq(objectWorks.id, plaster)).run();
  hearPrice(700_00);
  expect(before('2026-03-12')).toEqual([[plaster, 800_00]]);
  hearPrice(660_00);

  const change = {old_price: 600_00, price: 660_00};
  correctRecordedPrice(db, [plaster], change, () => deps);
  expect(before('2026-03-12')).toEqual([]);
});
