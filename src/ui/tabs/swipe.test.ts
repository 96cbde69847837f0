/*
 * Checks which way a finished swipe leads for given distances and speeds.
 */
import {expect, test} from 'vitest';
import {swipeStep} from './swipe';

// In the last row the distance to the left is tested first and outweighs the speed to the right.
test.each([
  ['a slow drag to the left', -80, 0, 1],
  ['a drag too short', -60, 0, 0],
  ['a quick flick to the left', -30, -700, 1],
  ['a slow drag to the right', 70, 0, -1],
  ['a quick flick to the right', 30, 600, -1],
  ['a drag to the left that ends to the right', -70, 900, 1],
])('%s', (_, translation, velocity, step) => {
  expect(swipeStep(translation, velocity)).toBe(step);
});
