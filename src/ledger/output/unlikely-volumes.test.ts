/*
 * Checks which volumes and prices are questioned before a record is booked, and which pass. The
 * tests book earlier days with createOutput, then hand the checker from volumeDoubts a record that
 * is not saved, so what it answers depends on the history booked so far. Prices are in kopecks,
 * while the expected texts speak of roubles.
 */
import {expect, test} from 'vitest';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {openBooks} from '../../../tests/books/books';
import {createOutput} from './outputs';
import {volumeDoubts} from './unlikely-volumes';

const CREW = 'Бригада «Маляры»';

// A day has 24 hours, so 45 is asked about and 14 is not; but once 40 were booked for a day, 45
// passes as well.
test.each([
  ['a slip', [], 45, true],
  ['a long day', [], 14, false],
  ['the hours of several men, as before', [40], 45, false],
])('asks about more hours than a day has: %s', (_, before, entered, isAsked) => {
  const {db, deps, object} = openBooks();
  const object_id = object();
  const hours = {name: 'Работа по часам', unit: 'ч', price: 900_00} as const;
  const object_work_id = addObjectWork(db, object_id, hours, deps);
  const day = (qty: number, work_date: string) => ({
    ...{object_id, work_date, writeoffs: [], items: [{object_work_id, qty}]},
  });
  for (const qty of before) createOutput(db, day(qty, '2026-03-01'), deps);
  expect(volumeDoubts(db)(day(entered, '2026-03-02'))).toEqual(
    isAsked ? ['«Работа по часам»: 45\u00a0ч за один день.'] : [],
  );
});

// Sixty is five times the 12 of the best day and is asked about; 40 is little more than three
// times and passes. Twenty-five is over four times 6, yet its 15 000 ₽ stay below the 16 000 ₽ day
// of the other work.
test.each([
  ['misheard', 12, 60, ['«Розетка»: 60 шт, а больше 12 шт за раз ещё не выходило.']],
  ['a long day of it', 12, 40, []],
  ['more than ever, but little beside other days', 6, 25, []],
])(
  'asks about far more of a cheap work than was ever done on a day: %s',
  (_, most, entered, asked) => {
    const {db, deps, object} = openBooks();
    const object_id = object();
    const work = (name: string, price: number) =>
      addObjectWork(db, object_id, {name, unit: 'шт', price}, deps);
    const [socket, board] = [work('Розетка', 600_00), work('Щит', 16_000_00)];
    const day = (at: number, object_work_id: string, qty: number) => ({
      ...{object_id, work_date: `2026-03-0${at + 1}`, writeoffs: []},
      items: [{object_work_id, qty}],
    });
    [most, 5, 4].forEach((qty, at) => createOutput(db, day(at, socket, qty), deps));
    createOutput(db, day(3, board, 1), deps);
    const doubts = volumeDoubts(db)(day(4, socket, entered));
    // Formatted amounts hold non-breaking spaces, so these are made plain to match the typed text.
    expect(doubts.map(text => text.replaceAll(/\s/g, ' '))).toEqual(asked);
  },
);

test('asks about a digit too many in one room by the rooms before, of which he does three a day', () => {
  const {db, deps, object} = openBooks();
  const object_id = object();
  const chase = {name: 'Штроба', unit: 'м', price: 350_00} as const;
  const object_work_id = addObjectWork(db, object_id, chase, deps);
  // Rooms 0 to 2 fall on the first day, 3 to 5 on the second, and room 7 on the third, which has
  // no records yet. The note keeps the rooms of one day apart.
  const room = (at: number, qty: number) => ({
    ...{object_id, work_date: `2026-03-0${1 + Math.floor(at / 3)}`, note: `Кабинет ${at}`},
    ...{writeoffs: [], items: [{object_work_id, qty}]},
  });
  [9, 14, 12, 10, 13, 11].forEach((qty, at) => createOutput(db, room(at, qty), deps));
  // A contract that was entered on the first day is no day's work.
  const kitchen = {name: 'Кухня под ключ', unit: 'компл', price: 120_000_00} as const;
  // Were its 120 000 ₽ taken for a usual day, 90 m of the chase for 31 500 ₽ would look small and
  // go unasked.
  const price = addObjectWork(db, object_id, kitchen, deps);
  createOutput(db, {...room(0, 1), items: [{object_work_id: price, qty: 1}]}, deps);
  const doubts = (qty: number) => volumeDoubts(db)(room(7, qty)).length;
  // Thirty metres is twice the largest room, but still less than the 35 m of the whole first day.
  expect([90, 30].map(doubts)).toEqual([1, 0]);
  // That is one of many, and no price of a room.
  const point = {name: 'Электроточка под ключ', unit: 'шт', price: 1_000_00} as const;
  // No point was booked before, so there is no earlier quantity to compare with: 160 come to 160
  // 000 ₽ and are asked about, 10 come to 10 000 ₽ and pass.
  const pointId = addObjectWork(db, object_id, point, deps);
  const points = (qty: number) =>
    volumeDoubts(db)({...room(7, qty), items: [{object_work_id: pointId, qty}]}).length;
  expect([160, 10].map(points)).toEqual([1, 0]);
});

// Three earlier days are enough to judge by, two are not. The largest of 20, 30 and 25 m² cost 15
// 000 ₽; 300 m² is ten times that and is asked about, 90 m² is three times and passes. After a day
// of 280 m², 300 is nothing new.
test.each<[string, days: number[], note: string | null, entered: number, isAsked: boolean]>([
  ['a digit too many', [20, 30, 25], null, 300, true],
  ['a long day', [20, 30, 25], null, 90, false],
  ['too few days to know', [20, 30], null, 300, false],
  ['more than money can hold, which the booking refuses', [20, 30], null, 1e14, false],
  ['what is refused anyway', [20, 30, 25], null, 99_999_999_999_999, false],
  ['a day as long as one before', [20, 30, 25, 280], null, 300, false],
  ['the first days of a crew', [20, 30, 25], CREW, 300, false],
])('asks about a volume that nobody does on a day: %s', (_, days, note, entered, isAsked) => {
  const {db, deps, object} = openBooks();
  const object_id = object();
  const plaster = {name: 'Штукатурка', unit: 'м²', price: 500_00} as const;
  const object_work_id = addObjectWork(db, object_id, plaster, deps);
  const day = (at: number, qty: number, by: string | null) => ({
    ...{object_id, work_date: `2026-03-0${at + 1}`, note: by, writeoffs: []},
    items: [{object_work_id, qty}],
  });
  // All earlier days carry the note «кухня», so the case of the crew differs from the first one by
  // its note alone.
  days.forEach((qty, at) => createOutput(db, day(at, qty, 'кухня'), deps));
  const doubts = volumeDoubts(db)(day(days.length, entered, note));
  expect(doubts.map(text => text.replaceAll(/\s/g, ' '))).toEqual(
    isAsked ? ['«Штукатурка»: 300 м² на 150 000 ₽, а обычно за раз не больше 15 000 ₽.'] : [],
  );
});

test.each([
  ['Кухня', null, true],
  ['Кухня', 'Кухня', true],
  ['Спальня 1', 'Спальня 2', false],
])('asks about a price for «%s» that is recorded again for «%s»: %s', (first, again, isAsked) => {
  const {db, deps, object} = openBooks();
  const object_id = object();
  // Dropping the number gives both bedrooms one price, «Спальня под ключ», so only the note tells
  // them apart.
  const name = `${first.replace(/ .*/, '')} под ключ`;
  const room = {name, unit: 'компл', price: 120_000_00} as const;
  const items = [{object_work_id: addObjectWork(db, object_id, room, deps), qty: 1}];
  const priced = (note: string | null) => {
    return {object_id, work_date: '2026-03-01', note, items, writeoffs: []};
  };
  // Nothing is recorded under this price yet, so the first entry must pass; the question may come
  // only after the booking below. A second entry without a note counts as the same room, too.
  expect(volumeDoubts(db)(priced(first))).toEqual([]);
  createOutput(db, priced(first), deps);
  expect(volumeDoubts(db)(priced(again)).length > 0).toBe(isAsked);
});
