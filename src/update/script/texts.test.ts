/*
 * Checks how release notes are split, how many are shown, and how the running script is named.
 */
import {expect, test} from 'vitest';
import {otaNotes, scriptLabel, shownNotes} from './texts';

// A comma or semicolon separates only before whitespace, so "1,5" and "а;б" stay whole; a piece of
// mere punctuation vanishes.
test.each([
  [undefined, []],
  [' .;\n', []],
  ['кабель 1,5 мм, отчёт в PDF;  склад...', ['Кабель 1,5 мм', 'Отчёт в PDF', 'Склад']],
  ['а;б,\r\n\r\n ещё одно.\n', ['А;б', 'Ещё одно']],
])('the notes of %j', (text, notes) => {
  expect(otaNotes(text)).toEqual(notes);
});

test.each([
  [2, false, 2, null],
  [12, false, 2, 'Подробнее (ещё 10)'],
  [12, true, 8, 'Свернуть'],
])('of %i notes, expanded %s, %i show with %s', (count, expanded, shown, toggle) => {
  const notes = (length: number) => Array.from({length}, (_, index) => String(index));
  expect(shownNotes(notes(count), expanded)).toEqual({notes: notes(shown), toggle});
});

// The label is three hours ahead of UTC, so 22:07 on 4 March becomes 01:07 on the 5th.
test.each([
  [{}, 'обновление от 05.03.2026 01:07'],
  [{embedded: true}, 'встроенная версия'],
  [{createdAt: null}, 'встроенная версия'],
  [{enabled: false}, null],
])('the script with %j is called %s', (change, label) => {
  const script = {enabled: true, embedded: false, createdAt: new Date('2026-03-04T22:07:00Z')};
  expect(scriptLabel({...script, ...change})).toBe(label);
});
