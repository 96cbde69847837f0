/*
 * Pins down how a crew gets its colour and letter: by a stored index, by its seed, or by the first
 * free place.
 */
import {describe, expect, it, test} from 'vitest';
import {
  BRIGADE_COLORS,
  brigadeColor,
  brigadeLetter,
  isColorIndex,
  letterOn,
  nextFreeColor,
} from './crew-colors';

// An index outside the palette or not whole falls back to the seed. «abc» hashes to 96354, and
// 96354 % 10 = 4 gives the fifth colour; an empty seed hashes to 0.
test.each([
  [3, 'abc', '#B0603D'],
  [null, '', '#5B7DB1'],
  [null, 'abc', '#8B5E8E'],
  [10, 'abc', '#8B5E8E'],
  [-1, 'abc', '#8B5E8E'],
  [2.5, 'abc', '#8B5E8E'],
])('colour %s of the crew "%s" is %s', (index, seed, hex) => {
  expect(brigadeColor(index, seed)).toBe(hex);
});

it('keeps a long name inside the palette', () => {
  const hexes: string[] = BRIGADE_COLORS.map(color => color.hex);
  expect(hexes).toContain(
    brigadeColor(null, 'Бригада Иванова и Петрова, второй участок'.repeat(5)),
  );
});

it('takes only whole numbers of the palette for a colour', () => {
  expect([0, 9, 10, -1, 2.5, '3', null, undefined].filter(isColorIndex)).toEqual([0, 9]);
});

describe('the letter of a crew', () => {
  it('is white on every crew colour and dark on a light one', () => {
    for (const {hex} of BRIGADE_COLORS) expect(letterOn(hex)).toBe('#FFFFFF');
    expect(letterOn('#FFFFFF')).toBe('#1F1F1F');
  });

  it('is the first letter of the name, or Б', () => {
    expect(['  сергей', '  ', ''].map(brigadeLetter)).toEqual(['С', 'Б', 'Б']);
  });
});

it('gives a new crew the first free colour', () => {
  expect(nextFreeColor([0, 1, 3])).toBe(2);
  // With every colour taken the search finds nothing, and the first colour is used again.
  expect(nextFreeColor(BRIGADE_COLORS.map((_, index) => index))).toBe(0);
});
