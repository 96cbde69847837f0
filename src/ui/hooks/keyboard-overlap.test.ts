/*
 * Checks what the keyboard still covers: 300 - 250 leaves 50, while an unshrunk window adds its
 * inset, 300 + 24 = 324.
 */
import {expect, it} from 'vitest';
import {keyboardOverlap} from './keyboard-overlap';

it.each([
  ['no keyboard', 0, 0, 24, 0],
  ['a window that shrank by its height', 300, 300, 24, 0],
  ['a window that shrank by a part', 300, 250, 24, 50],
  ['a window that kept its height', 300, 0, 24, 324],
])('covers for %s', (_, keyboard, shrink, inset, pad) => {
  expect(keyboardOverlap(keyboard, shrink, inset, true)).toBe(pad);
});
