import {expect, it} from 'vitest';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteOutput} from './output-edits';
import {recordedWork} from './recorded-work';

const DAY = '2026-03-10';

function openDay(note: string | null = null) {
  const books = openWorkBooks();
  const {object, workType, priced, work} = books;
  const house = object();
  const [chase, socket, panel] = ['Штроба', 'Розетка', 'Щит'].map(name =>
    priced(house, 100_00, workType(name)),
  ) as [string, string, string];
  const items = [
    {object_work_id: chase, qty: 20.5},
    {object_work_id: socket, qty: 3},
  ];
  const id = work(house, chase, {items, note});
  const ask = (lines: readonly (readonly [work: string, qty: number])[], changed = {}) => {
    const entered = lines.map(([object_work_id, qty]) => ({object_work_id, qty}));
    const entry = {object_id: house, work_date: DAY, items: entered, writeoffs: []};
    return recordedWork(books.db, {...entry, ...changed});
  };
  return {...books, id, chase, socket, panel, ask};
}

it('names the record that holds the same work, however its lines are split', () => {
  const {db, deps, id, chase, socket, ask} = openDay('кухня');
  const same = [
    [socket, 1],
    [chase, 20.5],
    [socket, 2],
  ] as const;
  const text = '10 марта · кухня · 2\u00a0350\u00a0₽\nШтроба: 20,5\u00a0м\nРозетка: 3\u00a0м';
  expect(ask(same)).toMatchObject({id, text, total: 2350_00});
  deleteOutput(db, id, deps);
  expect(ask(same)).toBeNull();
});

it('asks nothing about other work, another day or another object', () => {
  const {object, chase, socket, panel, ask} = openDay();
  const same = [
    [chase, 20.5],
    [socket, 3],
  ] as const;
  expect(ask(same)).not.toBeNull();
  expect(ask(same, {work_date: '2026-03-11'})).toBeNull();
  expect(ask(same, {object_id: object()})).toBeNull();
  expect(ask([[socket, 3]])).toBeNull();
  expect(ask([...same, [panel, 1]])).toBeNull();
  expect(
    ask([
      [chase, 20.5],
      [panel, 3],
    ]),
  ).toBeNull();
  expect(
    ask([
      [chase, 20.5],
      [socket, 2],
    ]),
  ).toBeNull();
});

it.each([
  ['кухня', 'спальня', false],
  ['кухня', ' Кухня', true],
  ['кухня', '', true],
  [null, 'кухня', true],
  [null, null, true],
])('takes the work of «%s» for that of «%s»: %s', (recorded, note, isSame) => {
  const {chase, socket, ask} = openDay(recorded);
  const found = ask(
    [
      [chase, 20.5],
      [socket, 3],
    ],
    {note},
  );
  expect(found !== null).toBe(isSame);
});

const BEFORE = '2026-03-10T07:00:00.000Z';
const LATER = '2026-03-10T23:00:00.000Z';

it.each<[string, {said_at: string; work_date?: string}, number, boolean]>([
  ['with one work more', {said_at: BEFORE}, 3, true],
  ['for another day', {said_at: BEFORE, work_date: '2026-03-11'}, 3, true],
  ['with another volume', {said_at: BEFORE}, 4, false],
  ['with the record in sight', {said_at: LATER}, 3, false],
])('holds a dictation against what came after it: told %s', (_, told, sockets, isAsked) => {
  const {socket, panel, ask} = openDay();
  const said = [
    [socket, sockets],
    [panel, 2],
  ] as const;
  const text = '10 марта · 300\u00a0₽\nРозетка: 3\u00a0м';
  expect(ask(said, told)?.text).toBe(isAsked ? text : undefined);
});
