/*
 * Checks that lackingOn names the quantity which, once moved to a site, leaves exactly enough
 * there for its next write-off. Each row of the table sets up earlier purchases and uses, and the
 * same line of 8 is then asked for before and after the move.
 */
import {expect, test} from 'vitest';
import {editBooks} from '../../../tests/books/edited-books';
import {lackingOn} from './overdrawn';
import {availableForObject} from './places';

test.each<[string, used: [site: number, qty: number][], stored: number, lacking: number]>([
  ['nothing was used before', [], 0, 8],
  ['the warehouse has some of it', [], 3, 5],
  ['as much was used there before it came', [[0, 5]], 0, 13],
  ['some of that lay in the warehouse', [[0, 5]], 2, 11],
  [
    'another object has used what was lacking',
    [
      [0, 2],
      [1, 5],
    ],
    2,
    8,
  ],
])('what comes to the object covers its next work where %s', (_, used, stored, lacking) => {
  const {db, cable, object, buy, writeOff, move} = editBooks();
  const [garage, ...sites] = [object('Гараж'), object('Дом'), object('Дача')];
  buy(50, 100, garage);
  if (stored > 0) buy(stored, 100);
  // With 2 stored, 2 used on the first site and then 5 on the second, the warehouse owes 5. The
  // later use takes all of that, so the first site still needs just 8.
  for (const [site, qty] of used) writeOff(qty, sites[site]);
  const [site] = sites;
  const line = {material_id: cable, qty: 8};
  expect(lackingOn(db, site, line)).toBe(lacking);
  move(lacking, garage, site);
  expect(availableForObject(db, cable, site)).toBe(8);
  expect(lackingOn(db, site, line)).toBe(0);
});
