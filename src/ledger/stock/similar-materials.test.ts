/*
 * Checks which stock names are found for a typed one and in what order, and that reordering the
 * list loses nothing.
 */
import {expect, test} from 'vitest';
import {likeFirst, similarMaterials} from './similar-materials';

const stock = [
  'Кабель ВВГнг 3х1,5',
  'Коронка алмазная 68 мм',
  'Кабель UTP',
  'Гофра 25',
  'Клей',
  'Кабель АВВГ',
].map(name => ({name}));

// «кабель ввг» shares two words with ВВГнг but one with АВВГ and UTP, a tie settled by Russian
// order. «гофра 25 » equals a stock name but for case and spaces, so that one is left out.
test.each([
  ['Коронка 68', ['Коронка алмазная 68 мм']],
  ['кабель ввг', ['Кабель ВВГнг 3х1,5', 'Кабель АВВГ', 'Кабель UTP']],
  ['гофра 25 ', []],
  ['гофра', ['Гофра 25']],
  ['3 на 2', []],
  ['', []],
])('«%s» is like %j', (name, found) => {
  expect(similarMaterials(name, stock).map(material => material.name)).toEqual(found);
});

test('what a name can mean comes before the others', () => {
  const ordered = likeFirst('Кабель UTP', stock).map(material => material.name);
  expect(ordered.slice(0, 3)).toEqual(['Кабель UTP', 'Кабель АВВГ', 'Кабель ВВГнг 3х1,5']);
  expect(ordered).toHaveLength(stock.length);
});
