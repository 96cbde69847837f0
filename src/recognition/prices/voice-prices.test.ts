/*
 * Tests how dictated prices become review rows and what the accepted rows would write. `dictate`
 * wraps short tuples into a voice result and runs `dictatedRows`; most tests then pass the rows to
 * `voiceChanges`, some after answering as the user would.
 */
import {expect, test} from 'vitest';
import type {ReviewRow} from '#/domain';
import {answerSimilar, setRowName, setRowUnit, toggleAccept} from './review-row';
import type {ObjectWorks} from './voice-prices';
import {dictatedRows, voiceChanges} from './voice-prices';

const works = [
  {id: 'socket', name: 'Монтаж розетки', unit: 'шт', price: 500},
  {id: 'trip', name: 'Вывоз мусора', unit: 'самосвал', price: 900},
];
const SOCKET = {work_type_id: 'socket', name: 'Монтаж розетки'};

/**
 * An undefined match lets a test go on to the unit. The unit falls back to the default only when
 * it is left out or undefined.
 */
type Said = [name: string, price: number, match?: string, unit?: string];

function dictate(said: Said[], inObject?: ObjectWorks, standing: readonly ReviewRow[] = []) {
  const prices = said.map(([work_name, price, match, unit = 'шт']) => ({
    work_name,
    work_match: match ?? null,
    unit,
    price,
    confidence: 1,
  }));
  return dictatedRows({transcript: '', prices, warnings: []}, {works}, {inObject, standing});
}

test('a known work gets its price, and a new one is a change without an update', () => {
  const rows = dictate([
    ['Монтаж розетки', 600, 'socket'],
    ['Щит', 4000],
    ['Люстра', 0],
  ]);
  // All rows are renamed, yet the socket keeps its name, because a known work is written under its
  // own. The new one is trimmed, and the row at price 0 writes nothing.
  expect(voiceChanges(rows.map(row => setRowName(row, ' Щиток ')))).toEqual({
    changes: [
      {...SOCKET, unit: 'шт', price: 600},
      {work_type_id: null, name: 'Щиток', unit: 'шт', price: 4000},
    ],
    updates: [{...SOCKET, old_price: 500, price: 600}],
  });
});

// The price equals the known 500, so there is never an update. Only an object that lacks the work
// gets a change.
test.each([
  ['the default price list', undefined, []],
  ['an object that has the work', new Set(['socket']), []],
  ['an object that lacks it', new Set<string>(), [{...SOCKET, unit: 'шт', price: 500}]],
])('the price as it is, in %s', (_, inObject, changes) => {
  const rows = dictate([['Монтаж розетки', 500, 'socket']], inObject);
  expect(voiceChanges(rows)).toEqual({changes, updates: []});
});

test('of two prices for one work none counts until the user has left one', () => {
  const rows = dictate([
    ['Монтаж розетки', 600, undefined, 'м'],
    ['Монтаж розетки', 700, 'socket'],
  ]);
  // The second row carries the id, so its 700 counts while the first waits for an answer.
  expect(voiceChanges(rows).changes).toMatchObject([{price: 700}]);
  const both = rows.map(row => answerSimilar(row, false));
  expect(voiceChanges(both).changes).toEqual([]);
  // Toggling the second row leaves 600 as the one price for the work.
  expect(voiceChanges([both[0]!, toggleAccept(both[1]!)]).changes).toEqual([
    {...SOCKET, unit: 'шт', price: 600},
  ]);
});

test('a work in a unit that is none of ours is not matched', () => {
  // `refsOf` drops works whose unit can't be normalized, so the id given here finds nothing.
  expect(dictate([['Вывоз мусора', 900, 'trip']])).toMatchObject([{status: 'new'}]);
});

test('what is dictated next adds to what stands there, and a work said again takes its new price', () => {
  const first = dictate([
    ['Ванна', 5],
    ['Раковина', 2000],
    ['Монтаж розетки', 8500, 'socket'],
    ['Точка воды', 900, undefined, ''],
    ['Фильтр', 700, undefined, ''],
  ]);
  const answered = first.map(row => {
    if (row.name === 'Раковина') return setRowName(row, 'Раковина с тумбой');
    return row.name === 'Фильтр' ? setRowUnit(row, 'компл') : row;
  });
  // The second name matches what was first dictated, though the row has been renamed since.
  const said: Said[] = [
    ['ванна', 5000, undefined, ''],
    ['раковина', 2500],
    ['фильтр', 900, undefined, ''],
    ['Люстра', 1500],
  ];
  const rows = dictate(said, undefined, answered);
  // Works said now come first, in the order said; the untouched earlier ones follow.
  expect(rows.map(({name, unit, price, accept}) => [name, unit, price, accept])).toEqual([
    ['Ванна', 'шт', 5000, true],
    ['Раковина с тумбой', 'шт', 2500, true],
    ['Фильтр', 'компл', 900, true],
    ['Люстра', 'шт', 1500, true],
    ['Монтаж розетки', 'шт', 8500, false],
    ['Точка воды', 'шт', 900, false],
  ]);
  // Each dictation counts its keys from v0, so without renumbering the joined rows would clash.
  expect(new Set(rows.map(({key}) => key)).size).toBe(rows.length);
  expect(dictate([], undefined, rows)).toEqual(rows);
});
