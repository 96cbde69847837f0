/*
 * Checks that a name is found by what people type for it, whatever the alphabet, word ending or
 * spelling of a size.
 */
import {expect, test} from 'vitest';
import {holdsWords, searchedWords} from './name-search';

test.each([
  ['Труба ППР 20 мм', 'ppr 20', true],
  ['Труба PPR 20мм', 'ппр', true],
  ['Труба PPR 20мм', 'pp', true],
  ['Труба PPR 20мм', 'ппр 25', false],
  ['Кабель ВВГнг-LS 3×2,5', 'vvg 3x2.5', true],
  ['Хомут', 'хомут', true],
  ['Прокладка кабеля', 'кабель', true],
  ['Монтаж розеток', 'розетка', true],
  ['Штробление кирпича', 'штроба кирпич', true],
  ['Подрозетник 68 мм', 'подрозетники', true],
  ['Автомат модульный 16 А', 'автомат 16а', true],
  ['Гофра 20 мм', 'гофра 20мм', true],
  ['Кабель ВВГ 3×2,5', '3х2,5', true],
  ['Шпаклёвка финишная', 'шпатлёвка', true],
  ['Клеммы', 'кабель', false],
])('«%s» is found by «%s»: %s', (name, query, isFound) => {
  // Each word must be found: «ппр 25» fails on the 25. Without `exactly`, endings may differ.
  expect(holdsWords(name, searchedWords(query))).toBe(isFound);
});
