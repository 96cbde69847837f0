/*
 * Checks the arithmetic behind the microphone's look. Time comes in as a plain number, so each
 * frame of an animation can be tested without waiting for it.
 */
import {expect, it} from 'vitest';
import {barHeights, formatClock, levelFromDb, micFrame, pushLevel, recDotOn} from './meter';

const near = (values: number[]) => values.map(value => expect.closeTo(value, 6) as number);

it('turns decibels into a level, and no reading into silence', () => {
  // The range from -50 to -10 is spread evenly over 0 to 1, so -30 lands on 0.5; what lies outside
  // is cut off.
  const readings = [-160, -50, -30, -10, 0, undefined, NaN, -Infinity];
  expect(readings.map(levelFromDb)).toEqual([0, 0, 0.5, 1, 1, 0, 0, 0]);
});

it('keeps the newest levels', () => {
  expect(pushLevel([0.2], 1.7, 1)).toEqual([1]);
  expect(pushLevel([0.1, 0.2, 0.3], 0.4, 3)).toEqual([0.2, 0.3, 0.4]);
});

it('fills the bars of a new recording from the right', () => {
  // Three levels fill the last three of five bars, and the first two stay at the floor of 0.08.
  // Levels use the room above it: 0.25 gives 0.08 + 0.92 * 0.25 = 0.31.
  expect(barHeights('recording', 0, [0.25, 0.5, 1], 5, true)).toEqual(
    near([0.08, 0.08, 0.31, 0.54, 1]),
  );
});

it('runs a wave through the bars while busy', () => {
  expect(barHeights('busy', 0, [], 4)).toEqual(near([0.12, 0.12, 0.12, 0.62]));
});

it('stands still for a user who wants no motion', () => {
  expect(micFrame('recording', 1, 1, true)).toEqual({button: 1, rings: []});
  expect(barHeights('idle', 1, [], 2, true)).toEqual([0.1, 0.1]);
  expect(barHeights('busy', 1, [], 2, true)).toEqual([0.245, 0.245]);
});

it.each([
  ['idle', 1.3, 1, [1.025, 1.24, 0.06]],
  ['busy', 1.3, 0.4, [1, 1.072, 0.2]],
  ['recording', 0.9, 1, [1.05, 1.4, 0.325]],
] as const)('draws the button and its first ring when %s', (phase, t, ringScale, expected) => {
  const {button, rings} = micFrame(phase, t, 1, false, ringScale);
  expect([button, rings[0]?.scale, rings[0]?.opacity]).toEqual(near([...expected]));
  expect(rings).toHaveLength(phase === 'recording' ? 3 : 1);
});

it('shows minutes and seconds beside a blinking dot', () => {
  // Seconds are cut, not rounded, a negative length counts as zero, and minutes run on past an
  // hour.
  const lengths = [-5, 0, 59_999, 60_000, 3_600_000];
  expect(lengths.map(formatClock)).toEqual(['0:00', '0:00', '0:59', '1:00', '60:00']);
  expect([2, 2.5, 2.7].map(recDotOn)).toEqual([true, true, false]);
});
