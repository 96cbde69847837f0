/*
 * Checks that a crew is found by its name in free Russian text, whatever the case ending, and that
 * doubt gives no crew. Crews are stored through the brigade map, and then words or an expense are
 * matched against them.
 */
import {expect, test} from 'vitest';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {buildBrigadeMap, saveBrigadeMap} from './brigade-map';
import {crewNamed, crewPaidBy} from './crew-named';

/**
 * Two share a first name to force a tie, and «Бригада 5» has nothing to match by, as digits and
 * the word itself don't count.
 */
const NAMES = ['Ашот Петросян', 'Ашот Григорян', 'Павел', 'Илья', 'Электрики', 'Бригада 5', 'Дима'];

function openNamed() {
  const db = memoryDb();
  // Two objects each, so a crew is listed twice in the map and must not tie with itself.
  const crews = NAMES.map(called => ({id: called, name: called, objects: ['house', 'garage']}));
  const invited = {id: 'invite', name: 'Сергей', objects: ['house'], invite: true};
  saveBrigadeMap(db, buildBrigadeMap([...crews, invited]), fixedDeps());
  return db;
}

test.each([
  ['отдал Илье пять тысяч аванс', 'Илья'],
  ['рассчитался с Павлом', 'Павел'],
  ['Павлу 5 тысяч', 'Павел'],
  ['электрикам десять на руки', 'Электрики'],
  ['дал Ашоту Григоряну пять тысяч', 'Ашот Григорян'],
  ['дал Ашоту пять тысяч', undefined],
  ['Илье и Павлу по пять', undefined],
  ['дал бригаде пять тысяч', undefined],
  ['за вывоз мусора или за грузчиков отдал 3', undefined],
  ['аванс Сергею', undefined],
  ['дал Диме на инструмент', 'Дима'],
  ['вывоз мусора из дома', undefined],
])('«%s» means %s', (words, name) => {
  // «Ашоту Григоряну» scores 2 against 1 and wins, while «Ашоту» alone scores 1 for both and names
  // nobody.
  expect(crewNamed(openNamed(), words)?.name).toBe(name);
});

test.each([
  ['other', 'аванс электрикам', true],
  ['fuel', 'аванс электрикам', true],
  ['fuel', 'бензин электрикам', false],
  ['material', 'мелочи по электрике', false],
  ['tools', 'перчатки электрикам', false],
] as const)(
  'an expense may be the payout of the crew that it names: %s, «%s»',
  (category, note, may) => {
    // The category comes before the words: «электрике» has the stem of the crew's name, yet an
    // expense for material is no payout.
    const found = crewPaidBy(openNamed(), {kind: 'out', category, note});
    expect(found?.name).toBe(may ? 'Электрики' : undefined);
  },
);
