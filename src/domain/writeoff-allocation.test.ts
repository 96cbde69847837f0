/*
 * Checks how a written-off quantity is divided among the customer's material, the owner's on the
 * object and the warehouse, or reported as short. Fixed examples show the order and the part that
 * reservations play. Generated stocks then check that the shares add up and stay within what is
 * free. The last tests cover the limit of a move and the quantities that are refused.
 */
import fc from 'fast-check';
import {describe, expect, it, test} from 'vitest';
import {roundQty} from './quantity';
import {
  allocateGiven,
  allocateObjectOnly,
  allocateWriteoff,
  checkMove,
  freeOnObject,
} from './writeoff-allocation';

const place = {objectCustomer: 3, objectOwn: 4, reservedOwn: 1};
/**
 * Whole thousandths, so a quantity has at most three decimals. Stocks and reservations may be
 * negative, which the split has to bear.
 */
const quantity = fc.integer({min: -5_000, max: 1_000_000}).map(value => value / 1000);
const places = fc.record({
  objectCustomer: quantity,
  objectOwn: quantity,
  reservedCustomer: quantity,
  reservedOwn: quantity,
});
/**
 * Starts at 0.001, because zero is refused with an error and would break the property.
 */
const asked = fc.integer({min: 1, max: 3_000_000}).map(value => value / 1000);

test('what crews hold is not free, and a shortage frees nothing', () => {
  expect(freeOnObject(place)).toEqual({customer: 3, own: 3});
  // The customer's −2 less a reservation of −5 would make 3, yet nothing is free where nothing
  // lies. The owner's 1 − 4 gives 0, not −3.
  expect(
    freeOnObject({objectCustomer: -2, reservedCustomer: -5, objectOwn: 1, reservedOwn: 4}),
  ).toEqual({customer: 0, own: 0});
  // A negative reservation counts as none: 2 are free, not 7.
  expect(freeOnObject({objectCustomer: 2, reservedCustomer: -5, objectOwn: 0})).toEqual({
    customer: 2,
    own: 0,
  });
});

describe('a write-off', () => {
  it('takes the customer’s material, then the owner’s, then the warehouse’s', () => {
    // Of the owner's 4 one is reserved, so 3 + 3 come from the object and the remaining 4 from the
    // warehouse.
    expect(allocateWriteoff(place, 10)).toEqual({customer: 3, objectOwn: 3, warehouse: 4});
    expect(allocateWriteoff(place, 3.5)).toEqual({customer: 3, objectOwn: 0.5, warehouse: 0});
    // With false the stock on the object is left alone and the warehouse bears the whole 10.
    expect(allocateWriteoff(place, 10, false)).toEqual({customer: 0, objectOwn: 0, warehouse: 10});
  });

  it('on the object alone reports what is short', () => {
    expect(allocateObjectOnly({objectCustomer: 2, objectOwn: 1}, 5)).toEqual({
      customer: 2,
      objectOwn: 1,
      warehouse: 0,
      short: 2,
    });
  });

  it('by a crew member takes what they hold and what really lies there, reserved or not', () => {
    const reserved = {objectCustomer: -1, objectOwn: 3, reservedOwn: 3};
    // Nothing is free of the owner's 3, as all are reserved, but this crew holds 5 and may take
    // them. It can't take more than lie there, so 4 − 3 = 1 is short.
    expect(allocateGiven(reserved, {customer: 2, own: 5}, 4)).toEqual({
      customer: 0,
      objectOwn: 3,
      warehouse: 0,
      short: 1,
    });
  });

  it('by a crew member takes what has turned out to be the customer’s, but no other crew’s', () => {
    const turned = {objectCustomer: 20, objectOwn: 1, reservedCustomer: 15, reservedOwn: 12};
    // The crew holds 12 of the owner's, of which 1 lies there. Of the customer's 20 others hold
    // 15, which leaves 5, and 12 − 5 − 1 = 6 is short.
    expect(allocateGiven(turned, {customer: 0, own: 12}, 12)).toEqual({
      customer: 5,
      objectOwn: 1,
      warehouse: 0,
      short: 6,
    });
  });

  it('is split without loss and within what is free', () => {
    fc.assert(
      fc.property(places, asked, (stock, qty) => {
        const free = freeOnObject(stock);
        const whole = allocateWriteoff(stock, qty);
        const onObject = allocateObjectOnly(stock, qty);
        const given = allocateGiven(stock, {customer: 1, own: 2}, qty);
        // Rounded before comparing, since sums of decimal fractions can miss the exact value by a
        // tiny amount.
        expect(roundQty(whole.customer + whole.objectOwn + whole.warehouse)).toBe(qty);
        expect(roundQty(given.customer + given.objectOwn + given.short)).toBe(qty);
        // Both divide the object's stock alike; what one takes from the warehouse the other
        // reports as short.
        expect(onObject).toEqual({...whole, warehouse: 0, short: whole.warehouse});
        expect(whole.customer).toBeLessThanOrEqual(free.customer);
        expect(whole.objectOwn).toBeLessThanOrEqual(free.own);
        const parts = [whole.customer, whole.objectOwn, whole.warehouse];
        expect(Math.min(...parts, given.customer, given.objectOwn, given.short)).not.toBeLessThan(
          0,
        );
      }),
    );
  });
});

test('a move carries no more than there is', () => {
  expect(() => checkMove(2.5, 2.5)).not.toThrow();
  // An excess far below a thousandth passes as a rounding error, while 2.501 in the next line is a
  // real one.
  expect(() => checkMove(2.5, 2.5000000001)).not.toThrow();
  expect(() => checkMove(2.5, 2.501)).toThrow(new RangeError('Переместить можно не больше 2.5'));
  // A negative stock is named as 0 in the message, so nobody reads that at most −3 can be moved.
  expect(() => checkMove(-3, 0.001)).toThrow(new RangeError('Переместить можно не больше 0'));
});

// NaN needs its own case: it is neither above nor below zero, so a bare test for `qty <= 0` would
// let it through.
test.each([0, -1, NaN])('a quantity of %d is refused', qty => {
  const refusal = new RangeError(`Количество списания должно быть > 0, получено ${qty}`);
  expect(() => allocateWriteoff(place, qty)).toThrow(refusal);
  // The refusal doesn't depend on whether the object's stock may be used.
  expect(() => allocateWriteoff(place, qty, false)).toThrow(refusal);
  expect(() => allocateObjectOnly(place, qty)).toThrow(refusal);
  expect(() => allocateGiven(place, {customer: 1, own: 1}, qty)).toThrow(refusal);
  expect(() => checkMove(5, qty)).toThrow(
    new RangeError(`Количество перемещения должно быть > 0, получено ${qty}`),
  );
});
