/*
 * Prepares two objects with priced works and stocked materials, and plays the part of speech
 * recognition for them. `dictate` queues a job at once and returns a function that settles it with
 * the made-up result and opens the day. As the two steps are apart, a test can queue several days
 * before it reads the first. `asked` and `book` then take the opened day.
 */
import {enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {recordedWork} from '#/ledger/output/recorded-work';
import {postDictation, saidWork} from '#/recognition/voice/booking';
import type {Dictation} from '#/recognition/voice/dictation';
import {openDictation} from '#/recognition/voice/dictation';
import {sortTelling} from '#/recognition/voice/parts';
import {openWorkBooks} from './work-books';

/**
 * `more` is spread last into the item, so it can replace defaults such as the unit or the
 * confidence.
 */
export type Told = [id: string, qty: number, more?: object][];

/** Days that are told without a network: each opens once it is read. The garage has a price for sockets, too. */
export function openToldDays() {
  const books = openWorkBooks();
  const {db, deps, object, material, buy, priced, workType} = books;
  const [house, garage] = [object(), object('Гараж')];
  // The garage's line reuses the first type, so one work costs 300_00 in the house and 350_00 in
  // the garage.
  const types = ['Розетка', 'Автомат'].map(workType) as [string, string];
  const [socket, breaker] = types.map(type => priced(house, 300_00, type)) as [string, string];
  const garageSocket = priced(garage, 350_00, types[0]);
  const [cable, tape] = [material({name: 'Кабель'}), material({name: 'Лента'})];
  for (const id of [cable, tape]) buy(id, 100, 60_00);

  const dictate = (recordedAt: string, works: Told, used: Told, told = {}, object_id = house) => {
    deps.at(recordedAt);
    const context = {kind: 'voice_output', object_id, ctx: {}} as const;
    const id = enqueueJob(db, {payload_uri: null, context}, deps);
    const line = {unit: 'м', price: 0, amount: 0, confidence: 1};
    const result = {
      transcript: '',
      items: works.map(([work_match, qty, more]) => {
        return {...line, work_name: '', work_match, qty, ...more};
      }),
      writeoffs: used.map(([material_match, qty, more]) => {
        return {unit: 'м', material_name: '', material_match, qty, reason: '', ...more};
      }),
      buys: [],
      warnings: [],
      ...told,
    };
    // The order matters: the job is taken, then settled with its result, and only then can the
    // telling be sorted and opened.
    return () => {
      takeJob(db, id, 0);
      settleJob(db, id, {status: 'done', result_json: JSON.stringify(result)});
      sortTelling(db, id, deps);
      return openDictation(db, id)!;
    };
  };
  // Gives the first recorded work found among those said, or null if none of them has one.
  const asked = (day: Dictation, draft = day.start) =>
    saidWork(db, day, draft, day.start.date)
      .map(work => recordedWork(db, work))
      .find(Boolean) ?? null;
  const book = (day: Dictation, draft = day.start) =>
    postDictation(db, day, draft, day.start.date, deps);
  return {
    ...{...books, house, garage, socket, garageSocket, breaker, cable, tape},
    ...{dictate, asked, book},
  };
}
