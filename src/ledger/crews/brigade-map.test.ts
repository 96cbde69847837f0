/*
 * Checks that the map of crews by object survives being stored as JSON text in a setting, and that
 * reading tolerates damaged text. Crews are turned into a map, saved to an in-memory database and
 * read back, or text is given straight to the parser.
 */
import {expect, it, test} from 'vitest';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {settings} from '#/db/schema/records';
import {buildBrigadeMap, parseBrigadeMap, readBrigadeMap, saveBrigadeMap} from './brigade-map';

/**
 * Both work on `house`, so its list must keep their order. The second has no colour, which is
 * stored as null.
 */
const crews = [
  {id: 'm1', name: 'Сергей', color: 2, objects: ['house', 'school']},
  {id: 'i1', name: 'Бригада 2', objects: ['house'], invite: true},
];

it('tells which crews work on an object after it was stored', () => {
  const db = memoryDb();
  saveBrigadeMap(db, buildBrigadeMap(crews), fixedDeps());
  expect([...readBrigadeMap(db)]).toEqual([
    [
      'house',
      [
        {id: 'm1', name: 'Сергей', color: 2},
        {id: 'i1', name: 'Бригада 2', color: null, invite: true},
      ],
    ],
    ['school', [{id: 'm1', name: 'Сергей', color: 2}]],
  ]);
});

it('writes the same crews once', () => {
  const db = memoryDb();
  const deps = fixedDeps('2026-03-10T09:00:00.000Z');
  const storedAt = () => db.select({at: settings.updated_at}).from(settings).all();
  saveBrigadeMap(db, buildBrigadeMap(crews), deps);
  deps.at('2026-03-11T09:00:00.000Z');
  // The map is built anew but gives the same text, so the time of the first save has to stay.
  saveBrigadeMap(db, buildBrigadeMap(crews), deps);
  expect(storedAt()).toEqual([{at: '2026-03-10T09:00:00.000Z'}]);
  // An empty map is still written as a value of its own: the row remains and takes the new time.
  saveBrigadeMap(db, buildBrigadeMap([]), deps);
  expect(storedAt()).toEqual([{at: '2026-03-11T09:00:00.000Z'}]);
});

test.each([null, '', 'нет', '[]', 'null', '7', '"text"'])('%s reads as no crews', text => {
  expect(parseBrigadeMap(text).size).toBe(0);
});

it('drops what is damaged and keeps its neighbours', () => {
  // A bad colour, whether 2.5 or '3', costs only the colour, and an `invite` other than true is
  // left out. A mark without a text name is dropped whole, and so is an object whose value is no
  // list.
  const text = JSON.stringify({
    house: [
      {id: 'm1', name: 'Сергей', color: 2.5, invite: 'true'},
      {id: 'm2', name: 7},
      null,
      {id: 'm3', name: 'Олег', color: '3', invite: true, note: 'x'},
    ],
    school: 'Сергей',
  });
  expect([...parseBrigadeMap(text)]).toEqual([
    [
      'house',
      [
        {id: 'm1', name: 'Сергей', color: null},
        {id: 'm3', name: 'Олег', color: null, invite: true},
      ],
    ],
  ]);
});
