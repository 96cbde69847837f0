/*
 * Asks crewRefusal the same four questions as one owner's object goes from open, to holding
 * accepted work, to closed.
 */
import {expect, test} from 'vitest';
import {openMemberBooks} from '../../../tests/team/member-books';
import {ACCEPTED, crewRefusal} from './guards';

/**
 * Must equal the text in assertBrigadeWritable, which guards.ts doesn't export.
 */
const CLOSED = 'Заказчик закрыл доступ к этому объекту бригады: новые записи недоступны';

test('a form learns from the first what its save would hear', () => {
  const books = openMemberBooks();
  const {db, site, object} = books;
  const record = {entity: 'outputs' as const, id: books.work(10)};
  const told = () => [
    crewRefusal(db, record, site),
    crewRefusal(db, null, site),
    crewRefusal(db, null, object()),
    crewRefusal(db, null, null),
  ];
  expect(told()).toEqual([null, null, null, null]);
  books.sent(1, 'applied');
  expect(told()).toEqual([ACCEPTED, null, null, null]);
  books.mirror([]);
  // Access is checked before acceptance, so CLOSED replaces ACCEPTED; the last two have no link
  // and pass.
  expect(told()).toEqual([CLOSED, CLOSED, null, null]);
});
