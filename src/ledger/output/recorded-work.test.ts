/*
 * Checks when recordedWork takes an entry for work that stands in the books already, and what it
 * says of it then. Each case opens its own books, records some work, asks about one more entry and
 * looks at whether the answer is null, or at its text, `again` and `growth`. Date, room and
 * volumes decide, and so does `said_at`: without it an entry of the same day may be a further
 * portion, with it the order of telling and booking counts. Within a case the order of steps
 * matters, since a record that is added can change the next answer.
 */
import {expect, it} from 'vitest';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteOutput} from './output-edits';
import type {NewWork} from './recorded-work';
import {recordedWork, typedFromMemory} from './recorded-work';

/**
 * `work` books on this day when it is given no work_date, and the expected «10 марта» relies on
 * that.
 */
const DAY = '2026-03-10';

function openDay(note: string | null = null) {
  const books = openWorkBooks();
  const {object, workType, priced, work} = books;
  const house = object();
  const [chase, socket, panel] = ['Штроба', 'Розетка', 'Щит'].map(name =>
    priced(house, 100_00, workType(name)),
  ) as [string, string, string];
  // At 100 roubles a unit these come to 2 050 + 300 = 2 350 roubles, the sum that the expected
  // texts name.
  const items = [
    {object_work_id: chase, qty: 20.5},
    {object_work_id: socket, qty: 3},
  ];
  const id = work(house, chase, {items, note});
  const ask = (lines: readonly (readonly [work: string, qty: number])[], changed = {}) => {
    const entered = lines.map(([object_work_id, qty]) => ({object_work_id, qty}));
    const entry = {object_id: house, work_date: DAY, items: entered, writeoffs: []};
    // `changed` goes last so that it can replace the date or object and add a note or `said_at`.
    // Without them the entry names no room and isn't told from memory.
    return recordedWork(books.db, {...entry, ...changed});
  };
  return {...books, house, id, chase, socket, panel, ask};
}

it('names the record that holds the same work, however its lines are split', () => {
  const {db, deps, id, chase, socket, ask} = openDay('кухня');
  // Volumes are summed by work before they are compared, so 1 + 2 sockets equal the 3 that were
  // recorded.
  const same = [
    [socket, 1],
    [chase, 20.5],
    [socket, 2],
  ] as const;
  const text = '10 марта · кухня · 2\u00a0350\u00a0₽\nШтроба: 20,5\u00a0м\nРозетка: 3\u00a0м';
  expect(ask(same)).toMatchObject({records: [id], text, total: 2350_00});
  deleteOutput(db, id, deps);
  expect(ask(same)).toBeNull();
});

it('asks nothing about other work, another object or day, but about a date that may be mistaken', () => {
  const {object, chase, socket, panel, ask} = openDay();
  const same = [
    [chase, 20.5],
    [socket, 3],
  ] as const;
  expect(ask(same)).not.toBeNull();
  expect(ask(same, {work_date: '2026-03-11'})).not.toBeNull();
  // Two days away the volumes still match, but only the day before or after counts as a mistaken
  // date.
  expect(ask(same, {work_date: '2026-03-12'})).toBeNull();
  const next = {work_date: '2026-03-11'};
  // Under another date without `said_at`, there have to be several works, and both sides must have
  // the very same ones. One work left out, 4 sockets for 3 or an added panel is enough for null.
  expect(ask([same[0]], next)).toBeNull();
  expect(ask([same[0], [socket, 4]], next)).toBeNull();
  expect(ask([...same, [panel, 1]], next)).toBeNull();
  expect(ask(same, {object_id: object()})).toBeNull();
  // On the same day 2 sockets after 3 may be a further portion, as no `said_at` shows that they
  // were told from memory.
  expect(ask([[socket, 2]])).toBeNull();
  expect(ask([[panel, 1]])).toBeNull();
});

it.each([
  ['is rounded', 21, []],
  ['has grown a little', 22.3, ['Штроба, 1,8 м']],
])('tells what is new where a figure %s in the evening', (_, evening, growth) => {
  const {chase, socket, ask} = openDay();
  const told = [[chase, evening], [socket, 3]] as const; // prettier-ignore
  const found = ask(told, {said_at: `${DAY}T17:00:00.000Z`})!;
  // 21 has fewer digits than 20.5 and is about the same, so toldAgain takes it for the same figure
  // rounded. 22.3 is as exact as 20.5, so the difference of 1.8 is new.
  expect(found.growth.map(text => text.replaceAll('\u00a0', ' '))).toEqual(growth);
});

it('asks nothing about shifts that are the same day after day', () => {
  const {house, chase, socket, work, ask} = openDay();
  const same = [
    [chase, 20.5],
    [socket, 3],
  ] as const;
  const items = same.map(([object_work_id, qty]) => ({object_work_id, qty}));
  const next = {work_date: '2026-03-11'};
  expect(ask(same, next)).not.toBeNull();
  // The 6th lies within HABIT_DAYS of the 11th, so two other dates now match instead of one
  // neighbour, and neither is taken for a mistake. The same date is still asked about.
  work(house, chase, {items, work_date: '2026-03-06'});
  expect(ask(same, next)).toBeNull();
  expect(ask(same)).not.toBeNull();
});

it('asks about the second coat of the next day once, and not in the next room', () => {
  const {object, house, chase, socket, panel, work, ask} = openDay('кухня');
  const coats = [[chase, 20.5], [socket, 3]] as const; // prettier-ignore
  const second = {work_date: '2026-03-11', note: 'кухня'};
  const items = coats.map(([object_work_id, qty]) => ({object_work_id, qty}));
  // A room as large as the one before has no second coat.
  work(house, chase, {items, work_date: '2026-03-11', note: 'детская'});
  expect(ask(coats, second)).not.toBeNull();
  // This makes the pair that hasSecondCoats looks for: the same object, note and sum on two days
  // running. From here on these works may follow on the next day in any room, so «зал» is not
  // asked about on the 21st.
  work(house, chase, {items, ...second});
  work(house, chase, {items, work_date: '2026-03-20', note: 'зал'});
  expect(ask(coats, {work_date: '2026-03-21', note: 'зал'})).toBeNull();
  expect(ask(coats, {work_date: '2026-03-20', note: 'зал'})).not.toBeNull();

  // The confirmed pair has the chase but no panel, so it covers one of these two work types.
  // hasSecondCoats needs both, and the question is asked again.
  const others = [[chase, 4], [panel, 1]] as const; // prettier-ignore
  const lines = others.map(([object_work_id, qty]) => ({object_work_id, qty}));
  work(house, chase, {items: lines, work_date: '2026-03-20', note: 'холл'});
  expect(ask(others, {work_date: '2026-03-21', note: 'холл'})).not.toBeNull();
  expect(ask(coats, {...second, object_id: object()})).toBeNull();
});

it.each([
  ['кухня', {is_part: true}, true],
  ['спальня', {is_part: true}, false],
  ['кухня', {}, false],
])('knows a day of several rooms that is told again on the next: %s, %o', (note, part, isAsked) => {
  const {db, object, workType, priced, work} = openWorkBooks();
  const house = object();
  const wall = priced(house, 100_00, workType('Стена'));
  // A single work that matches on the next day is no sign of a mistaken date by itself. It counts
  // only with `is_part` and a room named in the record, and the rooms must not differ.
  const items = [{object_work_id: wall, qty: 40}];
  work(house, wall, {items, note: 'кухня'});
  const day = {object_id: house, work_date: '2026-03-11', items, writeoffs: [], note};
  expect(recordedWork(db, {...day, ...part}) !== null).toBe(isAsked);
});

// Day and volumes are equal in each row, so the names of the rooms alone decide. An empty or
// absent note can't tell rooms apart and matches a named one, while another number, as in
// «Квартира 4» and «Квартира 5», keeps them apart.
it.each([
  ['кухня', 'спальня', false],
  ['кухня', ' Кухня', true],
  ['Гостиная', 'Гостинная', true],
  ['Санузел 1 эт', 'Санузел 1 этаж', true],
  ['Кабинет 26', '26', true],
  ['28 кабинет', 'Кабинет 28', true],
  ['4 группа', 'Четвёртая группа', true],
  ['Группа 5', '5-я группа', true],
  ['Кладовка', 'Кладовая', true],
  ['С/у', 'санузел', true],
  ['с.у. 2', 'Сан. узел 2', true],
  ['С/у 1', 'Санузел 2', false],
  ['Кабинет 26', 'Комната 26', false],
  ['Кабинет 26', '27', false],
  ['Гостиная', 'Гостевая', false],
  ['Столовая', 'Столярка', false],
  ['Корпус I', 'Корпус II', false],
  ['Квартира 4', 'Квартира 5', false],
  ['Спальня Маши', 'Спальня Пети', false],
  ['Санузел', 'Санузел 2 этаж', false],
  ['кухня', '', true],
  [null, 'кухня', true],
  [null, null, true],
])('takes the work of «%s» for that of «%s»: %s', (recorded, note, isSame) => {
  const {chase, socket, ask} = openDay(recorded);
  const found = ask(
    [
      [chase, 20.5],
      [socket, 3],
    ],
    {note},
  );
  expect(found !== null).toBe(isSame);
});

/**
 * The record of openDay is booked after this moment, so under another date it is enough that one
 * side holds all works of the other in equal volumes. That is why an added panel still gives a
 * repeat on the 11th here.
 */
const BEFORE = '2026-03-10T07:00:00.000Z';
const LATER = '2026-03-10T23:00:00.000Z';
/**
 * The sum is of the lines that are named, not of the whole record: where only the sockets match,
 * the head says 300 roubles.
 */
const HEAD = '10 марта · 2\u00a0350\u00a0₽';
const CHASE = 'Штроба: 20,5\u00a0м';
const SOCKET = 'Розетка: 3\u00a0м';

// The three volumes are of chase, socket and panel, and 0 leaves the work out. On the same day one
// equal volume brings in all works that both sides have: 3 sockets are the same, so the chase is
// named too, with 20.5 beside 50.
it.each<[string, {said_at?: string; work_date?: string}, number[], string[] | null]>([
  ['with one work more', {said_at: LATER}, [20.5, 3, 1], [HEAD, CHASE, SOCKET]],
  ['with one work more, typed', {}, [20.5, 3, 1], [HEAD, CHASE, SOCKET]],
  ['without one', {said_at: LATER}, [0, 3], ['10 марта · 300\u00a0₽', SOCKET]],
  [
    'with rounded metres',
    {said_at: BEFORE},
    [20, 3, 1],
    [HEAD, 'Штроба: записано 20,5\u00a0м, здесь 20\u00a0м', SOCKET],
  ],
  [
    'with more of one work, as it had become by the evening,',
    {},
    [50, 3, 1],
    [HEAD, 'Штроба: записано 20,5\u00a0м, здесь 50\u00a0м', SOCKET],
  ],
  ['with another work in place of one', {}, [0, 3, 1], ['10 марта · 300\u00a0₽', SOCKET]],
  [
    'with one piece more',
    {said_at: BEFORE},
    [0, 4, 1],
    ['10 марта · 300\u00a0₽', 'Розетка: записано 3\u00a0м, здесь 4\u00a0м'],
  ],
  ['with other work', {said_at: BEFORE}, [0, 0, 1], null],
  [
    'for another day',
    {said_at: BEFORE, work_date: '2026-03-11'},
    [20.5, 3, 1],
    [HEAD, CHASE, SOCKET],
  ],
  [
    'on another day, with one work that is the same',
    {said_at: BEFORE, work_date: '2026-03-11'},
    [0, 3, 1],
    null,
  ],
  ['on another day, with about as much', {said_at: BEFORE, work_date: '2026-03-11'}, [20, 3], null],
])('of a day told again %s names what stands there', (_, told, volumes, named) => {
  const {chase, socket, panel, ask} = openDay();
  const said = [chase, socket, panel]
    .map((id, index) => [id, volumes[index] ?? 0] as const)
    .filter(([, qty]) => qty > 0);
  // Where nothing is found both sides are undefined, so a null in the table stands for no
  // question.
  expect(ask(said, told)?.text).toBe(named?.join('\n'));
});

const EVENING = '2026-03-10T17:00:00.000Z';
const NEXT_MORNING = '2026-03-11T05:00:00.000Z';
const AFTER_MIDNIGHT = '2026-03-10T21:20:00.000Z';

/**
 * In the evening of DAY this gives no `said_at`, so 6.5 after 6 may be one more portion. Next
 * morning it gives the moment, which falls on another book day than the record, and the entry is a
 * repeat.
 */
const typed = (now: string) => ({said_at: typedFromMemory(DAY, now)});

it.each<[string, boolean, number[], number[], Partial<NewWork>]>([
  ['one work, and the day in which it went on', true, [10], [25, 12], {said_at: EVENING}],
  ['one work, and more of it', true, [10], [25], {said_at: EVENING}],
  ['one work, and a portion typed beside it', false, [10], [25, 12], {}],
  ['a day, and a little more typed in the evening', false, [6], [6.5], typed(EVENING)],
  ['a day, and a little more typed next morning', true, [6], [6.5], typed(NEXT_MORNING)],
  ['a day, and less of one work', false, [25, 12], [10], {said_at: EVENING}],
  [
    'a day, and less of one work, told before it was booked',
    true,
    [25, 12],
    [10],
    {said_at: BEFORE},
  ],
  ['one work, and the day told after midnight', true, [10], [25, 12], {said_at: AFTER_MIDNIGHT}],
  [
    'one work, and the next day',
    false,
    [10],
    [25, 12],
    {said_at: '2026-03-11T17:00:00.000Z', work_date: '2026-03-11'},
  ],
])('asks about %s: %s', (_, isAsked, recorded, told, entry) => {
  // The record is booked at 12:00, between BEFORE and EVENING. So 10 after 25 is a further portion
  // when told in the evening, but a repeat when told before the booking, while 25 told in the
  // evening takes in the 10.
  const {db, object, workType, priced, work} = openWorkBooks('2026-03-10T12:00:00.000Z');
  const house = object();
  const works = ['Штроба', 'Подрозетник'].map(name => priced(house, 100_00, workType(name)));
  const lines = (volumes: number[]) =>
    volumes.map((qty, index) => ({object_work_id: works[index]!, qty}));
  work(house, works[0]!, {items: lines(recorded)});
  const day = {object_id: house, work_date: DAY, items: lines(told), writeoffs: []};
  expect(recordedWork(db, {...day, ...entry}) !== null).toBe(isAsked);
});

it.each([
  [25, 0, []],
  [40, 15, ['Штроба, 15\u00a0м']],
])('of a day that was told in portions and then as %d m, %d m are new', (qty, left, growth) => {
  const {db, object, priced, work} = openWorkBooks();
  const house = object();
  const chase = priced(house);
  // Both records are found, and their volumes are added up before the entry is compared: 10 + 15 =
  // 25, so of 40 m the other 15 are growth.
  for (const qty of [10, 15]) work(house, chase, {items: [{object_work_id: chase, qty}]});
  const items = [{object_work_id: chase, qty}];
  const told = {object_id: house, work_date: DAY, items, writeoffs: [], said_at: LATER};
  expect(recordedWork(db, told)).toMatchObject({again: new Map([[chase, qty - left]]), growth});
});

it('finds no repeat in a week of different days, told each evening and booked on Saturday', () => {
  const {db, object, workType, priced, work} = openWorkBooks('2026-03-14T08:00:00.000Z');
  const house = object();
  const [point, toilet, sink, mixer, meter] = Array.from('12345', name =>
    priced(house, 100_00, workType(name)),
  ) as [string, string, string, string, string];
  // Some days share a work in the same volume, as the first and third share 2 of `point`, but no
  // day holds all works of another. Since all are booked after they were told, such a day would be
  // taken for a repeat.
  const week: [work: string, qty: number][][] = [
    [[point, 2], [toilet, 1]],
    [[point, 3], [sink, 1]],
    [[point, 2], [mixer, 1]],
    [[toilet, 1], [mixer, 1], [meter, 2]],
    [[sink, 1], [meter, 2]],
  ]; // prettier-ignore
  week.forEach((day, index) => {
    const work_date = `2026-03-0${index + 2}`;
    const items = day.map(([object_work_id, qty]) => ({object_work_id, qty}));
    const said_at = `${work_date}T17:00:00.000Z`;
    const told = {object_id: house, work_date, items, writeoffs: [], said_at};
    // The question comes before the booking, or the day would find its own record.
    expect(recordedWork(db, told)).toBeNull();
    work(house, point, {items, work_date});
  });
});
