/*
 * Checks how price list rows become editable lines and when a newly typed price is questioned. The
 * first test builds rows by hand; the others write works to test books and read them back through
 * `listObjectPrice`.
 */
import {expect, it, vi} from 'vitest';
import {formatRub} from '#/domain';
import {addWorkType} from '#/ledger/prices/default-prices';
import {
  addKnownWorkToObject,
  addObjectWork,
  listObjectPrice,
} from '#/ledger/prices/object-price-list';
import {openBooks} from '../../../tests/books/books';
import {objectPriceDoubt, priceLines} from './price-lines';

it('leads back to the default price only where the object has its own', () => {
  const row = {work_type_id: 'w', name: 'Штроба', unit: 'м' as const, default_price: 9_000};
  const setPrice = vi.fn();
  // A price of 0 still differs from the default, so it counts as the object's own.
  const [same, own] = priceLines(
    [
      {...row, object_work_id: 'same', price: 9_000},
      {...row, object_work_id: 'own', price: 0},
    ],
    setPrice,
  );
  // Equal prices add no `usual`, `hint` or `action`, so these four fields are the whole line.
  expect(same).toEqual({id: 'same', name: 'Штроба', unit: 'м', price: 9_000});
  expect(own?.hint).toBe('по умолчанию 90\u00a0₽');
  own?.action?.onPress();
  expect(setPrice.mock.calls).toEqual([['own', 9_000]]);
});

// The columns are the object's price, the one typed over it and the words naming what it is
// compared with; null expects no question. The default stays at 500 ₽, so 6000 ₽ mended to 600 ₽
// passes, while 6500 ₽ is questioned.
it.each([
  ['a digit too many', 500_00, 6000_00, 'было'],
  ['a digit too few', 500_00, 50_00, 'было'],
  ['a dear customer', 500_00, 1500_00, null],
  ['the slip put right', 6000_00, 600_00, null],
  ['another slip after it', 6000_00, 6500_00, 'в прайсе по умолчанию'],
  ['a work for free', 500_00, 0, null],
])('asks about a price far from the default one: %s', (_, price, typed, source) => {
  const {db, deps, object} = openBooks();
  const work = {name: 'Штроба', unit: 'м'} as const;
  const type = addWorkType(db, {...work, default_price: 500_00}, deps);
  deps.at('2026-03-11T09:00:00.000Z');
  const house = object();
  addKnownWorkToObject(db, house, type, price, deps);
  const [line] = priceLines(listObjectPrice(db, house), vi.fn());
  expect(objectPriceDoubt(db, line!, typed)).toBe(
    source && `«Штроба»: ${formatRub(typed)} за м, а ${source} 500\u00a0₽.`,
  );
});

it('lets a slip in a work that was typed for the object be mended', () => {
  const {db, deps, object} = openBooks();
  const house = object();
  addObjectWork(db, house, {name: 'Тёплый пол', unit: 'м²', price: 8000_00}, deps);
  const [line] = priceLines(listObjectPrice(db, house), vi.fn());
  expect(objectPriceDoubt(db, line!, 800_00)).toBeNull();
});
