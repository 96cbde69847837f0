/*
 * Checks what becomes of a spoken correction when the record that it speaks of has been accepted.
 * One setup books 20, marks the record as applied and dictates 17 for the next day. Each test then
 * sets the state that came from the server, stores an answer in the draft and reads the outcome or
 * tries to close the telling, so the order of these calls decides the result.
 */
import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {teamDrafts} from '#/db/schema/team';
import {openOutput} from '#/entry/output/open-output';
import {listOutputs} from '#/ledger/output/outputs';
import {changedLine} from '#/ui/kit/line-key';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import {closeDone} from './close-done';
import {formToCorrect, toldBefore} from './corrections';
import {openDictation, storeDraft} from './dictation';
import type {VoiceWorkLine} from './draft';
import {outcomeOf} from './put-right';

/** The owner has accepted 20 m² of Monday, and on Tuesday the crew tells that they were 17. */
function correctedAfterAcceptance() {
  const books = openToldDays();
  const {db, deps, crewObject, priced, dictate, book} = books;
  const house = crewObject();
  const work = priced(house, 200_00);
  book(dictate('2026-03-09T15:00:00.000Z', [[work, 20]], [], {}, house)());
  // Writes `srv` as a whole, so nothing of an earlier call stays: a call without `unaccept_answer`
  // takes the answer away again.
  const hear = (status: string, srv = {}) => {
    const body = sql`json_set(${teamDrafts.body}, '$.srv', json(${JSON.stringify({owner_rev: 0, ...srv})}))`;
    db.update(teamDrafts).set({status, body}).run();
  };
  hear('applied');
  const told: Told = [[work, 17, {is_correction: true, was_qty: 20}]];
  const day = dictate('2026-03-10T15:00:00.000Z', told, [], {}, house)();
  const meant = toldBefore(db, day, day.start.items[0]!).clear!;
  const answer = (changed: Partial<VoiceWorkLine>) => {
    // Built on the draft as it was dictated, so a second answer would replace the first instead of
    // adding to it.
    const items = changedLine(day.start.items, 0, changed);
    storeDraft(db, day.job.id, {...day.start, items}, deps);
  };
  const outcome = () => outcomeOf(db, openDictation(db, day.job.id)!.start.items[0]!);
  const close = () => closeDone(db, day.job.id, deps);
  return {...books, work, hear, meant, answer, outcome, close};
}

test('an accepted record opens with its own figure, and with the right one once it can be saved', () => {
  const {db, work, hear, meant} = correctedAfterAcceptance();
  const shown = () => openOutput(db, formToCorrect(meant), '2026-03-10')!.start.entry.qty[work];
  expect(shown()).toBe('20');
  hear('pending', {unaccepted_at: '2026-03-10T16:00:00.000Z'});
  expect(shown()).toBe('17');
});

test('a correction is answered while its owner is asked to undo the acceptance', () => {
  const {hear, meant, answer, outcome, close} = correctedAfterAcceptance();
  const unaccept_requested_at = '2026-03-10T16:00:00.000Z';
  answer({corrects: {was: 20, record: meant.id}});
  expect(outcome()).toBeNull();
  hear('applied', {unaccept_requested_at});
  expect(outcome()).toMatch('Вы попросили отменить приёмку');
  hear('applied', {unaccept_requested_at, unaccept_answer: 'kept'});
  // An answer of 'kept' ends the waiting: there is no outcome to show any more, and the correction
  // is open again. With the request alone, as in the next step, the telling may be closed.
  expect([outcome(), close()]).toEqual([null, false]);
  hear('applied', {unaccept_requested_at});
  expect(close()).toBe(true);
});

// Here `isLeft` takes the place of a record's id. Closing needs no save of the record, and the one
// output of the first day still stands afterwards.
test('a record that can’t be changed may stay as it is, and the telling is done with', () => {
  const {db, answer, outcome, close} = correctedAfterAcceptance();
  answer({isRecorded: true, corrects: {was: 20, isLeft: true}});
  expect(outcome()).toBe('Запись осталась как есть.');
  expect(close()).toBe(true);
  expect(listOutputs(db)).toHaveLength(1);
});
