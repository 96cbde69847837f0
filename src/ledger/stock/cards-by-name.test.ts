/*
 * Tests which material cards a name and unit mean, through the index of `cardsByName` and the list
 * of `nameableMaterials`.
 */
import {expect, test} from 'vitest';
import {openBooks} from '../../../tests/books/books';
import {cardsByName, nameableMaterials} from './cards-by-name';

// Case, spaces, the sign between sizes and the decimal mark make no difference, but the digits and
// the unit do: 3×15 isn't 3×1,5.
test.each([
  [' кабель  ввг 3х1,5', 'М ', true],
  ['Кабель ВВГ 3*1,5', 'м', true],
  ['Кабель ВВГ 3×1.5', 'м', true],
  ['Кабель ВВГ 3×15', 'м', false],
  ['Кабель ВВГ 3×1,5', 'шт', false],
])('«%s» (%s) means the cable: %s', (name, unit, isMeant) => {
  const {db, material} = openBooks();
  const cable = material({name: 'Кабель ВВГ 3×1,5'});
  expect(cardsByName(db).named({name, unit})).toEqual(isMeant ? [cable] : []);
});

test('what an owner has handed over is meant on his objects alone', () => {
  const {db, deps, object, crewObject, material, handedOver} = openBooks();
  const [his, other] = [handedOver(), handedOver({}, 'another')];
  const cards = cardsByName(db);
  const cable = {name: 'Кабель', unit: 'м'};
  expect(cards.named(cable)).toEqual([]);
  const made = cards.add({...cable, is_consumable: false}, deps);
  expect(cards.named(cable)).toEqual([made]);
  const own = material();
  // A new index is needed here: the first one was read before `own` was made, and learns only of
  // cards that go through its own `add`.
  expect(cardsByName(db).named(cable)).toEqual([made, own]);

  const meantOn = (place: string | null) => nameableMaterials(db, place).map(({id}) => id);
  expect(meantOn(object())).toEqual([made, own]);
  // Both sides are sorted because only the set of cards matters here, not their order.
  expect(meantOn(crewObject({space: 'space'})).sort()).toEqual([his, made, own].sort());
  expect(meantOn(null)).not.toContain(other);
});
