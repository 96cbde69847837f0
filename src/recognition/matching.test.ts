/*
 * Checks how recognised names find their material and how spoken phrases rank works. Cards are
 * made from bare names, each name being its own id, so the ids given to `workCandidates` are
 * readable names.
 */
import {expect, it} from 'vitest';
import {wordsIn} from '#/domain';
import {matchMaterial, matchScore, similar, workCandidates} from './matching';

const named = (names: string[]) => names.map(name => ({id: name, name}));
const THIN = 'Кабель ВВГнг 3х1,5';
const THICK = 'Кабель ВВГнг 3х2,5';

// An equal name gives 1 and a lone similar one 0.6. Two similar cards, as «гофра» finds, give no
// match, not the first of them.
it.each([
  ['кабель ввгнг 3x1.5', [THICK, THIN], THIN, 1],
  ['кабель ввг 1,50 на 3', [THICK, THIN], THIN, 0.6],
  ['кабель ввг 3х1,5', [THICK], undefined, 0],
  ['гофра', ['Гофра 16', THIN], 'Гофра 16', 0.6],
  ['гофра', ['Гофра 16', 'Гофра 20'], undefined, 0],
  ['гофра 16', ['Гофра «16»', 'Гофра16', 'Гофра ПНД 16'], undefined, 0],
  [' - ', ['()'], undefined, 0],
])('matches «%s» among %j', (said, names, expected, confidence) => {
  const match = matchMaterial(said, named(names));
  expect([match.material?.name, match.confidence]).toEqual([expected, confidence]);
});

it('compares works by the beginnings of the words that matter', () => {
  expect(wordsIn('Ещё проложил 120 метров кабеля на 220в')).toEqual(['проложил', 'кабеля', '220в']);
  // «провод» and «прокладка» part at the fourth letter, «пров» against «прок».
  expect([similar('шов', 'шовный'), similar('провод', 'прокладка')]).toEqual([true, false]);
  // Each said word is counted, repeats too, hence 2.
  expect(matchScore('кабель кабель', 'Прокладка кабеля')).toBe(2);
  expect(matchScore('потом, после обеда', 'Потолок, пос. Лесной')).toBe(0);
  const places = ['на даче', 'за дачей', 'в бане', 'у Иры', 'в поле'];
  const found = places.map(said => matchScore(said, 'Дача, баня Ира'));
  expect(found).toEqual([1, 1, 1, 1, 0]);
});

it('offers the chosen work first, then the best few in the order of the list', () => {
  const chases = ['кирпиче', 'бетоне', 'гипсе', 'полу', 'нише', 'блоке'].map(
    of => `Штроба в ${of}`,
  );
  const [brick, concrete, ...others] = chases;
  const works = named(['Монтаж щита', ...chases]);
  const offered = (current: string | null) =>
    workCandidates('штробил бетон', works, current).map(work => work.name);
  const best = [concrete, brick, ...others.slice(0, 3)];
  expect(offered(null)).toEqual(best);
  // The chosen work scores 0 here, yet leads and takes none of the five places.
  expect(offered('Монтаж щита')).toEqual(['Монтаж щита', ...best]);
  // Chosen, the concrete one leaves the ranking, which frees a place for the last chase.
  expect(offered(concrete!)).toEqual([concrete, brick, ...others]);
});
