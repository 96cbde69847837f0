/*
 * Checks how the output form orders, filters and prices its works and turns typed volumes into
 * lines to record. The functions are pure, so the cases need no database or setup. The fixtures
 * give price and default price different values, so an expected number shows which of the two was
 * taken. Volumes pass through as typed text, are read into lines or refused by name, and the
 * resulting lines are then priced, matched with saved ones and totalled.
 */
import {describe, expect, it, test} from 'vitest';
import type {PickedWorks, Volumes, WorkList, WorkRow} from './output-works';
import {
  onlyNew,
  fewWorks,
  listedPrice,
  mergedLines,
  orderOutputWorks,
  outputTotal,
  readVolumes,
  splitWorks,
  withSavedLines,
  workRows,
} from './output-works';

/**
 * The name defaults to the id, so tests can compare the names in `refused` with ids. The type id
 * gets a prefix because usage is counted by type, not by work.
 */
function line(id: string, name = id) {
  const prices = {price: 9000, default_price: 8000};
  return {object_work_id: id, work_type_id: `type-${id}`, name, unit: 'м' as const, ...prices};
}

function row(id: string, values: Partial<WorkRow> = {}): WorkRow {
  return {...line(id), removed: false, pending: false, pinned: false, ...values};
}

/**
 * With this list open state a work shows only for a reason of its own: it is pinned, picked or has
 * text in its volume field.
 */
const CLOSED: WorkList = {added: [], showAll: false, filter: ''};
const typedFor = (qty: Volumes, picked: string[] = []) => ({qty, picked});
const idsOf = (rows: readonly {object_work_id: string}[]) => rows.map(work => work.object_work_id);

describe('the list of works', () => {
  it('begins with the works of the record and ends with those just added, whatever is frequent', () => {
    // `old` gets place 0, `rare` and `often` 1, `new1` 2 and `new2` 3. `new1` is in both the set
    // and the added list: being added wins. The sort is stable, so `rare` stays ahead of `often`.
    const rows = ['rare', 'old', 'new2', 'often', 'new1'].map(id => line(id));
    const ordered = orderOutputWorks(rows, new Set(['old', 'new1']), ['new1', 'new2']);
    expect(idsOf(ordered)).toEqual(['old', 'rare', 'often', 'new1', 'new2']);
  });

  it('pins what the record holds, what is to join the price list and what was added', () => {
    // `saved` and `gone` are both recorded, and the usage count of 2 puts `saved` first. `moved`
    // comes in as removed but leaves with `removed: false`, since a pending work is about to join
    // the list. It is pinned without being recorded, so it sorts among the ordinary works.
    const rows = workRows(
      {
        price: [line('listed'), line('saved'), line('added')],
        removed: [{...line('gone'), removed: true}],
        pending: [{...line('moved'), removed: true}],
        recorded: new Set(['saved', 'gone']),
      },
      new Map([['type-saved', 2]]),
      ['added'],
    );
    expect(rows.map(({object_work_id: id, pinned, removed}) => [id, pinned, removed])).toEqual([
      ['saved', true, false],
      ['gone', true, true],
      ['moved', true, false],
      ['listed', false, false],
      ['added', true, false],
    ]);
  });

  // `showAll` with a filter adds matches to the wanted works and never takes any of those away.
  // The filter «аб» still lists «Штроба», which doesn't contain it, while the longer «штроба»
  // narrows the list. Without `showAll` the filter has no effect.
  test.each<[string, Partial<WorkList & PickedWorks>, string[]]>([
    ['only wanted works', {}, ['pinned', 'typed', 'space']],
    ['a work picked from the search', {picked: ['b']}, ['pinned', 'typed', 'space', 'b']],
    ['all works', {showAll: true, filter: 'аб'}, ['pinned', 'typed', 'space', 'a', 'b']],
    ['matches besides', {showAll: true, filter: 'штроба'}, ['pinned', 'typed', 'space', 'b']],
    ['no matches of a closed list', {filter: 'штроба'}, ['pinned', 'typed', 'space']],
  ])('shows %s of many', (_, {picked = [], ...list}, shown) => {
    // Five rows are one more than `fewWorks` lets through; with four, each row would be shown and
    // no case would test anything.
    const rows = [
      row('pinned', {pinned: true}),
      row('typed'),
      row('space'),
      row('a', {name: 'Кабель'}),
      row('b', {name: 'Штроба'}),
    ];
    // A lone space counts as typed and keeps its row in sight, while the empty string of `a`
    // doesn't.
    const works = splitWorks(
      rows,
      {qty: {typed: '5', space: ' ', a: ''}, picked},
      {...CLOSED, ...list},
    );
    expect(idsOf(works.shown)).toEqual(shown);
    // No row may fall out of both halves, or its volume couldn't be reached.
    expect(works.shown.length + works.hidden.length).toBe(5);
  });

  it('shows up to four works whole', () => {
    const four = ['a', 'b', 'c', 'd'].map(id => row(id));
    expect(splitWorks(four, {qty: {}, picked: []}, CLOSED).hidden).toEqual([]);
    expect([4, 5].map(fewWorks)).toEqual([true, false]);
  });
});

// The offer is `price`, or `default_price` when that is 0. It is compared with the form's own
// price, or with `price` where the form has none. So with a list price of 0 and 0 recorded, 8000
// is offered; with 8000 recorded, nothing is.
test.each<[string, Partial<WorkRow>, typed: number | undefined, offered: number | null]>([
  ['it has that already', {}, undefined, null],
  ['another price was recorded', {}, 7000, 9000],
  ['it had none when the object began', {price: 0}, undefined, 8000],
  ['it was recorded without one', {price: 0}, 0, 8000],
  ['its default price was taken', {price: 0}, 8000, null],
  ['it has none anywhere', {price: 0, default_price: 0}, undefined, null],
  ['it has left the price list', {price: 0, removed: true}, undefined, null],
])('the price of the list is offered for a work: %s', (_, prices, typed, offered) => {
  const work = row('a', prices);
  // A missing key and a recorded 0 are different cases, so undefined has to give an empty object.
  expect(listedPrice(work, typed === undefined ? {} : {a: typed})).toBe(offered);
});

describe('typed volumes', () => {
  // Zero, as in «0» or «8-8», is neither recorded nor refused for a work that wasn't picked.
  // «0,0004» rounds to 0 at three decimals though something was typed, so it is refused rather
  // than dropped.
  test.each<[string, number[], string[]]>([
    ['12,5', [12.5], []],
    ['12+8+15', [35], []],
    ['', [], []],
    ['0', [], []],
    ['8-8', [], []],
    ['12,5,0', [], ['a']],
    ['12+', [], ['a']],
    ['-5', [], ['a']],
    ['1,2346', [1.235], []],
    ['0,0004', [], ['a']],
  ])('«%s» is recorded or refused, and never lost', (typed, items, refused) => {
    // `gone` has no row, and volumes are read row by row, so its 7 shows up in neither result.
    // `worksOffList` finds such ids so that they can be given rows.
    const volumes = readVolumes([row('a')], typedFor({a: typed, gone: '7'}), {});
    expect(volumes.items.map(item => item.qty)).toEqual(items);
    expect(volumes.refused).toEqual(refused);
  });

  it('are missed for a work that was picked, and only there', () => {
    // `point` has no text and `zero` comes to 0; both are refused because they were picked.
    // `other` is just as empty but wasn't picked, so it is passed over.
    const rows = ['cable', 'point', 'zero', 'other'].map(id => row(id));
    const typed = typedFor({cable: '30', zero: '0'}, ['cable', 'point', 'zero']);
    const {items, refused} = readVolumes(rows, typed, {});
    expect(idsOf(items)).toEqual(['cable']);
    expect(refused).toEqual(['point', 'zero']);
  });

  it('cost what the record was saved at, or what the price list says', () => {
    // The recorded price of 0 must hold against the list's 9000, which is why the lookup uses `??`
    // and not `||`. The total is 2 × 0 + 0.5 × 9000 = 4500.
    const {items} = readVolumes([row('a'), row('b')], typedFor({a: '2', b: '0,5'}), {a: 0});
    expect(items.map(item => item.price)).toEqual([0, 9000]);
    expect(outputTotal(items)).toBe(4500);
  });

  it('come to no total when a phone number was typed', () => {
    // The volume itself is readable and stays among the items; only the sum, about 7 × 10^17, is
    // too large for an exact number.
    const {items} = readVolumes([row('a')], typedFor({a: '79161234567890'}), {});
    expect(items).toHaveLength(1);
    expect(outputTotal(items)).toBeNull();
  });
});

// The merged price is (10 × 35000 + 3 × 50000) / 13 = 38461.54, rounded to 38462. One line of 13
// at that price would come to 500006, so an unchanged work gets its two saved lines back and keeps
// 500000. At 14 the quantity differs, and one line of 14 × 38462 = 538468 remains.
test.each([
  [
    '13',
    [
      [10, 350_00],
      [3, 500_00],
    ],
    5000_00,
  ],
  ['14', [[14, 384_62]], 5384_68],
])('a work saved at two prices, with the volume «%s»', (typed, expected, total) => {
  const saved = [
    {object_work_id: 'a', qty: 10, price: 350_00},
    {object_work_id: 'a', qty: 3, price: 500_00},
  ];
  // The merged price is handed in as the form's own. With the row's 9000 instead, the item would
  // never match the saved lines.
  const {items} = readVolumes([row('a')], typedFor({a: typed}), {a: mergedLines(saved)[0]!.price});
  const lines = withSavedLines(items, saved);
  expect(lines.map(({qty, price}) => [qty, price])).toEqual(expected);
  expect(outputTotal(lines)).toBe(total);
});

test('a repeat that is left out leaves no work behind to be given a volume', () => {
  // `lamp` has 6 − 6 = 0 left and goes from both parts; still picked, it would be refused by
  // `readVolumes` for having no volume. `socket` keeps 5 − 4 = 1. `later` has no volume yet but
  // isn't recorded either, so it stays picked.
  const typed = {qty: {lamp: '6', socket: '5', point: '3'}, picked: ['lamp', 'point', 'later']};
  const again = new Map([
    ['lamp', 6],
    ['socket', 4],
  ]);
  expect(onlyNew(typed, again)).toEqual({
    qty: {socket: '1', point: '3'},
    picked: ['point', 'later'],
  });
});
