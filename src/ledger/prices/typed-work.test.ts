/*
 * Follows a typed work from the form to the price lists: `typedWork` fills the form,
 * `isForNextObjects` decides whether the work also becomes a default, and `addObjectWork` stores
 * it. The last test takes a form through `storedWork` and back.
 */
import {expect, test} from 'vitest';
import {openBooks} from '../../../tests/books/books';
import type {NewWork} from './object-price-list';
import {addObjectWork, listObjectPrice} from './object-price-list';
import {isForNextObjects, storedWork, typedWork} from './typed-work';
import {nameableWorks} from './works-by-name';

test('what one customer pays for all work is no price for the next, unless the user says so', () => {
  const {db, deps, object} = openBooks();
  const [first, second] = [object('Парковая 3'), object('Школьная 1')];
  // `chosen` is spread last, so a choice of the user outweighs what the name and unit suggest.
  const add = (site: string, work: NewWork, chosen = {}) => {
    const typed = {...typedWork(work), ...chosen};
    addObjectWork(db, site, {...work, alsoDefault: isForNextObjects(typed)}, deps);
  };
  const half = {name: 'Электрика под ключ, вторая половина', unit: 'компл'} as const;
  add(first, {...half, price: 45_000_00});
  add(first, {name: 'Розетка', unit: 'шт', price: 600_00});
  expect(nameableWorks(db, second)).toMatchObject([{name: 'Розетка'}]);

  add(second, {...half, price: 60_000_00});
  // Lines come by name, so «Розетка» at 600_00 precedes «Электрика…».
  const prices = [first, second].map(site => listObjectPrice(db, site).map(({price}) => price));
  expect(prices).toEqual([[600_00, 45_000_00], [60_000_00]]);

  add(second, {name: 'Ванная под ключ', unit: 'шт', price: 150_000_00}, {alsoDefault: true});
  expect(nameableWorks(db)).toMatchObject([{name: 'Розетка'}, {name: 'Ванная под ключ'}]);
});

test('a form that was left is as the user had it', () => {
  const typed = typedWork({name: 'Ванная под ключ', unit: 'шт'});
  const chosen = {...typed, alsoDefault: true};
  // `alsoDefault` is carried over only when it is a boolean, so an unmade choice stays unmade.
  expect([storedWork({...typed}), storedWork(chosen)]).toEqual([typed, chosen]);
});
