import {DomainError} from '#/db/domain-error';
import type {Money, Quantity} from '#/domain';
import {nearestKopeck} from '#/domain';
import {MAX_AMOUNT, totalToStore} from '#/ledger/limits';
import {Refusal} from '../frame/refusal';

// A waiting request follows the rates of today, so that its worth can outgrow what was checked when it
// came. No list may fail over that: such a figure stands at its limit, and the request can't be accepted.

export function lineWorth(qty: Quantity, price: Money): Money {
  return upTo(MAX_AMOUNT, nearestKopeck(qty * price));
}

export function requestWorth(amounts: readonly (Money | null)[]): Money {
  return upTo(MAX_AMOUNT, added(amounts));
}

/** Of any number of requests, reports or payouts. */
export function accountSum(amounts: readonly Money[]): Money {
  return upTo(Number.MAX_SAFE_INTEGER, added(amounts));
}

/** Refuses what a phone could not enter into its books. */
export function checkWorth(lines: readonly {qty: Quantity; price: Money}[]): void {
  try {
    totalToStore(lines);
  } catch (error) {
    throw error instanceof DomainError ? new Refusal(422, error.message) : error;
  }
}

function added(amounts: readonly (Money | null)[]): Money {
  return amounts.reduce<Money>((sum, amount) => sum + (amount ?? 0), 0);
}

function upTo(limit: Money, amount: Money): Money {
  return Math.min(amount, limit);
}
