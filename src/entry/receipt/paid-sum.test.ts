/*
 * Checks how booked prices are made to add up to the money that was really paid, and when a
 * changed sum is worth a question. `makingSum` spreads a sum over lines in whole kopecks,
 * `atPaidSum` keeps the old cost when quantities are counted anew, and `sumDoubt` compares the
 * typed lines with those kept ones. The tests of doubts therefore pass the result of `atPaidSum`
 * along with the lines as typed.
 */
import {expect, it, test} from 'vitest';
import {lineAmount, roundQty, sumKopecks} from '#/domain';
import {atPaidSum, sumDoubt, makingSum} from './paid-sum';

// With screws and a bag the prices make 845 ₽, which is 4,90 ₽ too much. That is more than 1 % of
// the 5 ₽ bag, so the screws bear it: 835,10 ₽ over 1000 pieces is 490 at 83 kopecks and 510 at
// 84. The lamp does bear its one kopeck, being a single piece for which this is under 1 %.
test.each([
  ['whose prices make it', [[3, 33_00]], 99_00, [[3, 33_00]]],
  ['of three pieces', [[3, 33_33]], 100_00, [[2, 33_33], [1, 33_34]]],
  ['of one piece', [[1, 99_99]], 100_00, [[1, 100_00]]],
  ['of less than a piece', [[0.35, 900_00]], 314_99, [[0.35, 899_97]]],
  ['with a lamp', [[3, 33_33], [1, 50_00]], 150_00, [[3, 33_33], [1, 50_01]]],
  ['with screws and a bag', [[1000, 84], [1, 5_00]], 840_10, [[490, 83], [510, 84], [1, 5_00]]],
])('lines %s make what was paid', (_, lines, paid, booked) => {
  const priced = lines.map(([qty, price]) => ({qty: qty!, price: price!}));
  expect(makingSum(priced, paid).map(({qty, price}) => [qty, price])).toEqual(booked);
}); // prettier-ignore

it('makes any sum of any quantity, at prices that differ by a kopeck', () => {
  // A fixed seed makes the sequence repeat on each run, so a failing round can be found again. The
  // divisors give quantities with up to three decimals, and a paid sum of 0 can come up too, which
  // is why a price of 0 is allowed below.
  let seed = 7;
  const random = (to: number) => (seed = (seed * 48271) % 2147483647) % to;
  for (let round = 0; round < 20_000; round++) {
    const qty = roundQty((1 + random(300_000)) / [1, 10, 1000][random(3)]!);
    const paid = random(5_000_000);
    const booked = makingSum([{qty, price: Math.round(paid / qty)}], paid);
    expect(sumKopecks(booked.map(line => lineAmount(line.qty, line.price)))).toBe(paid);
    expect(roundQty(booked.reduce((sum, line) => sum + line.qty, 0))).toBe(qty);
    expect(booked.every(line => line.qty > 0 && line.price >= 0)).toBe(true);
  }
});

// Ten sacks at 620 ₽ cost 6200 ₽. Over 300 kg that is 20,666… ₽, so 100 kg are booked at 20,66 and
// 200 kg at 20,67. A typed price of 700 ₽ matches no old line, so that line keeps its own new sum.
test.each([
  ['sacks that were counted anew as kilos', {qty: 250, price: 620_00}, [[250, 24_80]]],
  [
    'a sum that no price makes',
    {qty: 300, price: 620_00},
    [
      [100, 20_66],
      [200, 20_67],
    ],
  ],
  ['another price', {qty: 10, price: 700_00}, [[10, 700_00]]],
])('a corrected purchase keeps what was paid: %s', (_, typed, lines) => {
  const before = [{material_id: 'glue', qty: 10, price: 620_00}];
  const kept = atPaidSum(before, [{material_id: 'glue', ...typed}]);
  expect(kept.map(({qty, price}) => [qty, price])).toEqual(lines);
});

// Both old lines have the same card and price, so each must be used up once it is paired, in
// order. Otherwise the second line would take the 620 ₽ of the first instead of its own 12 400 ₽,
// which over 40 pieces is 310 ₽.
test.each<[string, number, number[], number[][]]>([
  ['of one material', 20, [40], [[40, 310_00]]],
  ['beside sacks that are kilos now', 1, [30], [[10, 20_66], [20, 20_67]]],
])('a line %s keeps what was paid for it', (_, old, [now], counted) => {
  const before = [1, old].map(qty => ({material_id: 'glue', qty, price: 620_00}));
  const kept = atPaidSum(before, [before[0]!, {...before[1]!, qty: now!}]);
  expect(kept.map(({qty, price}) => [qty, price])).toEqual([[1, 620_00], ...counted]);
}); // prettier-ignore

test.each([
  ['three cans at the price of one litre', 18_500_00, {qty: 27, price: 1800_00}, [/^По чеку 18\s500\s₽, а теперь 50\s900\s₽/, 18_500_00, false]],
  ['a price above the paper', 18_500_00, {qty: 9, price: 2800_00}, [/^По чеку 18\s500\s₽, а теперь 27\s500\s₽/, null, false]],
  ['a can that went back', 18_500_00, {qty: 8, price: 1800_00}, [/^По чеку 18\s500\s₽, а теперь 16\s700\s₽/, 18_500_00, true]],
  ['another can that went back', 20_300_00, {qty: 8, price: 1800_00}, null],
  ['nine that were read for one', 18_500_00, {qty: 1, price: 1800_00}, [/^По чеку 18\s500\s₽, а теперь 4\s100\s₽/, 18_500_00, false]],
  ['a quantity that was misread', 92_300_00, {qty: 50, price: 1800_00}, null],
  ['a quantity that is misread again', 92_300_00, {qty: 40, price: 1800_00}, [/^По чеку 92\s300\s₽, а теперь 74\s300\s₽/, null, false]],
  ['another shop only', 92_300_00, {qty: 9, price: 1800_00}, null],
  ['more than before without a paper', null, {qty: 27, price: 1800_00}, null],
  ['kilos at the price of a sack without a paper', null, {qty: 225, price: 1800_00}, [/^Закупка стоила 18\s500\s₽, а теперь 407\s300\s₽/, 18_500_00, false]],
])('a corrected sum is measured by the paper: %s', (_, printed, typed, asked) => {
  // The roller stays at 2300 ₽ and the paint was 9 × 1800 ₽, together 18 500 ₽. Where the printed
  // sum is higher, something was misread or went back earlier: 50 cans make exactly 92 300 ₽ and
  // raise no question, while 40 make 74 300 ₽ and do. The old sum is offered as `paid` beside a
  // paper only if the kept lines agree with that paper.
  const roller = {material_id: 'roller', qty: 1, price: 2300_00};
  const before = [{material_id: 'paint', qty: 9, price: 1800_00}, roller];
  const read = {total: printed, items: before.map(({qty, price}) => ({name: 'Краска', qty, price}))};
  const purchase = {total: 18_500_00, source: 'receipt_llm', llm_raw: JSON.stringify(read)};
  const lines = [{material_id: 'paint', ...typed}, roller];
  const doubt = sumDoubt({purchase, items: before}, lines, atPaidSum(before, lines), []);
  expect(doubt && [doubt.text, doubt.paid, doubt.isLess]).toEqual(
    asked && [expect.stringMatching(asked[0] as RegExp), ...asked.slice(1)],
  );
}); // prettier-ignore

test('a line that is taken out of a read purchase is asked about, and the others can bear its money', () => {
  // With each remaining line paired to an old one, the whole 7000 ₽ is shared out again. Paint had
  // 5400 of the remaining 6000 ₽, so it gets 6300 ₽, or 2100 ₽ a can, and the tray gets 700 ₽.
  const items = [{material_id: 'paint', qty: 3, price: 1800_00}, {material_id: 'tray', qty: 1, price: 600_00}, {material_id: 'lifting', qty: 1, price: 1000_00}];
  const read = {total: 7000_00, items: items.map(({qty, price}) => ({name: 'Краска', qty, price}))};
  const purchase = {total: 7000_00, source: 'receipt_llm', llm_raw: JSON.stringify(read)};
  const lines = items.slice(0, 2);
  const kept = atPaidSum(items, lines);
  expect(sumDoubt({purchase, items}, lines, kept, [])).toMatchObject({now: 6000_00, paid: 7000_00, isLess: true});
  expect(kept).toMatchObject([{qty: 3, price: 2100_00}, {qty: 1, price: 700_00}]);
}); // prettier-ignore

test.each<[string, string, number, number, boolean]>([
  ['sticks of 2,5 m', 'м', 16, 40, true],
  ['sticks of 2 m', 'п.м', 6, 12, true],
  ['packs of tiles', 'м²', 10, 14.4, true],
  ['smaller packs', 'м²', 17, 20.4, true],
  ['cans of 2,7 l', 'л', 3, 8.1, true],
  ['a few metres more', 'м', 100, 120, false],
  ['fewer metres', 'м', 40, 16, false],
  ['what was measured before', 'м', 7.5, 15, false],
  ['more pieces', 'шт', 16, 40, false],
  ['packs of a hundred screws', 'шт', 2, 200, true],
])('without a paper a corrected line is asked about: %s', (_, unit, old, qty, asked) => {
  // The dear boiler hardly lets the total move, so the question must come from the single line and
  // not from the sum. For a measured unit, a whole number that grows to another whole number needs
  // a factor of 1,4: 16 to 40 passes and 100 to 120 does not. A fractional result such as 17 to
  // 20,4 is enough by being larger. Pieces need a far bigger jump.
  const dear = {material_id: 'boiler', qty: 1, price: 90_000_00};
  const items = [{material_id: 'm', qty: old, price: 420_00}, dear];
  const lines = [{...items[0]!, qty}, dear];
  const purchase = {total: 0, source: 'manual', llm_raw: null};
  const cards = [{id: 'm', unit}];
  const doubt = sumDoubt({purchase, items}, lines, atPaidSum(items, lines), cards);
  expect(doubt?.paid).toBe(asked ? lineAmount(old, 420_00) + dear.price : undefined);
});

// 20 taps at 215 ₽ make the 4300 ₽ that he named for all of them. A new quantity then leaves open
// whether the sum or the price per tap holds. With a price named for one there is nothing to ask,
// nor where the quantity is unchanged.
test.each<[string, object, number, boolean | undefined]>([
  ['fewer', {price: null, amount: 4300_00}, 10, true],
  ['more', {price: null, amount: 4300_00}, 25, false],
  ['more, with the sum told for the whole', {price: null, amount: 0, total: 4300_00}, 25, false],
  ['fewer at the price that he named for one', {price: 215_00, amount: 4300_00}, 10, undefined],
  ['as many', {price: null, amount: 4300_00}, 20, undefined],
])('taps that were told with a sum are asked about once they are %s', (_, told, qty, isLess) => {
  const items = [{material_id: 'tap', qty: 20, price: 215_00}];
  const read = {total: null, ...told, items: [{name: 'Кран', qty: 20, ...told}]};
  const purchase = {total: 4300_00, source: 'voice_llm', llm_raw: JSON.stringify(read)};
  const lines = [{...items[0]!, qty}];
  const doubt = sumDoubt({purchase, items}, lines, atPaidSum(items, lines), []);
  expect(doubt && [doubt.paid, doubt.isLess]).toEqual(
    isLess === undefined ? null : [4300_00, isLess],
  );
});

// The card changes from `sack` to `filler`, so no old line fits by card, and the second pass pairs
// them by the price of 900 ₽ alone. 6 × 900 ₽ over 120 kg is 45 ₽ a kilo, and with the tape the
// purchase still comes to 5700 ₽.
test('sacks that go over to the card in kilos still cost what was paid', () => {
  const tape = {material_id: 'tape', qty: 2, price: 150_00};
  const items = [{material_id: 'sack', qty: 6, price: 900_00}, tape];
  const lines = [{...items[0]!, material_id: 'filler', qty: 120}, tape];
  const kept = atPaidSum(items, lines);
  expect(kept).toMatchObject([{material_id: 'filler', qty: 120, price: 45_00}, tape]);
  const purchase = {total: 5700_00, source: 'manual', llm_raw: null};
  const cards = [{id: 'filler', unit: 'кг'}];
  expect(sumDoubt({purchase, items}, lines, kept, cards)).toMatchObject({paid: 5700_00});
});
