/*
 * Checks the form's functions on typed strings alone, without a database. Prices are typed in
 * roubles with a comma and expected in kopecks, so '45,50' becomes 4550. Reading is strict for
 * booking, where one unfinished line makes the whole result null, and lenient for the total, which
 * adds up what can be read.
 */
import {describe, expect, it, test} from 'vitest';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {
  isGone,
  canSplit,
  customerOff,
  purchaseInput,
  lackingIn,
  purchaseLines,
  purchaseTotal,
  withMaterial,
  withNewLine,
  withoutReturned,
} from './purchase-form';

/**
 * Each line gets key 0, so the cases that tell lines apart by key spread their own over it.
 */
const line = (qty: string, price: string, material_id: string | null = 'cable') => ({
  key: 0,
  material_id,
  qty,
  price,
});

// `booked` is null where the line can't be booked, and the total is judged apart from that:
// without a material, 2 at 100 still adds 20000. The barcode books as a line, but 4601234567890 ×
// 9000000 outgrows what a total can hold, so that total is null.
test.each<[string, ReturnType<typeof line>, booked: [number, number] | null, total: number | null]>(
  [
    ['a plain line', line('10', '45,50'), [10, 4550], 45500],
    ['a sum that was not worked out yet', line('12+8', '100'), [20, 10000], 200000],
    ['thousandths, as they are booked', line('1,0004', '1000'), [1, 100000], 100000],
    ['a gift', line('2', '0'), [2, 0], 0],
    ['a price below zero, for the ledger to refuse', line('2', '-1'), [2, -100], -200],
    ['no price', line('2', ''), null, 0],
    ['a price with a third decimal', line('2', '1,005'), null, 0],
    ['no quantity', line('', '100'), null, 0],
    ['nothing at all', line('0', '100'), null, 0],
    ['half a number', line('12,5,0', '100'), null, 0],
    ['no material', line('2', '100', null), null, 20000],
    ['a barcode for a quantity', line('4601234567890', '90000'), [4601234567890, 9000000], null],
  ],
)('reads %s', (_, typed, booked, total) => {
  const [qty, price] = booked ?? [];
  expect(purchaseLines([typed], false)).toEqual(booked && [{material_id: 'cable', qty, price}]);
  expect(purchaseTotal([typed], false)).toBe(total);
});

it.each([
  ['', '', 'Впишите количество: «Кабель».'],
  ['5', '', 'Впишите цену: «Кабель».'],
  ['5', '0', null],
])('says what a line of %j at %j still lacks', (qty, price, lacking) => {
  // The first line is as empty as can be, yet is passed over: without a material there is no name
  // to put in the message. Quantity is asked for before price, and a typed 0 counts as a price.
  const lines = [line('', '', null), line(qty, price)];
  expect(lackingIn(lines, false, [{id: 'cable', name: 'Кабель'}])).toBe(lacking);
});

it('counts what the customer brought for nothing, whatever its price says', () => {
  // «дорого» can't be read as a price and would make the result null if the customer's switch
  // didn't put 0 in its place.
  const lines = [line('2', '100'), line('3', 'дорого')];
  expect(purchaseLines(lines, true)).toEqual([
    {material_id: 'cable', qty: 2, price: 0},
    {material_id: 'cable', qty: 3, price: 0},
  ]);
  expect(purchaseTotal(lines, true)).toBe(0);
});

it('needs every line to be whole, and adds an empty one with a key of its own', () => {
  const lines = withNewLine([{...line('2', '100'), key: 4}]);
  expect(new Set(lines.map(({key}) => key)).size).toBe(2);
  // The added line has no material and no quantity, so nothing can be booked, while the total
  // counts it as 0 and stays at 2 × 10000.
  expect(purchaseLines(lines, false)).toBeNull();
  expect(purchaseTotal(lines, false)).toBe(20000);
});

test.each<[string, qtys: string[], left: number[] | null]>([
  ['one line', ['0', '2', '3'], [2, 3]],
  ['nothing', ['1', '2'], [1, 2]],
  ['all of it, which is a deletion', ['0', '0'], null],
  ['what is not counted yet', ['', '2'], null],
])('a corrected purchase is saved without what went back to the shop: %s', (_, qtys, left) => {
  // An empty quantity isn't zero: that line stays in and then blocks booking. Where all are zero,
  // the lines come back unchanged, and purchaseLines refuses them for their quantity.
  const lines = qtys.map((qty, key) => ({...line(qty, '100'), key}));
  const saved = purchaseLines(withoutReturned(lines), false);
  expect(saved && saved.map(({qty}) => qty)).toEqual(left);
});

test('a card of which another line has some left isn’t called gone', () => {
  const lines = [line('0', '500'), line('3', '450'), line('0', '90', 'tape')];
  const left = withoutReturned(lines);
  // Cable loses its line at 500 but keeps 3 at 450; glue was never among the lines, so it can't be
  // gone either.
  expect(['cable', 'tape', 'glue'].filter(id => isGone(id, lines, left))).toEqual(['tape']);
});

test.each<[string, materials: (string | null)[], asking: number | null, filled: string[]]>([
  ['the line that asked, whatever it had', ['cable', 'box'], 0, ['new', 'box']],
  ['the first free line', ['cable', null], null, ['cable', 'new']],
  ['a line of its own', ['cable'], null, ['cable', 'new']],
  ['a free line when the one that asked is gone', ['cable', null], 7, ['cable', 'new']],
])('puts a material that was made for the form into %s', (_, materials, asking, filled) => {
  // `asking` is a key and not a position. The two are equal here, and 7 matches no line, so the
  // first free one is filled.
  const lines = materials.map((id, key) => ({...line('1', '', id), key}));
  expect(withMaterial(lines, 'new', asking).map(({material_id}) => material_id)).toEqual(filled);
});

it('fills in the average price where none stands, once the customer has not brought it', () => {
  const materials = [
    {id: 'cable', avg_price: 4550},
    {id: 'box', avg_price: 0},
  ];
  // A typed 0 counts as no price and is filled like an empty one, 12 stays, and an average of 0
  // leaves the box empty.
  const lines = [line('1', ''), line('1', '0'), line('1', '12'), line('1', '', 'box')];
  expect(customerOff(lines, materials).map(({price}) => price)).toEqual(['45,5', '45,5', '12', '']);
  // Four printed amounts for four lines are matched by position. Each quantity is 1, so 10000
  // kopecks give '100'; the amount of 0 falls back to the average of 4550, and the box now gets
  // '600' without having an average.
  const items = [100_00, 0, 0, 600_00].map(amount => receiptItem({amount}));
  const read = customerOff(lines, materials, JSON.stringify({...RECEIPT, items}));
  expect(read.map(({price}) => price)).toEqual(['100', '45,5', '12', '600']);
});

describe('what is handed to the ledger', () => {
  const entry = {
    place: 'house',
    supplier: ' ИП Петров ',
    lines: [],
    photos: [],
    fromCustomer: false,
    noDocument: true,
  };
  // Where both objects have `fromCustomer`, the value from this one goes into the input.
  const read = {items: [], docDate: '2026-03-10', fromCustomer: false};

  it('marks a missing receipt only while there is no photo of one', () => {
    expect(purchaseInput(entry, read).no_document).toBe(true);
    expect(purchaseInput({...entry, photos: ['a.jpg']}, read).no_document).toBe(false);
  });

  it('keeps the customer’s material apart as the form shows it, not as its switch was left', () => {
    const input = purchaseInput({...entry, fromCustomer: true}, read);
    expect(input.is_customer_supplied).toBe(false);
  });
});

it('splits off some of the lines, never none or all, and only to a chosen place', () => {
  const items = [{id: 'a'}, {id: 'b'}];
  // An undefined place means that none was chosen yet, while null is the warehouse and a valid
  // choice.
  const can = (marked: string[], place?: string | null) => canSplit(new Set(marked), items, place);
  expect(can(['a'], null)).toBe(true);
  expect(can(['a'], 'house')).toBe(true);
  expect(can(['a'])).toBe(false);
  expect(can([], null)).toBe(false);
  expect(can(['a', 'b'], null)).toBe(false);
});
