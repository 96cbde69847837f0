import {describe, expect, it, test} from 'vitest';
import {
  canSplit,
  customerOff,
  freeDoubts,
  purchaseInput,
  purchaseLines,
  purchaseTotal,
  slipDoubts,
  withMaterial,
  withNewLine,
} from './purchase-form';

const line = (qty: string, price: string, material_id: string | null = 'cable') => ({
  key: 0,
  material_id,
  qty,
  price,
});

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

it('counts what the customer brought for nothing, whatever its price says', () => {
  const lines = [line('2', '100'), line('3', 'дорого')];
  expect(purchaseLines(lines, true)).toEqual([
    {material_id: 'cable', qty: 2, price: 0},
    {material_id: 'cable', qty: 3, price: 0},
  ]);
  expect(purchaseTotal(lines, true)).toBe(0);
});

test.each<
  [string, prices: number[], before: [price: number, fromCustomer: boolean] | null, asked: string[]]
>([
  ['a price that was typed as 0', [0, 100], null, ['Кабель']],
  ['two of them', [0, 0], null, ['Кабель', 'Короб']],
  ['no price of 0', [100, 100], null, []],
  ['one that was 0 before', [0, 100], [0, false], []],
  ['one that had a price before', [0, 100], [100, false], ['Кабель']],
  ['what was the customer’s before', [0, 100], [0, true], ['Кабель']],
])('asks about what is bought for nothing: %s', (_, prices, before, asked) => {
  const cards = [
    {id: 'cable', name: 'Кабель'},
    {id: 'box', name: 'Короб'},
  ];
  const items = prices.map((price, at) => ({material_id: cards[at]!.id, qty: 1, price}));
  const edited = before && {
    purchase: {is_customer_supplied: before[1]},
    items: [{material_id: 'cable', price: before[0]}],
  };
  const doubts = freeDoubts(items, cards, edited).join();
  expect(cards.filter(({name}) => doubts.includes(`«${name}»`)).map(({name}) => name)).toEqual(
    asked,
  );
});

test.each<[string, price: number, {written?: string; before?: number}, isAsked: boolean]>([
  ['typed', 6900_00, {}, true],
  ['a usual one', 70_00, {}, false],
  ['of a coil that is asked about as such', 6900_00, {written: 'кг'}, false],
  ['counted in metres', 6900_00, {written: 'м'}, true],
  ['corrected', 6900_00, {before: 69_00}, true],
  ['that stood so before', 6900_00, {before: 6900_00}, false],
])(
  'asks about a price a hundred times the last one: %s',
  (_, price, {written, before}, isAsked) => {
    const cards = [{id: 'cable', name: 'Кабель', unit: 'м'}];
    const items = [{material_id: 'cable', qty: 1, price, written_unit: written}];
    const edited = before
      ? {purchase: {is_customer_supplied: false}, items: [{material_id: 'cable', price: before}]}
      : null;
    const doubts = slipDoubts(items, cards, edited, new Map([['cable', [68_00]]]));
    expect(doubts.map(doubt => doubt.replaceAll('\u00a0', ' '))).toEqual(
      isAsked ? ['«Кабель»: 6 900 ₽ за м, а раньше было 68 ₽.'] : [],
    );
  },
);

test.each<[string, number, written: string | undefined, paid: number[], isAsked: boolean]>([
  ['sacks', 3, undefined, [], true],
  ['the kilos of three sacks', 75, undefined, [], false],
  ['half a kilo', 0.5, undefined, [], false],
  ['kilos on the paper', 3, 'кг', [], false],
  ['what it has cost before', 3, undefined, [510_00], false],
])('asks about a first purchase of glue that may be %s', (_, qty, written_unit, paid, isAsked) => {
  const cards = [{id: 'glue', name: 'Клей плиточный 25 кг', unit: 'кг'}];
  const items = [{material_id: 'glue', qty, price: 500_00, written_unit}];
  const doubts = slipDoubts(items, cards, null, new Map([['glue', paid]]));
  expect(doubts.map(doubt => doubt.replaceAll('\u00a0', ' '))).toEqual(
    isAsked ? ['«Клей плиточный 25 кг»: 500 ₽ за кг. Если куплено 3 шт по 25 кг, это 75 кг.'] : [],
  );
});

test.each([
  ['Клемма WAGO (уп. 50 шт)', 1, 1],
  ['Клемма WAGO (уп. 50 шт)', 50, 0],
  ['Набор бит 10 шт', 1, 0],
])('a first purchase of «%s», %d of it, brings %d question', (name, qty, asked) => {
  const items = [{material_id: 'new', qty, price: 1450_00}];
  const doubts = slipDoubts(items, [{id: 'new', name, unit: 'шт'}], null, new Map());
  expect(doubts).toHaveLength(asked);
});

it('needs every line to be whole, and adds an empty one with a key of its own', () => {
  const lines = withNewLine([{...line('2', '100'), key: 4}]);
  expect(new Set(lines.map(({key}) => key)).size).toBe(2);
  expect(purchaseLines(lines, false)).toBeNull();
  expect(purchaseTotal(lines, false)).toBe(20000);
});

test.each<[string, materials: (string | null)[], asking: number | null, filled: string[]]>([
  ['the line that asked, whatever it had', ['cable', 'box'], 0, ['new', 'box']],
  ['the first free line', ['cable', null], null, ['cable', 'new']],
  ['a line of its own', ['cable'], null, ['cable', 'new']],
  ['a free line when the one that asked is gone', ['cable', null], 7, ['cable', 'new']],
])('puts a material that was made for the form into %s', (_, materials, asking, filled) => {
  const lines = materials.map((id, key) => ({...line('1', '', id), key}));
  expect(withMaterial(lines, 'new', asking).map(({material_id}) => material_id)).toEqual(filled);
});

it('fills in the average price where none stands, once the customer has not brought it', () => {
  const materials = [
    {id: 'cable', avg_price: 4550},
    {id: 'box', avg_price: 0},
  ];
  const lines = [line('1', ''), line('1', '0'), line('1', '12'), line('1', '', 'box')];
  expect(customerOff(lines, materials).map(({price}) => price)).toEqual(['45,5', '45,5', '12', '']);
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
  const can = (marked: string[], place?: string | null) => canSplit(new Set(marked), items, place);
  expect(can(['a'], null)).toBe(true);
  expect(can(['a'], 'house')).toBe(true);
  expect(can(['a'])).toBe(false);
  expect(can([], null)).toBe(false);
  expect(can(['a', 'b'], null)).toBe(false);
});
