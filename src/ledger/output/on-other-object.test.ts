/*
 * Checks when newly entered work is reported as already standing on another object, and what
 * advice comes with it. The cases record work on one object, then ask about similar work for a
 * second one whose price list has its own line for the same work type. Asking does not record the
 * new work, so one set of books can be asked repeatedly.
 */
import {expect, test} from 'vitest';
import {enqueueJob, getJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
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
  // Different lines at different prices, so a match has to rest on the work type and the quantity.
  const [there, here] = [priced(school, 450_00, laminate), priced(flat, 500_00, laminate)];
  work(school, there, {note: 'Спальня', items: [{object_work_id: there, qty: 15}]});
  // The case's change is spread last and overrides the matching values. The quantity also reaches
  // the items below, so 14 is compared with the recorded 15.
  const told = {work_date: '2026-03-10', note: 'Спальня', qty: 15, ...changed};
  const items = [{object_work_id: here, qty: told.qty}];
  const found = onOtherObject(db, {...told, object_id: flat, items});
  // A case that should not ask yields null, which is what the missing text is turned into.
  expect(found?.text ?? null).toBe(
    isAsked ? 'Школа · 10 марта · Спальня\nЛаминат: 15\u00a0м' : null,
  );
});

test.each<[string, boolean, boolean, RegExp]>([
  ['between his own', false, false, /смените его/],
  ['away from a crew’s', true, false, /удалите ту запись/],
  ['over to a crew’s', false, true, /удалите ту запись/],
])('advises only what can be done with the record: %s', (_, isThereCrews, isHereCrews, advice) => {
  const {db, object, crewObject, workType, priced, work} = openWorkBooks();
  // A crew object on either side is enough to rule out changing the object of the record, so both
  // directions are tried.
  const place = (isCrews: boolean) => (isCrews ? crewObject() : object('Квартира'));
  const [school, flat, door] = [place(isThereCrews), place(isHereCrews), workType('Дверь')];
  const [there, here] = [priced(school, 450_00, door), priced(flat, 500_00, door)];
  // Without items given, the recorded quantity is 1, which the entered line has to equal to be
  // found.
  work(school, there, {note: 'Спальня'});
  const items = [{object_work_id: here, qty: 1}];
  const entered = {object_id: flat, work_date: '2026-03-10', note: 'Спальня', items};
  expect(onOtherObject(db, entered)?.advice).toMatch(advice);
});

test('as much on two objects that were told in one breath is no slip', () => {
  const {db, deps, object, workType, priced, work} = openWorkBooks();
  const [school, flat, paint] = [object('Школа'), object('Квартира'), workType('Покраска')];
  const [there, here] = [priced(school, 350_00, paint), priced(flat, 350_00, paint)];
  const context = {kind: 'voice_output', object_id: school, ctx: {}} as const;
  const job = enqueueJob(db, {payload_uri: null, context}, deps);
  takeJob(db, job, 0);
  settleJob(db, job, {status: 'done', result_json: '{"items":[]}'});
  // Repeats the job's result text, because the job behind a recorded work is looked up by that
  // text.
  work(school, there, {note: 'Балкон', llm_raw: '{"items":[]}'});
  const items = [{object_work_id: here, qty: 1}];
  const told = {object_id: flat, work_date: '2026-03-10', note: 'Балкон', items};
  expect(onOtherObject(db, told)).not.toBeNull();
  // The same work is no longer reported once it was said at the very moment the job was created.
  // Without that time, as above, it is.
  expect(onOtherObject(db, {...told, said_at: getJob(db, job)!.created_at})).toBeNull();
});
