/*
 * Checks when a line added in the editor joins an existing one and when it is appended. The
 * `numbered` callback gives uid 9, so a result with uid 1 shows that the old line was kept.
 */
import {expect, it} from 'vitest';
import {extraLine, factLines} from './report-lines';
import type {ReportLine} from './report-lines';
import {mergeAddedLine} from './report-lines-merge';

function sockets(qty: number, more: Partial<ReportLine> = {}): ReportLine {
  const [line] = factLines([{name: 'Розетка', unit: 'шт', qty, price: 35000}]);
  return {...line!, ...more};
}

const numbered = (line: ReportLine) => ({...line, uid: 9});

// The billed price is no part of the match, so 40000 stays although the added line says 35000. The
// sum needs rounding: 1.1 + 2.2 is 3.3000000000000004 in floating point.
it('joins more of the same work to its line, at the price already billed', () => {
  const line = {...sockets(1.1, {output_ids: ['a'], price_billed: 40000}), uid: 1};
  const merged = mergeAddedLine([line], sockets(2.2, {output_ids: ['b']}), numbered);
  expect(merged).toEqual([
    {
      ...line,
      qty_fact: 3.3,
      qty_billed: 3.3,
      output_ids: ['a', 'b'],
      writeoff_ids: [],
      is_adjusted: true,
    },
  ]);
});

it('remembers the write-offs of both, so that all can go back to the stock', () => {
  const lamp = sockets(1, {kind: 'material', stock: true});
  const merged = mergeAddedLine(
    [{...lamp, writeoff_ids: ['a'], uid: 1}],
    {...lamp, writeoff_ids: ['b']},
    numbered,
  );
  expect(merged).toMatchObject([{qty_fact: 2, writeoff_ids: ['a', 'b'], is_adjusted: false}]);
});

it('appends what the ledger lines do not hold', () => {
  const line = {...sockets(1), uid: 1};
  const dearer = sockets(1, {price_fact: 40000});
  expect(mergeAddedLine([line], dearer, numbered)).toEqual([line, {...dearer, uid: 9}]);

  // Equal extras stay two lines: their recorded quantity is 0, and only lines above 0 are joined.
  const delivery = extraLine('Доставка', 'усл', 1, 5000);
  expect(mergeAddedLine([{...delivery, uid: 1}], delivery, numbered)).toHaveLength(2);
});
