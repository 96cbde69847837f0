/*
 * Runs `packDoubts` against a database with one material, a purchase and one earlier write-off, to
 * see when a typed quantity is questioned as a count of packs.
 */
import {expect, test} from 'vitest';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openBooks} from '../../tests/books/books';
import {packDoubts} from './pack-doubts';

// For 3 kg of a 25 kg sack, 3 × 4 = 12 fits in one pack, so it is asked; 75 × 4 = 300 doesn't. An
// earlier write-off of 2, no more than the typed 3, also silences it.
test.each<[string, name: string, unit: string, qty: number, before: number, isAsked: boolean]>([
  ['three sacks', 'Клей 25 кг', 'кг', 3, 75, true],
  ['their kilos', 'Клей 25 кг', 'кг', 75, 75, false],
  ['as little as before', 'Клей 25 кг', 'кг', 3, 2, false],
  ['part of a stick', 'Плинтус 2,5 м', 'м', 1, 5, false],
  ['pieces', 'Клемма 50 шт', 'шт', 3, 50, false],
])('asks about what may be counted in packs: %s', (_, name, unit, qty, before, isAsked) => {
  const {db, deps, material, buy} = openBooks();
  const material_id = material({name, unit});
  buy(material_id, 500, 20_00);
  createManualWriteoff(db, {material_id, qty: before, object_id: null}, deps);
  const typed = [{material_id, qty}];
  const doubts = packDoubts(db, typed, 75);
  expect(doubts.map(({text}) => text.replaceAll('\u00a0', ' '))).toEqual(
    isAsked ? ['«Клей 25 кг»: 3 кг. Если это 3 уп. по 25 кг, нужно 75 кг.'] : [],
  );
  // Three sacks hold 75: a stock of exactly 75 still allows the question, 74 doesn't.
  expect(packDoubts(db, typed, 74)).toEqual([]);
});
