/*
 * Turns printed or told items into the lines of the form and checks the card, quantity, unit and
 * price each starts with, and then what is left of them after an edit. `receiptLines` makes the
 * lines. `recounted`, `atPrice`, `atPackPrice` and `withPacks` give back changed fields that are
 * spread over a line, while `onCard` gives a whole line. `paidFor` tells the sum of lines, which
 * can differ from quantity times the rounded price. Numbers that go in are kopecks; the fields
 * hold text with a decimal comma.
 */
import {expect, test} from 'vitest';
import {unitsAgree} from '#/domain';
import {receiptItem} from '../../../tests/server/receipts';
import type {ReceiptItem} from '#/server/formats/receipts';
import {totalDoubts, unreadSum, withDelivery, withDiscount} from './printed-total';
import type {ReceiptLine} from './receipt-lines';
import {
  atPackPrice,
  atPrice,
  canBe,
  onCard,
  packPrice,
  packQty,
  paidFor,
  receiptLines,
  recounted,
  unitOf,
  withLiveTargets,
  withPacks,
} from './receipt-lines';

/**
 * The units are written unevenly, with a dot or as a word, so that matching has to compare what
 * they mean. The twins share name and unit, which leaves no single card to choose.
 */
const CABLE = {id: 'cable', name: 'Кабель ВВГ 3×1,5', unit: 'м.'};
const FILM = {id: 'film', name: 'Плёнка', unit: 'рулон'};
const TWINS = ['a', 'b'].map(id => ({id, name: 'Дюбель', unit: 'шт'}));
const MATERIALS = [CABLE, FILM, ...TWINS];

// Case, spaces and dots don't matter, and other spellings become one unit. What isn't known counts
// as «шт», and the trimmed writing is kept in `docUnit`. «constructor» stands for words that every
// plain object has as a property: looked up carelessly, it would find a function instead of
// nothing.
test.each([
  [' ШТ. ', 'шт', null],
  ['кв.м.', 'м²', null],
  ['м3', 'м³', null],
  ['к-т', 'компл', null],
  ['метров', 'м', null],
  ['Пог. м', 'м', null],
  ['упаковок', 'уп', null],
  ['т', 'шт', 'т'],
  [' Рулон ', 'шт', 'Рулон'],
  ['constructor', 'шт', 'constructor'],
  ['', 'шт', null],
])('the unit "%s" becomes %s', (written, unit, docUnit) => {
  expect(receiptLines([receiptItem({unit: written})], [], false)).toMatchObject([{unit, docUnit}]);
});

// A match that still exists wins, even over a word like «доставкой». Else the same name counts,
// with х for ×, a dot for a comma and е for ё, but only in the same unit and if just one card has
// it. Tools and petrol become expenses, while what is made for a tool, or a solvent with petrol in
// its name, stays a material.
test.each([
  ['its match', {name: 'провод', material_match: 'cable'}, 'cable'],
  ['its match, sold with delivery', {name: 'кабель с доставкой', material_match: 'cable'}, 'cable'],
  ['a new one when the match is gone', {name: 'провод', material_match: 'merged'}, 'new'],
  ['the same name', {name: 'кабель ввг 3х1.5', unit: 'метр', material_match: 'merged'}, 'cable'],
  ["the same name in the document's unit", {name: 'пленка', unit: 'рулон'}, 'film'],
  ['a new one for the same name in another unit', {name: CABLE.name, unit: 'бухта'}, 'new'],
  ['a new one for a name that is only similar', {name: 'Кабель 3х1,5', unit: 'м'}, 'new'],
  ['a new one for a name that two have', {name: 'Дюбель', unit: 'шт'}, 'new'],
  ['an expense for a tool', {name: 'Дрель-шуруповёрт Makita'}, 'expense'],
  ['an expense for petrol', {name: 'Бензин АИ-95-К5', unit: 'л'}, 'expense'],
  ['a new material for solvent', {name: 'Бензин-растворитель «Калоша»'}, 'new'],
  ['a new one for what a tool needs', {name: 'Бур для перфоратора 6х110'}, 'new'],
  ['a new one for what is put on a tool', {name: 'Насадка на дрель'}, 'new'],
])('a line starts on %s', (_, item, target) => {
  expect(receiptLines([receiptItem(item)], MATERIALS, false)).toMatchObject([{target}]);
});

// Three decimals are kept, so a third of a hundred loses its tail here and not later at booking.
test('a quantity stands in its field as it will be booked', () => {
  const [line] = receiptLines([receiptItem({qty: 100 / 3})], [], false);
  expect(line!.qty).toBe('33,333');
});

// Three at 33,33 ₽ make 99,99 ₽, and the kopeck that is missing from 100 ₽ is put down to
// rounding. A hundred at 83 kopecks make 83 ₽, and the printed 83,45 ₽ holds. At 38,33 ₽ three
// make 114,99 ₽, too far off to be rounding. With the quantity changed to 4 the sum printed for
// three no longer covers the line.
test.each([
  ['three for 100 ₽', 100_00, {qty: 3, price: 33_33, amount: 100_00}, {}, true],
  ['screws at 83 kopecks and a half', 83_45, {qty: 100, price: 83, amount: 83_45}, {}, true],
  ['a sum that the document has rounded', 50_01, {qty: 1, price: 50_00}, {}, true],
  ['a price that was misread', 100_00, {qty: 3, price: 38_33}, {}, false],
  ['a price that was corrected', 100_00, {qty: 3, price: 38_33}, {price: '33,33'}, true],
  ['a quantity that was spoilt', 100_00, {qty: 3, price: 33_33, amount: 100_00}, {qty: '4'}, false],
  ['a price that is missing', 100_00, {qty: 3, price: null}, {}, false],
])('the total and %s', (_, total, item, typed, matches) => {
  // The typed text is laid straight over the line, so `paidFor` has to notice by itself that a
  // field no longer agrees with what was read.
  const [line] = receiptLines([receiptItem(item)], [], false);
  expect(paidFor([{...line!, ...typed}], total) === total).toBe(matches);
});

/**
 * Both sums are 5 % below quantity times price: 13 × 348 ₽ is 4524 ₽ against 4297,80 ₽, and 3450 ₽
 * against 3277,50 ₽.
 */
const PIPE = {qty: 13, price: 348_00, amount: 4297_80};
const TAP = {qty: 10, price: 345_00, amount: 3277_50};

// The total decides which column was paid. The sums make 7575,30 ₽, and then the price is the sum
// over the quantity: 4297,80 / 13 = 330,60 ₽. Quantity times price makes 7974 ₽, and then the
// printed prices stand, as they do without a total.
test.each([
  ['make the total', 7575_30, [PIPE, TAP], ['330,6', '327,75']],
  [
    'make the total, of which one has no price',
    7575_30,
    [PIPE, {...TAP, price: null}],
    ['330,6', '327,75'],
  ],
  ['miss the total', 7974_00, [PIPE, TAP], ['348', '345']],
  ['have no total', null, [PIPE, TAP], ['348', '345']],
])('lines whose sums %s cost what was paid', (_, total, items, prices) => {
  const lines = receiptLines(items.map(receiptItem), [], false, total);
  expect(lines.map(({price}) => price)).toEqual(prices);
});

// The taps and pipes cost 3500 + 1750 = 5250 ₽, and 5100 ₽ was paid. The pipes' share is 1700 ₽,
// or 242,857… for each. Seven at the rounded 242,86 ₽ would make 1700,02 ₽, so the line has to
// keep its sum beside the price for the total to come out.
test('a discount at the foot is taken off each price alike, and nothing is asked any more', () => {
  const items = [
    receiptItem({qty: 10, price: 350_00}),
    receiptItem({qty: 7, price: 250_00}),
    receiptItem({name: 'Пакет', qty: 1, price: 10_00}),
  ];
  // The bag is left out, and 5250 ₽ is nearer to the total than 5260 ₽ with it, so it takes no
  // part in the discount and keeps its price.
  const [taps, pipes, bag] = receiptLines(items, [], false, 5100_00);
  const lines = [taps!, pipes!, {...bag!, target: 'skip'}];
  expect(totalDoubts(lines, 5100_00)).toHaveLength(1);
  const reduced = withDiscount(lines, 5100_00);
  expect(reduced.map(({price}) => price)).toEqual(['340', '242,86', '10']);
  expect(totalDoubts(reduced, 5100_00)).toEqual([]);
  expect(paidFor(reduced.slice(0, 2), null)).toBe(5100_00);
});

// Another unit means the same goods measured anew, so the sum stays: 13 × 348 ₽ = 4524 ₽, over 52
// m is 87 ₽. Another number of pieces corrects the count, and the price of a piece stays.
test.each([
  ['52', 'м', '87'],
  ['', 'м', '348'],
  ['14', 'шт', '348'],
])('thirteen sticks that are counted as «%s» %s cost %s each', (qty, unit, price) => {
  const [line] = receiptLines([receiptItem({qty: 13, price: 348_00})], [], false);
  expect({...line, ...recounted(line!, qty, unit)}).toMatchObject({qty, price});
});

const CARDS = [
  {id: 'glue', name: 'Клей', unit: 'кг'},
  {id: 'paint', name: 'Краска', unit: 'л.'},
  {id: 'sacks', name: 'Клей в мешках', unit: 'шт'},
  {id: 'metres', name: 'Плинтус', unit: 'м'},
  {id: 'boards', name: 'Гипсокартон', unit: 'м²'},
];

// A pack's size in the name is used only where the card counts in that measure and the document
// doesn't: four sacks of 25 кг are 100 кг at 440 / 25 = 17,60 ₽. A pipe's length is read from
// millimetres too, 50х1500 being 1,5 м, but 25х3,5 holds none, nor does 50х2000 on a corner. A
// hundred metres of cable count only with the word for a coil. Two weights, «2х5 кг» or a rate of
// use are ambiguous and change nothing.
test.each<[string, string, string, number, [qty: string, price: string, sum: number]]>([
  ['Клей плиточный 25 кг', 'шт/меш', 'glue', 4, ['100', '17,6', 1760_00]],
  ['Клей плиточный 30кг.', 'мешок', 'glue', 1, ['30', '14,67', 440_00]],
  ['Краска белая 2,7 л (3,5 кг)', 'уп', 'paint', 2, ['5,4', '162,96', 880_00]],
  ['Плинтус МДФ белый 2,5 м', 'шт', 'metres', 16, ['40', '176', 7040_00]],
  ['Труба PPR 20 мм 4м.', 'шт', 'metres', 4, ['16', '110', 1760_00]],
  ['Труба канализационная 50х1500 мм', 'шт', 'metres', 4, ['6', '293,33', 1760_00]],
  ['Труба канал. 50х2000', 'шт', 'metres', 4, ['8', '220', 1760_00]],
  ['ТРУБА ПП 110Х2,7Х250, СЕРАЯ', 'шт', 'metres', 4, ['1', '1760', 1760_00]],
  ['Труба кан. d50 L=750', 'шт', 'metres', 4, ['3', '586,67', 1760_00]],
  ['Труба PPR 25х3,5', 'шт', 'metres', 4, ['4', '440', 1760_00]],
  ['Труба профильная 100х100х4', 'шт', 'metres', 4, ['4', '440', 1760_00]],
  ['Уголок 50х2000', 'шт', 'metres', 4, ['4', '440', 1760_00]],
  ['Кабель-канал 100х60 мм', 'шт', 'metres', 4, ['4', '440', 1760_00]],
  ['Гипсокартон 12,5 мм 3 м2', 'лист', 'boards', 4, ['12', '146,67', 1760_00]],
  ['Кабель ВВГ 3х1,5 100 м', 'шт', 'metres', 4, ['4', '440', 1760_00]],
  ['Кабель ВВГ 3х1,5 бухта 100м', 'шт', 'metres', 4, ['400', '4,4', 1760_00]],
  ['Плинтус 55 мм', 'шт', 'metres', 4, ['4', '440', 1760_00]],
  ['Клей плиточный 25 кг', 'шт', 'sacks', 4, ['4', '440', 1760_00]],
  ['Клей плиточный 25 кг', 'кг', 'glue', 4, ['4', '440', 1760_00]],
  ['Клей плиточный 25 кг', '', 'glue', 4, ['4', '440', 1760_00]],
  ['Клей плиточный', 'шт', 'glue', 4, ['4', '440', 1760_00]],
  ['Клей 25 кг, ведро 5 кг', 'шт', 'glue', 4, ['4', '440', 1760_00]],
  ['Клей 2х5 кг', 'шт', 'glue', 4, ['4', '440', 1760_00]],
  ['Клей СМ11,25кг', 'шт', 'glue', 4, ['4', '440', 1760_00]],
  ['Клей, расход 3 кг', 'компл', 'glue', 4, ['4', '440', 1760_00]],
])('«%s» in «%s» stands on the card of %s', (name, unit, card, qty, [typed, price, sum]) => {
  // The line goes to a new card and back. On the way it has to equal a line that never had a
  // match, and afterwards the first line in full, so `onCard` may lose nothing by rounding: 440 /
  // 30 is shown as 14,67 ₽, but 30 × 14,67 would be 440,10 ₽.
  const item = receiptItem({name, unit, qty, price: 440_00, material_match: card});
  const [line] = receiptLines([item], CARDS, false);
  expect(line).toMatchObject({qty: typed, price});
  expect(paidFor([line!], null)).toBe(sum);
  const elsewhere = onCard(line!, 'new', CARDS);
  const [unmatched] = receiptLines([{...item, material_match: null}], [], false);
  expect(elsewhere).toMatchObject({qty: unmatched!.qty, price: unmatched!.price});
  expect(onCard(elsewhere, card, CARDS)).toEqual(line);
});

// Without a card the goods themselves tell the unit. A sheet of 2500х1200 mm has 3 м², so four
// have 12, while a window of such a size is still counted in pieces. Litres count for paint but
// not for a bucket, a heater or a tap, where they tell what it holds or lets through. Whatever the
// unit, four at 890 ₽ cost 3560 ₽.
test.each<[string, string, string, unit: string, qty: string]>([
  ['Ламинат дуб 33 кл 2,005 м2', 'уп', 'new', 'м²', '8,02'],
  ['Керамогранит 60х60 1,44м2', 'шт', 'new', 'м²', '5,76'],
  ['ГКЛ Кнауф 2500х1200х12,5', 'лист', 'new', 'м²', '12'],
  ['Окно ПВХ 1300х1400', 'шт', 'new', 'шт', '4'],
  ['Краска 9 л на 60 м2', 'шт', 'new', 'л', '36'],
  ['Краска фасадная белая 9л', 'шт', 'new', 'л', '36'],
  ['Эмаль белая 2,7 л (3,5 кг)', 'банка', 'new', 'л', '10,8'],
  ['Грунт бетоноконтакт 5кг', 'уп', 'new', 'кг', '20'],
  ['Штукат. гипс. 30 кг', 'меш', 'new', 'кг', '120'],
  ['Труба PPR 20 мм 4м.', 'шт', 'new', 'шт', '4'],
  ['Кабель ВВГ 3х1,5 (100М)', 'бухт', 'new', 'м', '400'],
  ['Кабель ВВГ 3х1,5 (100М)', 'шт', 'new', 'шт', '4'],
  ['Кабель ВВГ 3х1,5 бухта 100м', 'шт', 'new', 'м', '400'],
  ['Ведро для краски 12 л', 'шт', 'new', 'шт', '4'],
  ['Водонагреватель 50 л', 'шт', 'new', 'шт', '4'],
  ['Смеситель 8 л/мин', 'шт', 'new', 'шт', '4'],
  ['Подложка XPS 3мм', 'шт', 'packs', 'уп', '4'],
  ['Стяжка кабельная 200х3,6 бел. 100шт', 'шт', 'new', 'шт', '4'],
  ['Клемма WAGO 221 (3 шт)', 'шт', 'new', 'шт', '4'],
  ['Набор бит 10 шт', 'шт', 'new', 'шт', '4'],
])('four of «%s» in «%s» stand on «%s» without a doubt: %s', (name, unit, target, kept, qty) => {
  // No card has the id `new`, so in those rows the match fails and the line starts as a new
  // material. On the existing card only the unit that `unitOf` gives is compared, for there the
  // card's unit counts.
  const packs = {id: 'packs', name: 'Подложка', unit: 'уп'};
  const item = receiptItem({name, unit, qty: 4, price: 890_00, material_match: target});
  const [line] = receiptLines([item], [packs], false);
  expect(line).toMatchObject({target, qty});
  expect(unitsAgree(unitOf(line!), kept)).toBe(true);
  if (target === 'new') expect(line!.unit).toBe(kept);
  expect(paidFor([line!], null)).toBe(3560_00);
});

// Here the same name is enough although the units differ, because the 9 л in it turn four tins
// into the card's 36 л. Otherwise each receipt would make the same card again.
test('paint that a receipt has brought stands on its card with the next one, too', () => {
  const card = {id: 'facade', name: 'Краска фасадная 9л', unit: 'л'};
  const lines = receiptLines([receiptItem({name: card.name, qty: 4})], [card], false);
  expect(lines).toMatchObject([{target: 'facade', qty: '36'}]);
});

// «50шт» in a name may be one pack or fifty pieces, and what the card has cost decides. 1300 / 50
// = 26 ₽ is close to 29 ₽, so pieces are counted; 1300 ₽ is close to 1290 ₽, so the pack is.
test.each([
  ['as pieces', 29_00, '50', '26'],
  ['as packs', 1290_00, '1', '1300'],
])('a pack of clamps is counted as before: %s', (_, avg_price, qty, price) => {
  const card = {id: 'clamps', name: 'Клеммы', unit: 'шт', avg_price};
  const item = {name: 'Клемма WAGO 50шт', qty: 1, price: 1300_00, material_match: 'clamps'};
  expect(receiptLines([receiptItem(item)], [card], false)).toMatchObject([{qty, price}]);
});

// One at 9900 ₽ is far from the usual 95 ₽, but over a hundred metres it is 99 ₽, so it was a
// coil. Thirty at 99 ₽ are metres already, even if the name has a coil's length. A length in the
// name goes before the one known from earlier: 5190 / 50 = 103,80 ₽. Without a price, a unit other
// than the card's or a length in the name still speaks for a pack.
test.each<[string, unit: string, card: string, Partial<ReceiptItem>, [qty: string, price: string]]>([
  ['a coil', 'м', 'шт', {qty: 1, price: 9900_00}, ['100', '99']],
  ['metres cut off it', 'м', 'шт', {qty: 30, price: 99_00}, ['30', '99']],
  ['a coil without a price', 'м', 'бухта', {qty: 1, price: null}, ['100', '0']],
  ['a coil of another length', 'м', 'шт', {name: 'Кабель 50 м', qty: 1, price: 5190_00}, ['50', '103,8']],
  ['a coil of another length without a price', 'м', 'шт', {name: 'Кабель 50 м', qty: 1, price: null}, ['50', '0']],
  ['metres off a long coil', 'м', 'шт', {name: 'Кабель (50М)', qty: 30, price: 99_00}, ['30', '99']],
  ['metres off a coil that is called so', 'м', 'шт', {name: 'Кабель бухта 50м', qty: 30, price: 99_00}, ['30', '99']],
  ['packs', 'шт', 'уп', {qty: 2, price: 9000_00}, ['200', '90']],
  ['packs without a price', 'шт', 'уп', {qty: 2, price: null}, ['200', '0']],
  ['pieces', 'шт', 'шт', {qty: 2, price: 90_00}, ['2', '90']],
])('where a pack held a hundred before, the price tells %s', (_, unit, printed, item, [qty, price]) => {
  // `packs` is what earlier purchases tell of this card: a quantity of 100 that came as one pack
  // of 100.
  const card = {id: 'known', name: 'Кабель', unit, avg_price: 95_00, packs: [{name: 'Кабель', qty: 100, pack: 100}]};
  const read = receiptItem({name: 'Кабель ГОСТ', unit: printed, material_match: 'known', ...item});
  const [line] = receiptLines([read], [card], false);
  expect(line).toMatchObject({qty, price});
  expect(unitsAgree(unitOf(line!), unit)).toBe(true);
}); // prettier-ignore

test.each<[string, unit: string, card: string, name: string, price: number, [qty: string, unit: string]]>([
  ['a tin', 'банка', 'Краска 9 л', 'Краска', 950_00, ['1', 'банка']],
  ['a bucket', 'ведро', 'Краска 9 л', 'Краска', 3600_00, ['9', 'л']],
  ['a tin of a known size', 'банка', 'Краска 9 л', 'Краска 2,5 л', 950_00, ['2,5', 'л']],
  ['a tin beside buckets bought before', 'шт', 'Краска', 'Краска', 950_00, ['1', 'шт']],
  ['a small tin beside them', 'шт', 'Краска', 'Краска', 650_00, ['1', 'шт']],
  ['a bucket like those before', 'шт', 'Краска', 'Краска', 3600_00, ['9', 'л']],
  ['a bucket of unknown price', 'ведро', 'Краска', 'Краска', 0, ['9', 'л']],
])('%s is no bucket of 9 л unless it costs like one', (_, unit, card, name, price, [qty, counted]) => {
  // At the usual 355 ₽ a litre, 9 л cost about 3200 ₽. For 950 ₽ that would be some 106 ₽ a litre,
  // so the tin stays one tin, and its unit is not the card's. For 3600 ₽ it is 400 ₽, near enough.
  // With 2,5 л in its own name the tin comes to 380 ₽ a litre and is counted in litres.
  const packs = [{name: 'Краска', qty: 9, pack: 9}];
  const paint = {id: 'paint', name: card, unit: 'л', avg_price: 355_00, packs};
  const item = receiptItem({name, unit, qty: 1, price, material_match: 'paint'});
  const [line] = receiptLines([item], [paint], false);
  expect([line!.qty, unitOf(line!)]).toEqual([qty, counted]);
}); // prettier-ignore

test.each([
  ['epoxy for cement grout', 'Затирка эпоксидная 2,5 кг', 4300_00, false],
  ['grout of another kind', 'Затирка силиконовая 2 кг', 1800_00, false],
  ['another cement grout', 'Затирка серая 2 кг', 1300_00, true],
  ['grout of no known weight', 'Затирка эпоксидная', 4300_00, true],
])('%s may be the grout there is, by its price: %s', (_, name, price, isOffered) => {
  // Prices are compared per kilo: 4300 / 2,5 = 1720 ₽ and 1800 / 2 = 900 ₽ are too far from 348 ₽,
  // while 1300 / 2 = 650 ₽ still passes. Where the name has no weight there is nothing to compare,
  // and the card is offered.
  const card = {id: 'grout', name: 'Затирка', unit: 'кг', avg_price: 348_00};
  const [line] = receiptLines([receiptItem({name, qty: 2, price})], [], false);
  expect(canBe(line!, card)).toBe(isOffered);
});

test('a new card that is to be kept in kilos counts them, and in pieces the sacks', () => {
  const item = receiptItem({name: 'Клей плиточный 25 кг', qty: 4, price: 440_00});
  const [line] = receiptLines([item], [], false);
  // `docUnit` keeps what the paper counts in and is not overwritten by a later choice. Without it
  // the way back from 100 кг to four sacks would be lost.
  const inUnit = (old: ReceiptLine, unit: string) =>
    onCard({...old, unit, docUnit: old.docUnit ?? old.unit}, 'new', []);
  const kilos = inUnit(line!, 'кг');
  expect(kilos).toMatchObject({qty: '100', price: '17,6'});
  expect(inUnit(kilos, 'шт')).toMatchObject({qty: '4', price: '440'});
});

/**
 * `formatRub` parts thousands and the sign with no-break spaces, which plain spaces here would not
 * equal.
 */
const ASKED = [
  'Сумма позиций 35\u00a0000\u00a0₽, а итог по чеку 3\u00a0500\u00a0₽.',
  'Проверьте количество и цену: «Дюбель».',
];

// Ten at 3500 ₽ make 35 000 ₽. The excess of 31 500 ₽ is nine times the price and less than the
// line, so fewer pieces would explain it and the line is named. A total of 3600 ₽ fits with the
// bag that was left out, 3500 ₽ without it, and neither raises a question.
test.each([
  ['a sum that was read as the price', 3500_00, 3500_00, ASKED],
  ['lines that add up', 350_00, 3500_00, []],
  ['a line that is left out', 350_00, 3600_00, []],
  ['a misread line that is left out', 350_00, 3500_00, []],
  ['no printed total', 3500_00, null, []],
])('%s is asked about before booking as it has to be', (_, price, total, asked) => {
  const items = [receiptItem({qty: 10, price}), receiptItem({qty: 1, price: 100_00})];
  const [line, bag] = receiptLines(items, [], false);
  expect(totalDoubts([line!, {...bag!, target: 'skip'}], total)).toEqual(asked);
});

// Fifty sacks at 590 ₽ are 29 500 ₽, and the excess of 26 550 ₽ is 45 sacks. The card counts
// kilos, at about 19,67 ₽, which doesn't divide it evenly, so the check has to go by the price of
// a sack.
test('sacks that are too many for the printed total are named, though their price is one per kilo', () => {
  const sacks = receiptItem({name: 'Клей 30 кг', qty: 50, price: 590_00, amount: 2950_00});
  const lines = receiptLines([{...sacks, material_match: 'glue'}], CARDS, false, 2950_00);
  expect(totalDoubts(lines, 2950_00)[1]).toBe('Проверьте количество и цену: «Клей 30 кг».');
});

// With the plaster twice the lines make 16 400 ₽, and the excess over 8900 ₽ is exactly its 7500
// ₽. That is asked about as a repeated line, not as a wrong quantity. If the total itself is 16
// 400 ₽, it was bought twice and nothing is asked.
test('a line that was read from two overlapping photos is named, and one of them left out', () => {
  const plaster = {name: 'Ротбанд', qty: 15, price: 500_00};
  const primer = {name: 'Грунт', qty: 2, price: 700_00};
  const lines = receiptLines([plaster, primer, plaster].map(receiptItem), [], false);
  expect(totalDoubts(lines, 8900_00)).toEqual([
    expect.any(String),
    expect.stringContaining('«Ротбанд» стоит здесь дважды'),
  ]);
  // The later of two equal lines is the one to leave out; without a total, only lines that are
  // taken are compared.
  const [first, second, twin] = lines;
  const once = [first!, second!, {...twin!, target: 'skip'}];
  expect(totalDoubts(once, 8900_00)).toEqual([]);
  // What was told has no total.
  expect(totalDoubts(lines, null)).toEqual([
    expect.stringMatching(/^«Ротбанд» стоит здесь дважды/),
  ]);
  expect(totalDoubts(once, null)).toEqual([]);
  expect(totalDoubts(lines, 16_400_00)).toEqual([]);
});

// 10 × 1192 ₽ = 11 920 ₽, and delivery of 1200 ₽ makes 13 120 ₽. The added line needs a key of its
// own, 1 after 0, and starts as an expense by its name, so it makes no card.
test('delivery that was not read makes the printed total, as an expense', () => {
  const lines = receiptLines([receiptItem({qty: 10, price: 1192_00})], [], false);
  const whole = withDelivery(lines, 1200_00);
  expect(totalDoubts(lines, 13120_00)).toHaveLength(1);
  expect(totalDoubts(whole, 13120_00)).toEqual([]);
  expect(whole.map(({key, target}) => [key, target])).toEqual([
    [0, 'new'],
    [1, 'expense'],
  ]);
});

// Glue for 2700 ₽ and a pan for 1300 ₽ make 4000 ₽. Totals of 4150 ₽ and 3800 ₽ are nearer to that
// than to the glue alone, so they leave 150 ₽ and −200 ₽; 2700 ₽ is the glue exactly and leaves 0.
// The discount takes 5 % off the pan, too, and the glue comes to 2565 ₽, not to 2500 ₽.
test('what he has bought for himself on the same receipt is neither delivery nor free of its discount', () => {
  const items = [
    {name: 'Клей', qty: 6, price: 450_00},
    {name: 'Сковорода', qty: 1, price: 1300_00},
  ];
  const [glue, pan] = receiptLines(items.map(receiptItem), [], false, 3800_00);
  const lines = [glue!, {...pan!, target: 'skip'}];
  expect([4150_00, 3800_00, 2700_00].map(total => unreadSum(lines, total))).toEqual([
    150_00, -200_00, 0,
  ]);
  // The wording tells of all lines, since the sum includes one that is left out.
  expect(totalDoubts(lines, 3800_00)[0]).toMatch(/^Сумма всех позиций 4\s000\s₽, а итог по чеку 3/);
  const reduced = withDiscount(lines, 3800_00);
  expect(totalDoubts(reduced, 3800_00)).toEqual([]);
  expect(paidFor(reduced.slice(0, 1), 3800_00)).toBe(2565_00);
});

// Where the line agrees with the total, a new count keeps the sum: 130 ₽ over a hundred pieces is
// 1,30 ₽. Where it doesn't, the count was wrong and the price stays: eight sacks at 1350 ₽ are 10
// 800 ₽, six are the 8100 ₽ that were paid.
test.each<[string, Partial<ReceiptItem>, total: number, typed: string, price: string]>([
  ['six lamps that were read as 6000', {qty: 6000, price: 145_00, amount: 870_00}, 870_00, '6', '145'],
  ['a pack that holds a hundred', {qty: 1, price: 130_00}, 130_00, '100', '1,3'],
  ['six sacks that were read as eight', {qty: 8, price: 1350_00}, 8100_00, '6', '1350'],
])('a quantity that is put right leaves what was paid: %s', (_, item, total, typed, price) => {
  // Only the pack agrees with its total from the start. The others get two remarks, one on the sum
  // and one that names the line.
  const [line] = receiptLines([receiptItem(item)], [], false, total);
  const asked = totalDoubts([line!], total);
  expect(asked.length).toBe(item.qty === 1 ? 0 : 2);
  const right = {...line!, ...recounted(line!, typed, 'шт')};
  expect(right.price).toBe(price);
  expect(totalDoubts([right], total)).toEqual([]);
}); // prettier-ignore

test('a quantity that is put right leaves a discount, and a price that he has typed', () => {
  const told = [3000_00, 1000_00].map(amount => receiptItem({qty: 2, price: null, amount}));
  const lines = receiptLines(told, [], false, 3600_00);
  const [, second] = withDiscount(lines, 3600_00);
  expect(paidFor([{...second!, ...recounted(second!, '4', 'шт')}], null)).toBe(900_00);
  const priced = {...lines[1]!, ...atPrice('450')};
  expect({...priced, ...recounted(priced, '4', 'шт')}).toMatchObject({qty: '4', price: '450'});
});

// «skip» is no card, so it can't be lost with one. A line that needs no change has to come back as
// the same object, not as a copy.
test('only a line whose material went meanwhile loses its choice', () => {
  const items = ['cable', 'film', null].map(material_match => receiptItem({material_match}));
  const [cable, film, other] = receiptLines(items, MATERIALS, false);
  const lines = [cable!, film!, {...other!, target: 'skip'}];
  const live = withLiveTargets(lines, [FILM], MATERIALS);
  expect(live.map(line => line.target)).toEqual(['new', 'film', 'skip']);
  expect(live[1]).toBe(film);
});

// The film's card was there before and the line was set to a new one all the same, so that choice
// holds. The cable's card is only in the later list, so nobody has refused it.
test('a new line takes the card that another receipt has made meanwhile, not one it was refused', () => {
  const items = [CABLE, FILM].map(({name, unit}) => receiptItem({name, unit}));
  const lines = receiptLines(items, [FILM], false).map(line => ({...line, target: 'new'}));
  const live = withLiveTargets(lines, [CABLE, FILM], [FILM]);
  expect(live.map(line => line.target)).toEqual(['cable', 'new']);
});

// 0.1 × 3 is 0.30000000000000004 in floating point and has to be rounded before it is shown. A
// number of packs that is zero or no number gives null, not a quantity of 0.
test.each([
  [50, '3', '150'],
  [0.1, '3', '0,3'],
  [2.5, '1,5', '3,75'],
  [50, '0', null],
  [50, 'три', null],
])('%d a package and "%s" packages make %s', (perPack, packs, qty) => {
  expect(packQty(perPack, packs)).toBe(qty);
});

// Three packs of 7 at 1000 ₽ are 21 units for 3000 ₽, about 142,86 ₽ each. Multiplied back, that
// rounded price would give 3000,06 ₽, so the price of the pack has to survive beside it.
test.each([
  [25, 1450_00, 4350_00],
  [7, 1000_00, 3000_00],
])('three packages of %d at the price of one cost three times as much', (qty, price, paid) => {
  const [read] = receiptLines([receiptItem({qty, price: 0, amount: 0})], [], true);
  const line = {...read!, packs: '3', qty: String(3 * qty)};
  const priced = {...line, ...atPackPrice(line, price)};
  expect([paidFor([priced], null), packPrice(priced)]).toEqual([paid, price]);
  // While their number is typed anew.
  const emptied = {...priced, packs: ''};
  // Setting a line to the pack price it already has must change neither the price nor the sum.
  const kept = {...emptied, ...atPackPrice(emptied, packPrice(priced))};
  expect([paidFor([kept], null), packPrice(kept)]).toEqual([paid, price]);
});

// At a price for a sack, sixteen become six and the sum follows: 6 × 440 ₽ = 2640 ₽. Where a sum
// is what is known, it stays, and the price comes from it: 2640 / 150 kg = 17,60 ₽, although 450 ₽
// is printed for a sack. A price of 0 stays 0.
test.each<[string, Partial<ReceiptItem>, total: number | null, [qty: string, price: string, paid: number]]>([
  ['told at a price', {qty: 16, price: 440_00}, null, ['150', '17,6', 2640_00]],
  ['misread beside their sum', {qty: 60, price: 440_00, amount: 2640_00}, 2640_00, ['150', '17,6', 2640_00]],
  ['whose printed sum was paid', {qty: 8, price: 450_00, amount: 2640_00}, 2640_00, ['150', '17,6', 2640_00]],
  ['told for a sum', {qty: 16, price: null, amount: 2640_00}, null, ['150', '17,6', 2640_00]],
  ['without a price', {qty: 16, price: 0}, null, ['150', '0', 0]],
])('a number of sacks that is put right to six leaves what is known of their price: %s', (_, item, total, [qty, price, paid]) => {
  // The number is replaced in two steps, each on the result of the one before, so what is known of
  // the price must outlast the step between.
  const sacks = {name: 'Клей плиточный 25 кг', unit: 'мешок', material_match: 'glue', ...item};
  let [line] = receiptLines([receiptItem(sacks)], CARDS, false, total);
  for (const packs of ['', '6']) line = {...line!, ...withPacks(line!, packs)};
  expect(line).toMatchObject({packs: '6', qty, price});
  expect(paidFor([line!], total)).toBe(paid);
  // On a card that counts sacks there are as many, for the same sum.
  const elsewhere = onCard(line!, 'sacks', CARDS);
  expect([elsewhere.qty, paidFor([elsewhere], total)]).toEqual(['6', paid]);
}); // prettier-ignore

test('the price that is typed for a sack holds for any number of them, whatever sum was told', () => {
  // Sixteen for 2840 ₽ come to 177,50 ₽ a sack. Once 440 ₽ is typed, the told sum no longer binds,
  // and the later change to six sacks follows the typed price.
  const told = {name: 'Клей плиточный 25 кг', unit: 'мешок', qty: 16, price: null, amount: 2840_00};
  let [line] = receiptLines([receiptItem({...told, material_match: 'glue'})], CARDS, false);
  line = {...line!, ...atPackPrice(line!, 440_00)};
  line = {...line, ...withPacks(line, '6')};
  expect([line.qty, line.price, paidFor([line], null)]).toEqual(['150', '17,6', 2640_00]);
});
