/*
 * Checks the questions asked before a purchase is booked: freeDoubts on lines at no price,
 * slipDoubts on prices or quantities that look mistyped. Both are called with plain cards, lines
 * and earlier prices, so no database is needed. Prices are in kopecks, with the underscore before
 * the last two digits: 6900_00 is 6 900 ₽.
 */
import {test, expect} from 'vitest';
import {freeDoubts, slipDoubts} from './audited-purchases';

// The pair in before is what the cable cost when the purchase was opened and whether the customer
// supplied it. If so, the old lines are ignored and a 0 that already stood there is asked about as
// new.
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
  // The position of a price picks its card, so a case can have two prices at most.
  const items = prices.map((price, at) => ({material_id: cards[at]!.id, qty: 1, price}));
  const edited = before && {
    purchase: {is_customer_supplied: before[1]},
    items: [{material_id: 'cable', price: before[0]}],
  };
  // Joined into one text, as a single question names all free materials; no question gives an
  // empty text, in which no name is found.
  const doubts = freeDoubts(items, cards, edited).join();
  expect(cards.filter(({name}) => doubts.includes(`«${name}»`)).map(({name}) => name)).toEqual(
    asked,
  );
});

// The cable cost 68 ₽ a metre before. The case in kilograms brings no question because that unit
// doesn't count as metres, and slipDoubts leaves such lines alone.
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
    // Non-breaking spaces in the text are made plain, so that the expected sentence can be typed
    // normally.
    expect(doubts.map(({text}) => text.replaceAll('\u00a0', ' '))).toEqual(
      isAsked
        ? [
            '«Кабель»: 6 900 ₽ за м, а раньше было 68 ₽. Верны могут быть обе цены. Если ошибка в прежней закупке, исправьте её.',
          ]
        : [],
    );
  },
);

// With one earlier price either of the two may be wrong, so the text points to the old purchase as
// well. Two that agree outweigh the new one.
test.each([
  ['the only earlier one', [9_50], true],
  ['several that agree', [9_50, 9_60], false],
])('a price ten times that of %s suspects the earlier purchase, too: %j, %s', (_, paid, isSaid) => {
  const items = [{material_id: 'cable', qty: 100, price: 95_00}];
  const cards = [{id: 'cable', name: 'Кабель', unit: 'м'}];
  const [doubt] = slipDoubts(items, cards, null, new Map([['cable', paid]]));
  // Stops after the comma, so it fits whether 9,50 or 9,60 is taken as the usual price.
  expect(doubt?.text).toContain('а раньше было 9,');
  expect(doubt?.text.includes('ошибка в прежней закупке')).toBe(isSaid);
});

// The name gives a pack of 25 kg. 3 isn't a multiple of it, so the question offers 3 × 25 = 75 kg;
// 75 / 25 = 3 is whole and passes. Half a kilo is no count of sacks, a written кг settles the
// unit, and an earlier price of 510 ₽ makes 500 ₽ plausible.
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
  expect(doubts.map(({text}) => text.replaceAll('\u00a0', ' '))).toEqual(
    isAsked ? ['«Клей плиточный 25 кг»: 500 ₽ за кг. Если куплено 3 шт по 25 кг, это 75 кг.'] : [],
  );
});

// 1 of a pack of 50 is asked about, 50 is a whole pack. The set of bits must not be read as a pack
// of 10, or 1 of it would bring a question.
test.each([
  ['Клемма WAGO (уп. 50 шт)', 1, 1],
  ['Клемма', 1, 1],
  ['Клемма WAGO (уп. 50 шт)', 50, 0],
  ['Набор бит 10 шт', 1, 0],
])('a first purchase of «%s», %d of it, brings %d question', (name, qty, asked) => {
  // The bare name tells no pack size, so here it has to come from the name written on the receipt.
  const written_name = name === 'Клемма' ? 'Клемма WAGO (50шт)' : name;
  const items = [{material_id: 'new', qty, price: 1450_00, written_name}];
  const doubts = slipDoubts(items, [{id: 'new', name, unit: 'шт'}], null, new Map());
  expect(doubts).toHaveLength(asked);
});

// From 1000 ₽ a metre, up to 5 metres or at least 50 bring a question: 1 and 200 do, 16 lies
// between. At 89 ₽ the length doesn't matter, and square metres don't count as metres.
test.each([
  ['м', 8900_00, 1, 1],
  ['м', 8900_00, 1, 200],
  ['м', 1980_00, 0, 16],
  ['м', 89_00, 0, 200],
  ['м²', 1900_00, 0, 1],
])(
  'the first purchase of something at so much a %s (%d) brings %d question, of %d',
  (unit, price, asked, qty) => {
    const items = [{material_id: 'new', qty, price}];
    const doubts = slipDoubts(items, [{id: 'new', name: 'Кабель 3×2,5', unit}], null, new Map());
    expect(doubts).toHaveLength(asked);
  },
);

// The two lines differ by a kopeck and are judged as one.
test('a sum that is booked at two prices is asked about once', () => {
  const cards = [{id: 'film', name: 'Подложка', unit: 'м²'}];
  const items = [87_14, 87_15].map(price => ({material_id: 'film', qty: 7, price}));
  expect(slipDoubts(items, cards, null, new Map([['film', [12_00]]]))).toHaveLength(1);
  // Each line alone is 150 / 100 = 1.5 packs and would be asked about; together they are 300,
  // three whole packs.
  const dowels = [{id: 'film', name: 'Дюбель 100 шт', unit: 'шт'}];
  const halves = [2_50, 2_51].map(price => ({material_id: 'film', qty: 150, price}));
  expect(slipDoubts(halves, dowels, null, new Map())).toEqual([]);
});
