/*
 * Checks that a send time written into a line's id reads back to the minute, and gives null where
 * it can't be a sending.
 */
import {expect, test} from 'vitest';
import {tellFirstSent, toldFirstSent} from './first-sent';

const ID = '0000abcd-ef01-7234-9567-89abcdef0123';
const bill = {to: '2026-05-04', sentAt: '2026-06-13T18:20:30.000Z'};

// Where the third value is undefined, `told` defaults to `at`; null doesn't trigger that default.
test.each([
  ['days before the present version', '2026-05-04T17:05:40.000Z', '2026-05-04T17:05:00.000Z'],
  ['with the present version', bill.sentAt, '2026-06-13T18:20:00.000Z'],
  ['in the east, where its last day has begun', '2026-05-03T20:00:00.000Z', undefined],
  ['before its last day', '2026-05-02T20:00:00.000Z', null],
])('a line tells that its bill went out %s', (_, at, told = at) => {
  const id = tellFirstSent(ID, at);
  expect(id).toMatch(/^0000abcd-ef01-7[\da-f]{3}-9[\da-f]{3}-89abcdef0123$/);
  expect(toldFirstSent(id, bill)).toBe(told);
});

test('a line of an earlier release tells nothing', () => {
  // The id's own digits, 234567 in hex, read as a minute some twenty years before `sentAt`, long
  // before `to`.
  expect(toldFirstSent(ID, bill)).toBeNull();
});
