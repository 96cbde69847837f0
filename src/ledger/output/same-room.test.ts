/*
 * Checks which room new work is recorded in, given the rooms that the object has already. Each
 * test opens its own books and enters work first, because the notes of that work are the known
 * rooms that the tested functions read back from the database. Typed notes, names of prices and
 * whole contracts are then matched against them.
 */
import {expect, test} from 'vitest';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteOutput} from './output-edits';
import {asKnownRoom, inItsRooms, roomsOn} from './same-room';

// Only a key with a digit is matched to another spelling. «143» fits both «Каб. 143» and «Кабинет
// 143», which are one room, so the longer wins. «140» fits two different rooms and stays as typed.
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

// All the items must give the same room. «Плитка» gives none, which counts as a second answer
// beside «Санузел», and two bedrooms leave «Спальня» undecided.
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
  // Dated the 7th, it would head the list if deleted work counted.
  deleteOutput(db, enter(flat, 'Подвал', 7), deps);
  expect([...roomsOn(db, flat).values()]).toEqual(['4-я квартира', 'Холл']);
});

test('records each price of a contract in its room, and all else together', () => {
  const {db, object, workType, priced, work} = openWorkBooks();
  const object_id = object();
  for (const note of ['Спальня 1', 'Спальня 2']) work(object_id, priced(object_id, 100), {note});
  const line = (name: string) => ({object_work_id: priced(object_id, 100, workType(name)), qty: 1});
  const [kitchen, bath, room, whole, point, door, bedroom] = [
    ...['Кухня под ключ', 'Санузел под ключ', 'Комната 2 под ключ', 'Квартира под ключ'],
    ...['Электроточка под ключ', 'Дверь под ключ', 'Спальня под ключ'],
  ].map(line);
  const items = [kitchen!, bath!, room!, whole!, point!, door!, bedroom!];
  const photo_uris = ['file:///1.jpg'];
  const parts = (note: string | null) =>
    inItsRooms(db, {object_id, work_date: '2026-03-10', note, items, writeoffs: [], photo_uris});
  // Three of the seven prices name a clear room. The other four come first and keep the photo,
  // which would otherwise be recorded with all four parts.
  expect(parts(null).map(part => [part.note, part.items.length, part.photo_uris!.length])).toEqual([
    [null, 4, 1],
    ['Кухня', 1, 0],
    ['Санузел', 1, 0],
    ['Комната 2', 1, 0],
  ]);
  // The typed «Ванная» is another name for the bathroom of the price, so that price stays with the
  // rest.
  expect(parts('Ванная').map(part => part.note)).toEqual(['Ванная', 'Кухня', 'Комната 2']);
  // With a single room price, the typed note holds even where the price calls the room otherwise.
  const only = {object_id, work_date: '2026-03-10', note: 'Кухня-гостиная', writeoffs: []};
  expect(inItsRooms(db, {...only, items: [kitchen!]})).toMatchObject([{note: 'Кухня-гостиная'}]);
});
