import {expect, it} from 'vitest';
import type {GivenRow} from '#/server/formats/team/handovers';
import {nothingToTake} from './crew-material';

const row = (object_id: string, written_pending: number) =>
  ({object_id, written_pending, balance: 0}) as GivenRow;

it.each([
  ['no balances', null, 'нет полученного остатка'],
  [
    'a write-off that waits on another object',
    [row('house', 0), row('garage', 2)],
    'нет полученного остатка',
  ],
  ['a write-off that waits', [row('house', 2)], 'примите или отклоните'],
])('tells why nothing can be taken back: %s', (_, rows, reason) => {
  expect(nothingToTake(rows, 'house')).toContain(reason);
});
