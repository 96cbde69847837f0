import {expect, test} from 'vitest';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteOutput} from './output-edits';
import {asKnownRoom, roomsOn} from './same-room';

test.each([
  ['136', 'Кабинет 136'],
  ['каб. 136', 'Кабинет 136'],
  ['Санузел 1 эт', 'Санузел 1 этаж'],
  ['Кабинет 141', 'Каб. 141'],
  ['Санузел 142', 'Санузел 142'],
  ['143', 'Кабинет 143'],
  ['137', '137'],
  ['140', '140'],
  ['Гостиная', 'Гостиная'],
  ['Кабинет', 'Кабинет'],
  ['Щит', 'Щит'],
  ['', ''],
  [null, null],
])('new work in «%s» stands in «%s»', (typed, note) => {
  const {db, object, priced, work} = openWorkBooks();
  const [office, flat] = [object(), object()];
  const rooms = [
    'Кабинет 136',
    'Санузел 1 этаж',
    'Гостинная',
    'Кабинет 140',
    'Санузел 140',
    'Щитовая',
    'Каб. 141',
    '142',
    'Каб. 143',
    'Кабинет 143',
  ];
  for (const note of rooms) work(office, priced(office, 100), {note});
  work(flat, priced(flat, 100), {note: 'Кабинет 137'});
  expect(asKnownRoom(db, {object_id: office, note: typed, items: []})).toBe(note);
});

test.each([
  [['Санузел под ключ'], 'Санузел'],
  [['Санузел под ключ, половина'], 'Санузел'],
  [['Дверь под ключ'], null],
  [['Спальня под ключ'], null],
  [['Санузел под ключ', 'Плитка'], null],
  [['Санузел'], null],
])('%s without a room stands in «%s»', (names, note) => {
  const {db, object, work, workType, priced} = openWorkBooks();
  const flat = object();
  for (const room of ['Санузел', 'Спальня 1', 'Спальня 2'])
    work(flat, priced(flat, 100), {note: room});
  const items = names.map(name => ({object_work_id: priced(flat, 100, workType(name)), qty: 1}));
  expect(asKnownRoom(db, {object_id: flat, note: null, items})).toBe(note);
});

test('an object has the rooms of its live work, the latest first and each once', () => {
  const {db, deps, object, priced, work} = openWorkBooks();
  const [flat, other] = [object(), object()];
  const enter = (site: string, note: string | null, day: number) =>
    work(site, priced(site, 100), {note, work_date: `2026-03-0${day}`});
  enter(flat, 'Холл', 5);
  enter(flat, 'квартира 4', 3);
  enter(flat, 'Бригада «Север»: 4-я квартира', 6);
  enter(flat, null, 7);
  enter(other, 'Кухня', 7);
  deleteOutput(db, enter(flat, 'Подвал', 7), deps);
  expect([...roomsOn(db, flat).values()]).toEqual(['4-я квартира', 'Холл']);
});
