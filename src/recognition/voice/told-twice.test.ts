import {expect, test} from 'vitest';
import {enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {listOutputs} from '#/ledger/output/outputs';
import {recordedWork} from '#/ledger/output/recorded-work';
import {openWorkBooks} from '../../../tests/books/work-books';
import {postDictation, saidWork} from './booking';
import {openDictation} from './dictation';
import {withoutRecorded} from './followed-writeoffs';

test('of a day that was told twice while both recordings waited, only what is new is booked', () => {
  const {db, deps, object, material, buy, priced, workType, card} = openWorkBooks();
  const house = object();
  const [socket, breaker] = ['Розетка', 'Автомат'].map(name =>
    priced(house, 300_00, workType(name)),
  ) as [string, string];
  const [cable, tape] = [material({name: 'Кабель'}), material({name: 'Лента'})];
  for (const id of [cable, tape]) buy(id, 100, 60_00);

  const dictate = (recordedAt: string, works: [string, number][], used: [string, number][]) => {
    deps.at(recordedAt);
    const context = {kind: 'voice_output', object_id: house, ctx: {}} as const;
    const id = enqueueJob(db, {payload_uri: null, context}, deps);
    const line = {unit: 'м', price: 0, amount: 0, confidence: 1};
    const result = {
      transcript: '',
      items: works.map(([work_match, qty]) => ({...line, work_name: '', work_match, qty})),
      writeoffs: used.map(([material_match, qty]) => {
        return {unit: 'м', material_name: '', material_match, qty, reason: ''};
      }),
      buys: [],
      warnings: [],
    };
    return () => {
      takeJob(db, id, 0);
      settleJob(db, id, {status: 'done', result_json: JSON.stringify(result)});
      return openDictation(db, id)!;
    };
  };
  const first = dictate('2026-03-10T17:00:00.000Z', [[socket, 12]], [[cable, 40]]);
  const again = dictate(
    '2026-03-11T07:00:00.000Z',
    [
      [breaker, 2],
      [socket, 12],
    ],
    [
      [cable, 40],
      [tape, 5],
    ],
  );

  deps.at('2026-03-11T12:00:00.000Z');
  const one = first();
  expect(recordedWork(db, saidWork(one, one.start, one.start.date))).toBeNull();
  postDictation(db, one, one.start, one.start.date, deps);

  const other = again();
  expect(other.start.date).toBe('2026-03-11');
  const recorded = recordedWork(db, saidWork(other, other.start, other.start.date))!;
  expect(recorded.text).toMatch(/^10 марта · 3\s600\s₽\nРозетка: 12\sм\nКабель: 40\sм$/);
  const left = withoutRecorded(db, other.start, recorded, other.heard);
  expect(recordedWork(db, saidWork(other, left, other.start.date))).toBeNull();
  postDictation(db, other, left, other.start.date, deps);

  expect(listOutputs(db).map(({total}) => total)).toEqual([600_00, 3600_00]);
  expect([cable, tape].map(id => card(id)[0])).toEqual([60, 95]);
});
