/*
 * Compares a form's starting fields with changed ones and expects to hear whether the user entered
 * something. Each row names only the fields that differ from `START`.
 */
import {expect, it} from 'vitest';
import {isTyped} from './typed';

/**
 * Holds one of each kind of value: an empty choice, a text, a switch, lists, a record, and
 * numbers, which don't count as typed.
 */
const START = {
  place: null as string | null,
  supplier: 'База',
  fromCustomer: false,
  photos: ['a.jpg'],
  volumes: {cut: '5'} as Record<string, string>,
  lines: [{key: 0, material: 'cable' as string | null, qty: '2', confidence: 0.5}],
};
const [LINE] = START.lines;

it.each<[string, Partial<typeof START>, boolean]>([
  ['nothing', {}, false],
  ['a text', {supplier: 'База 2'}, true],
  ['a text taken out', {supplier: ''}, true],
  ['blanks', {supplier: ' База '}, false],
  ['a choice', {place: 'house'}, true],
  ['a switch', {fromCustomer: true}, true],
  ['a photo', {photos: ['a.jpg', 'b.jpg']}, true],
  ['another photo', {photos: ['b.jpg']}, true],
  ['a photo taken out', {photos: []}, true],
  ['a volume', {volumes: {cut: '5', laid: '1'}}, true],
  ['a volume that was typed and taken out', {volumes: {cut: '5', laid: ''}}, false],
  ['what the form has dropped by itself', {volumes: {}}, false],
  ['a quantity in a line', {lines: [{...LINE!, qty: '3'}]}, true],
  ['the same choice in a line', {lines: [{...LINE!, confidence: 1}]}, false],
  ['a blank line', {lines: [LINE!, {key: 1, material: null, qty: '', confidence: 1}]}, false],
  ['a line in the place of the same one', {lines: [{...LINE!, key: 1}]}, false],
  ['a line taken out', {lines: []}, true],
])('takes %s for typed or not', (_, changed, typed) => {
  // A row replaces a field whole. With `volumes: {}` no name is left to compare, so the dropped
  // `cut` goes unnoticed, while `lines: []` differs in length from the one filled line.
  expect(isTyped(START, {...START, ...changed})).toBe(typed);
});
