/*
 * Rehearses work that succeeds and work that throws, then compares what the database holds with
 * its state before both.
 */
import {expect, test} from 'vitest';
import {everything, openBooks} from '../../tests/books/books';
import {rehearse} from './immediately';

test('a rehearsal raises what is in the way, and leaves nothing behind', () => {
  const {db, object} = openBooks();
  const before = everything(db);
  rehearse(db, () => void object('Дом'));
  const refused = () => {
    rehearse(db, () => {
      object('Дача');
      throw new Error('Нельзя');
    });
  };
  // The work's own error must come through, not the one rehearse throws to roll back.
  expect(refused).toThrow('Нельзя');
  expect(everything(db)).toEqual(before);
});
