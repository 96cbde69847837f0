/*
 * Checks what happens to typed prices and quantities when a bill's lines are made anew from the
 * records. Each case builds earlier lines and fresh ones, passes them to `carryAdjustments`, and
 * compares what is billed. Several then give both the earlier and the carried lines to
 * `droppedEdits`, which must name just the edits that no longer hold in full. Results are also fed
 * back in as the earlier lines, since a second pass must change nothing.
 */
import {describe, expect, it} from 'vitest';
import {extraLine, factLines} from './report-lines';
import type {ReportLine} from './report-lines';
import {applySectionMarkup, overrideLinePrice} from './report-lines-markup';
import type {DroppedEdit} from './report-lines-typed';
import {carryAdjustments, droppedEdits} from './report-lines-typed';

/**
 * `more` is laid over the finished line and nothing is worked out again: with `price_fact: 40000`
 * the billed price is still 35000, and with `qty_billed: 0` the recorded quantity stays.
 */
function sockets(qty: number, more: Partial<ReportLine> = {}): ReportLine {
  const [line] = factLines([{name: 'Розетка', unit: 'шт', qty, price: 35000}]);
  return {...line!, ...more};
}

function billedAs(qty: number, price: number) {
  return {qty_billed: qty, price_billed: price};
}

describe('carryAdjustments', () => {
  // A markup sets no `price_overridden`, so its price isn't carried over and has to be applied
  // again afterwards. The quantity 2 was billed as recorded, so it doesn't hold back the 5.
  it('bills work recorded since, marked up or not', () => {
    const [marked] = applySectionMarkup([sockets(2)], 'work', 10);
    expect(carryAdjustments([sockets(5)], [marked!])).toEqual([sockets(5)]);
  });

  // Columns: recorded and typed quantity, the new record, what is then billed, and the edit
  // reported. Growth is added to the typed number: 100 + 247 − 97 = 250. Below the old record the
  // smaller number counts, min(90, 80) = 80, unless the typed one was rounded up: then the surplus
  // of 3 stays, and 10 gives 13.
  it.each<[string, number, number, number, number, Pick<DroppedEdit, 'qty' | 'now'> | null]>([
    ['nothing happens', 97, 100, 97, 100, null],
    ['more is done after it was rounded up', 97, 100, 247, 250, {qty: 100, now: 250}],
    ['more is done after it was taken off', 4, 0, 6, 2, {qty: 0, now: 2}],
    ['more is done after a part was left out', 10.1, 8, 12.2, 10.1, {qty: 8, now: 10.1}],
    ['the record is corrected to it', 97, 100, 100, 100, null],
    ['the record is corrected down to it', 100, 10, 10, 10, null],
    ['the record is corrected to less', 100, 90, 80, 80, {qty: 90}],
    ['the record is corrected to less, but not below it', 100, 8, 10, 8, null],
    ['a record that was rounded up is corrected to less', 97, 100, 10, 13, {qty: 100, now: 13}],
    ['a record that was taken off is corrected to less', 100, 0, 10, 0, null],
  ])(
    'keeps a typed quantity for what was there then: %s',
    (_, recorded, typed, now, billed, told) => {
      const before = [sockets(recorded, {qty_billed: typed, is_adjusted: true})];
      const carried = carryAdjustments([sockets(now)], before);
      expect(carried).toMatchObject([billedAs(billed, 35000)]);
      const named = {name: 'Розетка', unit: 'шт'};
      expect(droppedEdits(before, carried)).toEqual(told ? [{...named, ...told}] : []);
      // A draft is stored and made anew again and again.
      expect(carryAdjustments([sockets(now)], carried)).toEqual(carried);
    },
  );

  // The last number is what `droppedEdits` must report as back in the bill. What was left out is
  // used up line by line, in the order of the fresh lines. In the first case 6 were left out: the
  // kitchen's 2 are covered, the remaining 4 come off the 7, and 3 are billed. A new room beside
  // lines that all kept their own places gets nothing taken off.
  it.each<[string, ReportLine[], ReportLine[], number[], number?]>([
    [
      'the report is split by rooms, and more is done',
      [sockets(6, {qty_billed: 0})],
      [sockets(2, {zone: 'Кухня'}), sockets(7, {zone: 'Зал'})],
      [0, 3],
      3,
    ],
    [
      'its cost is corrected for a part',
      [sockets(20, {qty_billed: 0})],
      [sockets(10), sockets(15, {price_fact: 40000})],
      [0, 5],
      5,
    ],
    [
      'a part turns out to be of the other cost',
      [sockets(10, {qty_billed: 0}), sockets(10, {price_fact: 40000, qty_billed: 0})],
      [sockets(5), sockets(15, {price_fact: 40000})],
      [0, 0],
    ],
    [
      'a part was left out, and what it was used at costs the same by now',
      [sockets(5, {qty_billed: 0}), sockets(10, {price_fact: 40000, qty_billed: 4})],
      [sockets(15)],
      [4],
    ],
    [
      'a part was left out, and its cost is corrected for some',
      [sockets(10, {qty_billed: 8})],
      [sockets(5), sockets(5, {price_fact: 40000})],
      [5, 3],
    ],
    [
      'a new room comes beside one that is billed',
      [sockets(4, {zone: 'Кухня', qty_billed: 0}), sockets(6, {zone: 'Зал'})],
      [4, 6, 8].map((qty, i) => sockets(qty, {zone: ['Кухня', 'Зал', 'Холл'][i]})),
      [0, 6, 8],
      8,
    ],
    [
      'the rooms are put together',
      [sockets(4, {zone: 'Кухня', qty_billed: 0}), sockets(6, {zone: 'Зал'})],
      [sockets(10)],
      [6],
    ],
  ])('leaves out just what was taken off when %s', (_, before, fresh, billed, more) => {
    const carried = carryAdjustments(fresh, before);
    expect(carried.map(line => line.qty_billed)).toEqual(billed);
    // A set, because two earlier lines of one work may each report the same amount. An edit
    // reported without `now` would fail here as well.
    expect(new Set(droppedEdits(before, carried).map(({now}) => now))).toEqual(
      new Set(more ? [more] : []),
    );
    expect(carryAdjustments(fresh, carried).map(line => line.qty_billed)).toEqual(billed);
  });

  // The flag makes a price typed, not its difference from the fact price; without it the later 10
  // % would apply.
  it('keeps a price typed at the fact price, which holds the markup off', () => {
    const typed = overrideLinePrice(sockets(2), 35000);
    const rebuilt = carryAdjustments([sockets(2)], [typed]);
    expect(applySectionMarkup(rebuilt, 'work', 10)).toMatchObject([billedAs(2, 35000)]);
  });

  // The delivery has no recorded quantity, so it is kept and put after the fresh lines, though it
  // came before them. The lamp was recorded once and has no successor, so its typed price goes
  // with it.
  it('drops changes of lines that the ledger no longer has, and keeps lines it never had', () => {
    const typed = overrideLinePrice(sockets(2, {name: 'Лампа'}), 50000);
    const delivery = extraLine('Доставка', 'усл', 1, 5000);
    expect(carryAdjustments([sockets(2)], [delivery, typed])).toEqual([sockets(2), delivery]);
  });

  // Lines are paired by the most exact mark that occurs equally often on both sides. Where the
  // counts differ, as when one zone becomes two, the new lines take the price only because all the
  // earlier ones agree on it.
  it.each<[string, (string | undefined)[], (string | undefined)[], number[]]>([
    ['the zone is spelled otherwise', ['Кухня'], ['КУХНЯ'], [50000]],
    ['the work got a zone', [undefined], ['Кухня'], [50000]],
    ['the work got two zones', [undefined], ['Кухня', 'Зал'], [50000, 50000]],
    ['the report lost its zones', ['Кухня'], [undefined], [50000]],
    ['the zone was renamed', ['Санузел, 2-й этаж'], ['Санузел'], [50000]],
    ['one zone became two others', ['Кухня'], ['Зал', 'Холл'], [50000, 50000]],
    ['two zones became another', ['Кухня', 'Зал'], ['Холл'], [50000]],
    ['one of two zones was renamed', ['Кухня', 'Зал'], ['Зал', 'Холл'], [50000, 50000]],
    ['more work without a zone came', ['Кухня'], ['Кухня', undefined], [50000, 50000]],
  ])('passes a typed price on when %s: %j → %j', (_, before, after, prices) => {
    const stored = before.map(zone => overrideLinePrice(sockets(2, {zone}), 50000));
    const fresh = after.map(zone => sockets(2, {zone}));
    expect(carryAdjustments(fresh, stored).map(line => line.price_billed)).toEqual(prices);
  });

  // The 6 taken off cover the 2 and the 4 exactly. The third line has its own predecessor, so
  // nothing comes off its 3.
  it('leaves work out that was taken off when it is split, and bills what came with its room', () => {
    const added = sockets(3, {zone: 'Зал'});
    const fresh = [sockets(2, {zone: 'Кухня'}), sockets(4, {zone: 'Без зоны'}), added];
    const carried = carryAdjustments(fresh, [sockets(6, {qty_billed: 0}), added]);
    expect(carried.map(line => line.qty_billed)).toEqual([0, 0, 3]);
  });

  it('tells of a typed quantity that is gone, though another room has just as much', () => {
    const typed = [sockets(4, {qty_billed: 3})];
    const told = (fresh: ReportLine[]) =>
      droppedEdits(typed, carryAdjustments(fresh, typed)).map(({qty}) => qty);
    // One of the 4 was left out, so the kitchen bills 4 of its 5. The other room's 3 is simply its
    // record, not the typed 3, so the edit counts as lost.
    expect(told([sockets(5, {zone: 'Кухня'}), sockets(3, {zone: 'Зал'})])).toEqual([3]);
    expect(told([sockets(3)])).toEqual([]);
  });

  // Two earlier lines can't be paired with one, and their prices disagree (one typed, one not), so
  // the new line follows the record.
  it('does not guess which of two zones a change belongs to', () => {
    const stored = [
      overrideLinePrice(sockets(2, {zone: 'Кухня'}), 50000),
      sockets(1, {zone: 'Зал'}),
    ];
    expect(carryAdjustments([sockets(3)], stored)).toEqual([sockets(3)]);
  });

  it('takes only one of two equal drills out of the bill, and no new one with the only one', () => {
    const drill = sockets(1, {kind: 'material', stock: true, is_adjusted: true});
    const stored = [{...drill, qty_billed: 0}, drill];
    const billed = (lines: ReportLine[]) => lines.map(line => line.qty_billed);
    // Equal counts are paired by order, so the first drill stays out. The copy is needed because
    // pairs are kept by object: the same object twice would count as one line.
    expect(billed(carryAdjustments([drill, {...drill}], stored))).toEqual([0, 1]);
    // One earlier line can't be paired with two. Its left-out quantity of 1 is used up by the
    // first drill, and the second is billed.
    expect(billed(carryAdjustments([drill, {...drill}], stored.slice(0, 1)))).toEqual([0, 1]);
  });

  // With a `source_id` the name plays no part in the match: the renamed line keeps its 50000, and
  // the namesake with another id gets nothing.
  it('keeps apart what shares a name, and follows what is renamed', () => {
    const [old, other] = [sockets(2, {source_id: 'a'}), sockets(2, {source_id: 'b'})];
    const typed = overrideLinePrice(old, 50000);
    const renamed = {...old, name: 'Розетка двойная'};
    expect(carryAdjustments([other, renamed], [typed])).toMatchObject([
      billedAs(2, 35000),
      billedAs(2, 50000),
    ]);
  });
});
