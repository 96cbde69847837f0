import {expect, test} from 'vitest';
import {categoryOf, letterOf} from './avatar-letter';

test.each([
  [' дом', 'Д'],
  ['👷 Олег', '👷'],
  ['', '·'],
  ['  ', '·'],
])('the letter of "%s" is %s', (name, letter) => {
  expect(letterOf(name)).toBe(letter);
});

// The expected numbers were worked out with whole numbers of any size.
test.each([
  ['', 0],
  ['abc', 2],
  ['abc ', 6],
  ['ЖК Северный парк', 3],
  ['Офис на Ленина', 4],
])('"%s" keeps category %i', (name, category) => {
  expect(categoryOf(name, 8)).toBe(category);
});
