/*
 * Checks how a typed query narrows a list of named items. Under three letters after trimming it is
 * no search yet: it matches every item, names no new one and leaves the suggestions as they are.
 * From three letters on the matches replace the suggestions, and a query without a match becomes
 * the name of a new item.
 */
import {describe, expect, it, test} from 'vitest';
import {matchesQuery, missingName, queryShort, visibleMaterials} from './item-search';

const materials = (...names: string[]) => names.map((name, index) => ({id: `m${index + 1}`, name}));
const names = (items: {name: string}[]) => items.map(item => item.name);

test.each([
  ['', 0],
  ['   ', 0],
  [' к ', 2],
  ['ка', 1],
  ['каб', 0],
])('the query "%s" lacks %i letters', (query, missing) => {
  expect(queryShort(query)).toBe(missing);
});

test.each([
  ['Елка ёлочная', 'ёлка', true],
  ['КАБЕЛЬ ВВГ 2,5', 'каб  2,5', true],
  ['Кабель 1,5', 'каб 2,5', false],
  ['Кабель ВВГнг 3×1,5', 'ввг 3х1.5', true],
  ['Кабель ВВГнг 3*1.5', '3x1,5', true],
  ['Гофра', 'ка', true],
  ['Гофра', '  ', true],
])('%s for the query "%s": %s', (name, query, matches) => {
  expect(matchesQuery({name}, query)).toBe(matches);
});

test.each([
  ['Заземление ', 'Заземление'],
  ['кабел', ''],
  ['за', ''],
  ['', ''],
])('a search for "%s" names a new one "%s"', (query, name) => {
  expect(missingName([{name: 'Прокладка кабеля'}], query)).toBe(name);
});

describe('the offered materials', () => {
  const list = materials('Кабель 2,5', 'Гофра 25', 'Клипса', 'Кабель 1,5', 'Дюбель');

  it('are the first three, and the chosen one as a fourth', () => {
    expect(visibleMaterials(list, '', undefined, false)).toEqual({
      items: list.slice(0, 3),
      hidden: 2,
    });
    // Two letters don't search yet, and m2 is already among the first three, so it isn't added
    // again.
    expect(visibleMaterials(list, 'ка', 'm2', false).items).toEqual(list.slice(0, 3));
    // m5 lies beyond the first three and joins them, which leaves 5 - 4 = 1 hidden.
    expect(visibleMaterials(list, '', 'm5', false)).toEqual({
      items: [...list.slice(0, 3), list[4]],
      hidden: 1,
    });
    // An id that no item has adds nothing: 5 - 3 = 2.
    expect(visibleMaterials(list, '', 'deleted', false).hidden).toBe(2);
  });

  it('are all of them on request', () => {
    expect(visibleMaterials(list, '', undefined, true)).toEqual({items: list, hidden: 0});
  });

  it('are the matches of a search, whatever was chosen or shown before', () => {
    // A search is decided before the chosen id and the show-all flag are looked at, so neither
    // brings m5 in.
    const found = visibleMaterials(list, 'кабель', 'm5', true);
    expect(names(found.items)).toEqual(['Кабель 2,5', 'Кабель 1,5']);
    expect(found.hidden).toBe(0);
  });

  it('stop at eight matches and count the rest', () => {
    const cables = materials(...Array.from({length: 12}, (_, index) => `Кабель ${index}`));
    const found = visibleMaterials(cables, 'кабель', undefined, false);
    expect(found.items).toEqual(cables.slice(0, 8));
    expect(found.hidden).toBe(4);
  });
});
