/*
 * Checks that pricesBefore gives the old price only for days from the first record until the price
 * changed.
 */
import {expect, test} from 'vitest';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {openWorkBooks} from '../../../tests/books/work-books';
import {pricesBefore} from './recorded-price';

test('work that is entered after a rise may have the price of its day', () => {
  const {db, deps, object, priced, work} = openWorkBooks('2026-03-10T09:00:00.000Z');
  const site = object();
  const [plaster, paint] = [priced(site, 600_00), priced(site, 350_00)];
  for (const done of [plaster, paint]) work(site, done);
  deps.at('2026-03-20T09:00:00.000Z');
  setObjectWorkPrice(db, plaster, 660_00, deps);
  const before = (day: string) => [...pricesBefore(db, site, day)];
  expect(before('2026-03-12')).toEqual([[plaster, 600_00]]);
  // On the 9th nothing was recorded yet, and on the 20th, the day of the rise, the new price
  // already holds.
  expect(['2026-03-09', '2026-03-20'].map(before)).toEqual([[], []]);
  work(site, plaster, {work_date: '2026-03-12'});
  expect(before('2026-03-12')).toEqual([[plaster, 600_00]]);
});
