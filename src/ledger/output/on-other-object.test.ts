import {expect, test} from 'vitest';
import {openWorkBooks} from '../../../tests/books/work-books';
import {onOtherObject} from './on-other-object';

test.each<[string, object, boolean]>([
  ['of the same room', {}, true],
  ['of a room that is spelt otherwise', {note: 'спальня.'}, true],
  ['of another room', {note: 'Кухня'}, false],
  ['of no room', {note: null}, false],
  ['of another day', {work_date: '2026-03-09'}, false],
  ['of another quantity', {qty: 14}, false],
])('asks about work that stands on another object: %s', (_, changed, isAsked) => {
  const {db, object, workType, priced, work} = openWorkBooks();
  const [school, flat, laminate] = [object('Школа'), object('Квартира'), workType('Ламинат')];
  const [there, here] = [priced(school, 450_00, laminate), priced(flat, 500_00, laminate)];
  work(school, there, {note: 'Спальня', items: [{object_work_id: there, qty: 15}]});
  const told = {work_date: '2026-03-10', note: 'Спальня', qty: 15, ...changed};
  const items = [{object_work_id: here, qty: told.qty}];
  const found = onOtherObject(db, {...told, object_id: flat, items});
  expect(found?.text ?? null).toBe(
    isAsked ? 'Школа · 10 марта · Спальня\nЛаминат: 15\u00a0м' : null,
  );
});
