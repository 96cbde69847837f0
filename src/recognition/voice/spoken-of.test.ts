/*
 * Vitest cases run dictated work days through the draft and booking code against a test database,
 * mostly for a day that says only "as much again". A case dictates tellings at set times, books
 * some of them, then opens the waiting one to see which room, quantity and price its form gets.
 * The order of booking and opening is what is under test, as the form depends on what is recorded
 * when it is opened. The later cases use the same books for further portions, for totals of a
 * room, and for records corrected after others were told from them.
 */
import {expect, test} from 'vitest';
import {discardJob} from '#/ledger/jobs/jobs';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import type {Dictation} from './dictation';
import {openDictation, storeDraft} from './dictation';
import {changedWork, hasUnbooked} from './draft';
import {withoutRecorded} from './followed-writeoffs';
import {moveDictation} from './other-object';
import {toldAsMuch} from './told-as-much';
import {toldFirst} from './told-earlier';

/**
 * Flattens an opened form to its object, its room and one string per work, so a whole form
 * compares in one assertion: 20 at a price of 400 in Зал gives ['Дом', 'Зал', '20 по 400'].
 */
const shown = ({object, start}: Dictation) => [
  object.name,
  start.note,
  ...start.items.map(({qty, price}) => `${qty} по ${price}`),
];

/** Each form is left open on another screen, as it stands. */
function openAsMuch() {
  const books = openToldDays();
  const {db, deps, dictate, socket} = books;
  const asMuch = (at: string, told: object = {}) => {
    // The quantity is 0 because he named none; with is_further set, the figure has to come from
    // what was recorded before.
    const works: Told = [[socket, 0, {is_further: true}]];
    // The told fields are spread last, so a case can add a room or a site, or replace the
    // transcript itself.
    const {job} = dictate(at, works, [], {transcript: 'ещё столько же', ...told})();
    // Opened anew on each call, so bookings, moves and stored drafts made in between show in the
    // next result.
    const open = () => openDictation(db, job.id)!;
    // Without an argument this stores the form just as it opened, its 0 included, which is how a
    // form looks that was left without typing.
    const leave = (changed: Partial<Dictation['start']> = {}) =>
      storeDraft(db, job.id, {...open().start, ...changed}, deps);
    const move = (to: string) => moveDictation(db, open(), open().start, to, deps);
    const first = () => toldFirst(db, open(), open().start)?.id;
    return {open, leave, move, first, shown: () => shown(open())};
  };
  return {...books, asMuch};
}

// Both runs must end alike: a stored form in which nothing was typed still takes up the morning
// once that is booked, so its saved 0 doesn't stick.
test.each([false, true])(
  'as much again is none of what was told later, be that booked first: left open before: %s',
  isLeft => {
    const {deps, socket, dictate, book, asMuch} = openAsMuch();
    book(dictate('2026-03-08T10:00:00.000Z', [[socket, 22]], [], {room: 'Кухня'})());
    const morning = dictate('2026-03-10T10:00:00.000Z', [[socket, 20]], [], {room: 'Зал'});
    const noon = asMuch('2026-03-10T12:00:00.000Z');
    const evening = dictate('2026-03-10T15:00:00.000Z', [[socket, 35]], [], {room: 'Спальня'});
    deps.at('2026-03-10T19:00:00.000Z');
    book(evening());
    // The morning still waits, so neither the 35 told later nor the 22 of two days before may
    // stand in for it. The quantity stays 0 and the room empty.
    expect(noon.shown()).toEqual(['Дом', '', '0 по 300']);
    if (isLeft) noon.leave();
    const first = morning();
    expect(noon.first()).toBe(first.job.id);
    // The price is raised from 300 to 400 before booking, to show that noon takes the price of the
    // morning's record along with its room and its 20.
    const dear = first.start.items.map(line => ({...line, price: '400'}));
    book(first, {...first.start, items: dear});
    expect(noon.shown()).toEqual(['Дом', 'Зал', '20 по 400']);
  },
);

test('a portion of noon is known in the sum that was told later and booked before it', () => {
  const {db, deps, socket, dictate, asked, book, asMuch} = openAsMuch();
  const room = 'Кухня';
  const morning = dictate('2026-03-10T10:00:00.000Z', [[socket, 30]], [], {room});
  const noon = asMuch('2026-03-10T12:00:00.000Z', {room});
  const evening = dictate('2026-03-10T15:00:00.000Z', [[socket, 60]], [], {room});
  deps.at('2026-03-10T19:00:00.000Z');
  book(evening());
  const first = morning();
  // The 60 booked in the kitchen already holds the morning's 30, so nothing of the morning is left
  // to book.
  expect(hasUnbooked(withoutRecorded(db, first.start, asked(first)!))).toBe(false);
  // With the morning discarded, no earlier telling of that day is left to copy, and noon opens
  // with 0. The 30 typed by hand is then found within the same 60.
  discardJob(db, first.job.id, deps);
  const day = noon.open();
  expect(day.start.items).toMatchObject([{qty: '0'}]);
  const counted = {...day.start, items: changedWork(day.start.items, 0, {qty: '30'})};
  expect(hasUnbooked(withoutRecorded(db, counted, asked(day, counted)!))).toBe(false);
});

test('as much again follows the day to its object, but for what he has typed', () => {
  const {garage, house, socket, garageSocket, object, dictate, book, asMuch} = openAsMuch();
  const tell = (works: Told, room: string, place: string) =>
    book(dictate('2026-03-10T10:00:00.000Z', works, [], {room}, place)());
  tell([[socket, 40]], 'Зал', house);
  tell([[garageSocket, 18]], 'Подвал', garage);
  const day = asMuch('2026-03-10T12:00:00.000Z', {site: 'в гараже'});
  // He names the garage while the form is still on the house, so the 40 of the house isn't
  // offered. The quantity appears once the form is moved.
  expect(day.shown()).toEqual(['Дом', '', '0 по 300']);
  day.move(garage);
  expect(day.shown()).toEqual(['Гараж', 'Подвал', '18 по 350']);
  day.move(house);
  expect(day.shown()).toEqual(['Дом', 'Зал', '40 по 300']);
  day.move(object('Дача'));
  expect(day.shown().slice(0, 2)).toEqual(['Дача', '']);
  expect(day.open().start.items[0]!.qty).toBe('0');
  day.move(house);
  const {items} = day.open().start;
  // From here the quantity and the room are his own and survive the next move; the price isn't,
  // and goes from 300 to 350 with the garage's work.
  day.leave({items: changedWork(items, 0, {qty: '7'}), note: 'Холл'});
  expect(day.shown()).toEqual(['Дом', 'Холл', '7 по 300']);
  day.move(garage);
  expect(day.shown()).toEqual(['Гараж', 'Холл', '7 по 350']);
});

test('as much again is all of the day before in that room, and of today what he told last', () => {
  const {socket, dictate, book, asMuch} = openAsMuch();
  const tell = (at: string, works: Told, room = 'Ванная') =>
    book(dictate(`2026-03-${at}:00:00.000Z`, works, [], {room})());
  tell('08T10', [[socket, 40]]);
  tell('09T09', [[socket, 30]], 'Кухня');
  tell('09T10', [[socket, 5], [socket, 2, {is_further: true}]]); // prettier-ignore
  tell('09T17', [[socket, 3, {is_further: true}]]);
  // Yesterday's bathroom gives 5 + 2 + 3 = 10 over two tellings. The 30 of the kitchen and the 40
  // of the day before that stay out.
  expect(asMuch('2026-03-10T09:00:00.000Z').open().start.items[0]!.qty).toBe('10');
  tell('10T10', [[socket, 8]]);
  tell('10T12', [[socket, 6, {is_further: true}], [socket, 1, {is_further: true}]]); // prettier-ignore
  expect(asMuch('2026-03-10T17:00:00.000Z').open().start.items[0]!.qty).toBe('7');
});

test('as much again is nothing of yesterday where he told of it elsewhere since', () => {
  const {garage, socket, garageSocket, dictate, book, asMuch} = openAsMuch();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 22]], [])());
  const morning = dictate('2026-03-10T10:00:00.000Z', [[garageSocket, 25]], [], {}, garage)();
  const day = asMuch('2026-03-10T12:00:00.000Z');
  // While the garage telling waits, it is named as the one to enter first. Booking it clears that
  // but doesn't bring back the 22 of yesterday: the quantity on the house stays 0, and the 25
  // shows on the garage.
  expect([day.first(), day.open().start.items[0]!.qty]).toEqual([morning.job.id, '0']);
  book(morning);
  expect([day.first(), day.open().start.items[0]!.qty]).toEqual([undefined, '0']);
  day.move(garage);
  expect(day.open().start.items[0]!.qty).toBe('25');
});

test('a further portion of a day costs what it did there, wherever he has been since', () => {
  const {garage, socket, garageSocket, dictate, book} = openToldDays();
  const morning = dictate('2026-03-10T08:00:00.000Z', [[socket, 5]], [], {room: 'Зал'})();
  const items = morning.start.items.map(line => ({...line, price: '400'}));
  book(morning, {...morning.start, items});
  book(dictate('2026-03-10T12:00:00.000Z', [[garageSocket, 25]], [], {}, garage)());
  const further: Told = [[socket, 7, {is_further: true}]];
  // Neither room nor price was told at five. Both come from the morning on the same object, past
  // the garage record booked in between.
  expect(shown(dictate('2026-03-10T17:00:00.000Z', further, [])())).toEqual([
    'Дом',
    'Зал',
    '7 по 400',
  ]);
});

test('the total of a room is that of its own days, and names what has no room', () => {
  const {db, socket, dictate, asked, book} = openToldDays();
  const tell = (day: string, qty: number, room?: string, more = {}) =>
    dictate(`2026-03-${day}T17:00:00.000Z`, [[socket, qty, more]], [], {room})();
  book(tell('03', 25));
  book(tell('15', 20, 'Квартира 3'));
  const total = tell('18', 32, 'Квартира 3', {is_total: true});
  expect(total.start.items).toMatchObject([{include: true, qty: '32'}]);
  const recorded = asked(total)!;
  // Non-breaking spaces are replaced so that the expected text can be typed plainly. The 6 000 is
  // 20 at 300, and the 25 without a room is named but not counted.
  expect(recorded.text.replaceAll('\u00a0', ' ')).toBe(
    '15 марта · Квартира 3 · 6 000 ₽\nРозетка: записано 20 м, здесь 32 м\n\n' +
      'Без комнаты записано ещё, здесь не учтено: Розетка, 25 м.',
  );
  const rest = withoutRecorded(db, total.start, recorded);
  // 32 told less the 20 recorded in that room leaves 12; had the 25 been counted too, nothing
  // would be left.
  expect(rest.items).toMatchObject([{include: true, qty: '12'}]);
  expect(asked(total, rest)).toBeNull();
});

test('a total that corrected its days is new work on an object that has none, and none once they are right', () => {
  const {db, deps, garage, house, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 33]], [])());
  const {job} = dictate('2026-03-10T10:00:00.000Z', [[socket, 30, {is_total: true}]], [])();
  const line = () => openDictation(db, job.id)!.start.items[0]!;
  const move = (to: string) => {
    const day = openDictation(db, job.id)!;
    moveDictation(db, day, day.start, to, deps);
  };
  // A total of 30 is below the 33 recorded, so the line is switched off and points at the record
  // to correct instead of booking more.
  expect(line()).toMatchObject({include: false, corrects: {was: 33}});
  move(garage);
  expect(line()).toMatchObject({include: true, qty: '30'});
  expect(line().corrects).toBeUndefined();
  move(house);
  expect(line()).toMatchObject({include: false, corrects: {was: 33}});
  // The draft is stored with its correction before the record is edited, so the last assertion
  // covers a saved form: it must follow the record to 30 and still not offer the work as new.
  storeDraft(db, job.id, openDictation(db, job.id)!.start, deps);
  const [record] = listOutputs(db);
  const items = [{object_work_id: socket, qty: 30}];
  updateOutput(db, record!.id, {...record!, items, writeoffs: []}, deps);
  expect(line()).toMatchObject({include: false, corrects: {was: 30}});
});

test.each<[string, number, boolean, object?]>([
  ['is asked about once that is corrected', 13, true],
  ['is none where he has told how much', 13, false, {transcript: 'ещё плитку клал'}],
  ['stays where the first volume was right', 15, false],
])('what was told as much as the day before %s', (_, right, isAsked, told) => {
  const {db, deps, house, socket, dictate, book, asMuch} = openAsMuch();
  book(dictate('2026-03-09T16:00:00.000Z', [[socket, 15]], [])());
  const next = asMuch('2026-03-10T16:00:00.000Z', told).open();
  book(next, {...next.start, items: changedWork(next.start.items, 0, {qty: '15'})});
  book(dictate('2026-03-11T16:00:00.000Z', [[socket, 15]], [])());
  // The list runs from the newest, so the skipped entry is the day of the 11th. Both records are
  // read before the edit below, and first therefore still holds 15 while items holds the new
  // figure.
  const [, second, first] = listOutputs(db, house).map(({id}) => getOutputForEdit(db, id)!);
  const items = first!.items.map(line => ({...line, qty: right}));
  updateOutput(db, first!.output.id, {...first!.output, items, writeoffs: []}, deps);
  const found = toldAsMuch(db, first!, items);
  // With 13 the second day is asked about, as its 15 was told as a copy of the first. With 15
  // nothing has changed, and with the other transcript he never said "as much", so both give
  // undefined.
  expect(found).toEqual(
    isAsked ? {id: second!.output.id, day: '2026-03-10', work: socket, was: 15, is: 13} : undefined,
  );
});
