/*
 * Checks the arithmetic of a stock balance: purchases move the average price of the owner's part,
 * the customer's part stays free, and a write-off can be reversed. Worked examples pin the
 * rounding, while random balances test the rules that must hold for whatever was bought or written
 * off.
 */
import fc from 'fast-check';
import {describe, expect, it, test} from 'vitest';
import {applyIncoming, incomingCustomer, incomingOwn, returnWriteoff, writeoffSplit} from './stock';
import type {StockBalance} from './stock';

const stock = (qty: number, customerQty: number, avgPrice: number): StockBalance => ({
  qty,
  customerQty,
  avgPrice,
});

/**
 * Whole thousandths divided down, so that no generated quantity is finer than the rounding keeps.
 */
const thousandths = fc.integer({min: 1, max: 10_000_000}).map(value => value / 1000);
const price = fc.integer({min: 0, max: 100_000_00});

describe('incoming', () => {
  // The average is rounded to a whole number: 3 at 100 and 1 at 101 give 100.25, so 100, while 1
  // and 1 give 100.5, so 101. With zero or negative stock there is nothing to average, and the
  // paid price is taken as it is.
  it.each([
    [10, 100, 5, 130, 15, 110],
    [3, 100, 1, 101, 4, 100],
    [1, 100, 1, 101, 2, 101],
    [-2, 100, 5, 130, 3, 130],
    [0, 100, 5, 130, 5, 130],
  ])('%d at %d and %d at %d make %d at %d', (qty, avgPrice, incoming, paid, nextQty, nextAvg) => {
    expect(applyIncoming({qty, avgPrice}, incoming, paid)).toEqual({
      qty: nextQty,
      avgPrice: nextAvg,
    });
  });

  it('never takes the average out of the range of the prices paid', () => {
    const purchases = fc.array(fc.tuple(thousandths, price), {minLength: 1, maxLength: 20});
    fc.assert(
      fc.property(purchases, fc.nat(1000), (bought, customerQty) => {
        // All of the stock is the customer's at first, so the starting price of 0 must not pull
        // the average down.
        let balance = stock(customerQty, customerQty, 0);
        for (const [qty, paid] of bought) balance = incomingOwn(balance, qty, paid);
        const prices = bought.map(([, paid]) => paid);
        expect(balance.avgPrice).toBeGreaterThanOrEqual(Math.min(...prices));
        expect(balance.avgPrice).toBeLessThanOrEqual(Math.max(...prices));
      }),
    );
  });

  it('leaves the customer’s part out of the price', () => {
    // The owner has 12 - 4 = 8, hence (8 × 100 + 4 × 120) / 12 = 106.67, rounded to 107.
    expect(incomingOwn(stock(12, 4, 100), 4, 120)).toEqual(stock(16, 4, 107));
    expect(incomingOwn(stock(4, 4, 100), 1, 250)).toEqual(stock(5, 4, 250));
    expect(incomingCustomer(stock(1, 0, 100), 0.1)).toEqual(stock(1.1, 0.1, 100));
  });
});

describe('write-off', () => {
  // Each case writes off 5. With 3 of the customer's, only 2 are paid for: 2 × 150 = 300. A
  // shortage takes the total below zero, and a negative customer's part is left as it was.
  it.each([
    ['the customer’s part first, free of charge', stock(10, 3, 150), 3, 2, 300, stock(5, 0, 150)],
    ['more than there is', stock(2, 0, 150), 0, 5, 750, stock(-3, 0, 150)],
    ['nothing from a negative customer’s part', stock(9, -1, 150), 0, 5, 750, stock(4, -1, 150)],
  ])('takes %s', (_, before, customerQty, ownQty, cost, next) => {
    expect(writeoffSplit(before, 5)).toEqual({customerQty, ownQty, cost, next});
  });

  it('is undone without a trace', () => {
    const balances = fc.record({
      qty: fc.integer({min: -5000, max: 5_000_000}).map(value => value / 1000),
      customerQty: fc.nat(5000).map(value => value / 1000),
      avgPrice: price,
    });
    fc.assert(
      fc.property(balances, thousandths, (before, qty) => {
        // The return can't work out the customer's share from the balance after the write-off, so
        // the split's own figure has to be passed on.
        const {customerQty, next} = writeoffSplit(before, qty);
        expect(returnWriteoff(next, qty, customerQty)).toEqual(before);
      }),
    );
  });
});

// NaN is among them since it would otherwise spread through every later sum.
test.each([0, -1, NaN])('a quantity of %d is refused', qty => {
  const balance = stock(10, 5, 100);
  const refusal = (text: string) => new RangeError(`${text} должно быть > 0, получено ${qty}`);
  expect(() => applyIncoming(balance, qty, 1)).toThrow(refusal('Количество прихода'));
  expect(() => incomingOwn(balance, qty, 1)).toThrow(refusal('Количество прихода'));
  expect(() => incomingCustomer(balance, qty)).toThrow(refusal('Количество прихода'));
  expect(() => writeoffSplit(balance, qty)).toThrow(refusal('Количество списания'));
});
