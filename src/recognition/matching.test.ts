import {expect, it} from 'vitest';
import {normalizeName} from '#/domain';
import {matchMaterial, matchScore, similar, words, workCandidates} from './matching';

const named = (names: string[]) => names.map(name => ({id: name, name}));
const THIN = 'Кабель ВВГнг 3х1,5';
const THICK = 'Кабель ВВГнг 3х2,5';

it.each([
  ['кабель ввгнг 3x1.5', [THICK, THIN], THIN, 1],
  ['кабель ввг 1,50 на 3', [THICK, THIN], THIN, 0.6],
  ['кабель ввг 3х1,5', [THICK], undefined, 0],
  ['гофра', ['Гофра 16', THIN], 'Гофра 16', 0.6],
  ['гофра', ['Гофра 16', 'Гофра 20'], undefined, 0],
  ['гофра 16', ['Гофра «16»', 'Гофра16', 'Гофра ПНД 16'], undefined, 0],
  [' - ', ['()'], undefined, 0],
])('matches «%s» among %j', (said, names, expected, confidence) => {
  const match = matchMaterial(said, named(names), normalizeName);
  expect([match.material?.name, match.confidence]).toEqual([expected, confidence]);
});

it('compares works by the beginnings of the words that matter', () => {
  expect(words('Ещё проложил 120 метров кабеля на 220в')).toEqual(['проложил', 'кабеля', '220в']);
  expect([similar('шов', 'шовный'), similar('провод', 'прокладка')]).toEqual([true, false]);
  expect(matchScore('кабель кабель', 'Прокладка кабеля')).toBe(2);
});

it('offers the chosen work first, then the best few in the order of the list', () => {
  const works = named(['Штроба в кирпиче', 'Монтаж щита', 'Штроба в бетоне', 'Штроба в гипсе']);
  const offered = (current: string | null) =>
    workCandidates('штробил бетон', works, current, 2).map(work => work.name);
  expect(offered(null)).toEqual(['Штроба в бетоне', 'Штроба в кирпиче']);
  expect(offered('Монтаж щита')).toEqual(['Монтаж щита', 'Штроба в бетоне', 'Штроба в кирпиче']);
  expect(offered('Штроба в бетоне')).toEqual([
    'Штроба в бетоне',
    'Штроба в кирпиче',
    'Штроба в гипсе',
  ]);
});
