/*
 * Checks which earlier price serves as the yardstick, and when a new price looks like a slip. A
 * null result means that the price is let through.
 */
import {expect, test} from 'vitest';
import {likelyPrice, usualPrices} from './usual-price';

// An even count takes the lower middle: 60, 80, 85, 850 gives 80. Two different prices are both
// kept.
test.each([
  [[], []],
  [[60], [60]],
  [[60, 60], [60]],
  [
    [850, 85],
    [850, 85],
  ],
  [[60, 80, 70, 85, 850], [80]],
  [[60, 80, 850, 85], [80]],
  [[8.5, 85, 80], [80]],
])('after prices of %j the usual one is among %j', (paid, usual) => {
  expect(usualPrices(paid)).toEqual(usual);
});

// Four times the usual price still passes here, but 1720 against 348, nearly five times, doesn't.
test.each([
  ['a coil for a metre', 6900_00, [68_00], 68_00],
  ['a digit too many', 1010_00, [98_00, 101_00], 101_00],
  ['a metre where coils were bought', 68_00, [6900_00], 6900_00],
  ['a rise', 101_00, [68_00], null],
  ['a dearer make', 320_00, [80_00, 80_00], null],
  ['epoxy for cement grout', 1720_00, [348_00], 348_00],
  ['the first purchase', 6900_00, [], null],
  ['what was paid last, after one slip', 68_00, [68_00, 6900_00], null],
  ['a gift', 0, [68_00], null],
])('a price can be one that was meant to be another: %s', (_, price, paid, meant) => {
  expect(likelyPrice(price, paid)).toBe(meant);
});

// 2000 passes because 2100 was paid before, and 1300 because it is only a third above 980.
test.each([
  ['a pack of laminate', 2100_00, [950_00, 980_00], 'м2', 980_00],
  ['a stick of skirting', 340_00, [110_00], 'пог. м', 110_00],
  ['an ordinary rise', 1300_00, [950_00, 980_00], 'м²', null],
  ['a dear make that was bought before', 2000_00, [950_00, 2100_00, 980_00, 950_00], 'м²', null],
  ['the usual make after a dear one', 950_00, [2100_00], 'м²', null],
  ['a dearer sack', 900_00, [400_00], 'шт', null],
])('of what is sold in packs, a small one is noticed: %s', (_, price, paid, unit, meant) => {
  expect(likelyPrice(price, paid, unit)).toBe(meant);
});
