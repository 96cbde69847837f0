/*
 * Checks as a table of cases how the kind of a failure, its duration, the number of tries and the
 * network decide whether a piece is asked for again, left out, or ends the reading.
 */
import {expect, test} from 'vitest';
import {KeloError} from '#/server/errors';
import {afterFailure} from './after-failure';

test.each([
  {kind: 'invalid_output', next: 'again'},
  {kind: 'invalid_output', tries: 2, next: 'leave'},
  {kind: 'server', tookMs: 170_000, next: 'leave'},
  {kind: 'rejected', next: 'leave'},
  {kind: 'network', next: 'again'},
  {kind: 'network', tries: 2, next: 'stop'},
  {kind: 'network', tookMs: 180_000, next: 'stop'},
  {kind: 'network', online: false, next: 'stop'},
  {kind: 'quota', next: 'stop'},
] as const)('%o', ({kind, next, ...more}) => {
  // A case names only what it changes: the last spread overrides a quick first try online.
  const {tries, tookMs, online} = {tries: 1, tookMs: 900, online: true, ...more};
  expect(afterFailure(new KeloError(kind, ''), {tries, tookMs}, online)).toBe(next);
});
