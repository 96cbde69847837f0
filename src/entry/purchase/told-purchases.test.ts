/*
 * Checks how purchases entered by word are found by a receipt that comes later, and how they then
 * become what it says. openShop builds the books: tell enters a purchase, and photograph brings a
 * receipt job to its end, asks bookedBefore what the paper belongs to and changesByPaper how sure
 * that is. It changes no purchase by itself; a test calls the returned take to run takePaper, and
 * so can look at the match first. Whatever the paper should find or respect, such as write-offs
 * and payments, must be in the books before photograph is called. Sums are in kopecks, so 62_00 is
 * 62 roubles.
 */
import {eq, isNull, sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {materials, purchases, writeoffs} from '#/db/schema/ledger';
import {makingSum} from '#/entry/receipt/paid-sum';
import {bookedBefore} from '#/ledger/buying/booked-before';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, listCashOps} from '#/ledger/money/cash';
import {enqueueJob, getJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {enqueueReceipt} from '#/recognition/receipts/receipt-jobs';
import {openBooks} from '../../../tests/books/books';
import {RECEIPT} from '../../../tests/server/receipts';
import {changesByPaper, countDoubts, takePaper} from './taken-receipt';

/** What is told of a day's purchases, and photographed three days later. */
function openShop() {
  const books = openBooks('2026-03-09T08:00:00.000Z');
  const {db, deps, material} = books;
  const cards = {
    cable: material(),
    tape: material({name: 'Изолента', unit: 'шт'}),
    box: material({name: 'Подрозетник', unit: 'шт'}),
    clip: material({name: 'Клипса', unit: 'шт'}),
    sundries: material({name: 'Мелочёвка', unit: 'шт'}),
  };
  type Line = [card: keyof typeof cards, qty: number, price: number];
  // Day and shop are the same for what is told and what is printed, so a test names just what
  // differs. The values are spread last: items given there replace the lines altogether, which is
  // why some calls pass an empty list first.
  const bought = (lines: Line[], values: Partial<PurchaseInput> = {}): PurchaseInput => ({
    doc_date: '2026-03-09',
    supplier: 'База',
    items: lines.map(([card, qty, price]) => ({material_id: cards[card], qty, price})),
    ...values,
  });
  const tell = (lines: Line[], values?: Partial<PurchaseInput>) =>
    createManualPurchase(db, bought(lines, values), deps);
  // An undated paper keeps its doc_date as the purchase to be booked, and loses it only in what
  // the job has read. The total may be set apart from the lines, as for one half of a longer
  // receipt.
  const photograph = (paper: PurchaseInput, isDated = true, total = totalToStore(paper.items)) => {
    deps.at('2026-03-12T12:00:00.000Z');
    const id = enqueueReceipt(db, null, {photos: ['1']}, deps);
    // The job is taken and settled before it is read again, because takePaper marks the purchase
    // as read from a receipt only if the job has a result.
    takeJob(db, id, 0);
    const doc_date = isDated ? paper.doc_date : null;
    const result_json = JSON.stringify({...RECEIPT, total, doc_date});
    settleJob(db, id, {status: 'done', result_json});
    const before = bookedBefore(db, paper, getJob(db, id));
    // Anything but 'told' leaves the list empty. Then isSure comes out true, since no purchase
    // contradicts the paper, and take throws because it has nothing to replace. Both mean
    // something only beside the 'told' result.
    const told = before?.what === 'told' ? before.purchases.map(one => one.id) : [];
    const {isSure} = changesByPaper(db, told, paper);
    return {what: before?.what, told, isSure, take: () => takePaper(db, told, paper, id, deps)};
  };
  // Purchases with deleted_at set are left out, and the rest come by rising total. Expected lists
  // below have to be written in that order.
  const standing = () =>
    db
      .select({total: purchases.total, place: purchases.object_id})
      .from(purchases)
      .where(isNull(purchases.deleted_at))
      .orderBy(purchases.total)
      .all();
  return {...books, cards, bought, tell, photograph, standing};
}

type Shop = ReturnType<typeof openShop>;
type Lines = Parameters<Shop['tell']>[0];

// The sums tie the told lines to the printed ones: 2 at 6200_00 and 200 at 62_00 both make
// 12400_00, sundries for 4800_00 are 48 things at 100_00, and sundries for 900_00 are the 50 boxes
// at 18_00.
test.each<[string, Lines[], Lines, Partial<PurchaseInput>]>([
  [
    'of the very sum, with the metres misheard',
    [[['cable', 2, 6200_00]]],
    [['cable', 200, 62_00]],
    {},
  ],
  [
    'told as sundries for the very sum',
    [[['sundries', 1, 4800_00]]],
    [
      ['cable', 40, 100_00],
      ['tape', 4, 100_00],
      ['box', 4, 100_00],
    ],
    {},
  ],
  [
    'told in two breaths',
    [[['cable', 100, 62_00]], [['box', 50, 18_00]]],
    [
      ['cable', 100, 62_00],
      ['box', 50, 18_00],
    ],
    {},
  ],
  [
    'told in two breaths of one material',
    [[['cable', 100, 62_00]], [['cable', 50, 62_00]]],
    [['cable', 150, 62_00]],
    {},
  ],
  [
    'told in two breaths, the second as sundries',
    [[['cable', 100, 62_00]], [['sundries', 1, 900_00]]],
    [
      ['cable', 100, 62_00],
      ['box', 50, 18_00],
    ],
    {},
  ],
  [
    'with one number misheard and another name of the shop',
    [
      [
        ['tape', 5, 420_00],
        ['box', 20, 20_00],
        ['clip', 500, 1_30],
      ],
    ],
    [
      ['tape', 6, 420_00],
      ['box', 20, 20_00],
      ['clip', 500, 1_30],
    ],
    {supplier: 'ИП Гаджиев Р.М.'},
  ],
])('a purchase %s becomes what its paper says, once', (_, told, printed, other) => {
  const {tell, photograph, bought, standing, card, cards} = openShop();
  told.forEach(lines => tell(lines));
  // Of another day, and no part of it.
  tell([['tape', 1, 50_00]], {doc_date: '2026-03-05'});
  const paper = bought(printed, other);
  photograph(paper).take();
  // Both sides are sorted as text, which isn't the order of numbers but is the same for both, and
  // that is all the comparison needs.
  expect(
    standing()
      .map(({total}) => total)
      .sort(),
  ).toEqual([totalToStore(paper.items), 50_00].sort());
  // Tape is skipped because the purchase of 5 March lies on its card as well: with 6 printed there
  // would be 7 in stock.
  for (const [name, qty] of printed.filter(([name]) => name !== 'tape')) {
    expect(card(cards[name])[0]).toBe(qty);
  }
  // Photographed again, it is the receipt that is booked.
  expect(photograph(paper).what).toBe('receipt');
});

type Told = [lines: Lines, values?: Partial<PurchaseInput>];

const CABLE: Lines = [['cable', 100, 62_00]];
/**
 * A line of this kind has no material_id yet. takePaper gives it a told card if one fits, or else
 * a new one, before the lines are shared out by place.
 */
const newLine = (name: string, unit: string, qty: number, price: number): PurchaseLine => {
  return {new_material: {name, unit, is_consumable: false}, qty, price};
};
const DRILLS = newLine('Сверло', 'шт', 2, 300_00);

test('of two that are alike the paper corrects the one of its day', () => {
  const {tell, photograph, bought} = openShop();
  // Both purchases agree in material, quantity, price and shop, so the day alone can choose
  // between them. The ids come in the order of the dates, and the first is dropped.
  const [, ofDay] = ['2026-03-07', '2026-03-09'].map(doc_date => tell(CABLE, {doc_date}));
  expect(photograph(bought(CABLE, {doc_date: '2026-03-09'})).told).toEqual([ofDay]);
});

test.each<[string, Told, Told]>([
  ['other material for another sum', [CABLE], [[['tape', 5, 70_00]]]],
  ['a purchase two days later', [CABLE, {doc_date: '2026-03-11'}], [[['cable', 150, 62_00]]]],
  ['a lorry for another place', [CABLE], [[['cable', 15000, 62_00]], {object_id: null}]],
  [
    'a can of the same from another shop for another place',
    [
      [
        ['cable', 60, 62_00],
        ['tape', 5, 70_00],
      ],
      {supplier: 'Магазин у дома'},
    ],
    [
      [
        ['tape', 5, 75_00],
        ['box', 50, 18_00],
      ],
      {object_id: null, supplier: 'База Строй'},
    ],
  ],
  ['what the customer gave', [CABLE, {is_customer_supplied: true}], [CABLE]],
  ['what he bought himself', [CABLE], [CABLE, {is_customer_supplied: true}]],
])('the paper is another purchase: %s', (_, [lines, values], [printed, other]) => {
  const {tell, photograph, bought, object} = openShop();
  const object_id = object();
  // Told and printed share the object unless a row overrides it. A null in the row is a value too:
  // it replaces the object and sends the paper to the warehouse.
  tell(lines, {object_id, ...values});
  expect(photograph(bought(printed, {object_id, ...other})).what).toBeUndefined();
});

// Sure means the same day and, besides, either the same sum or quantities that aren't far off.
// From 100 m to 5 m with another sum is unsure, from 3 rolls to 2 is sure, and sundries are sure
// only for the exact 6200_00. The same lines told for another day are never sure.
test.each<[string, boolean, Told, Told]>([
  ['with a line that was forgotten', true, [CABLE], [[...CABLE, ['box', 50, 18_00]]]],
  ['as sundries for the very sum', true, [[['sundries', 1, 6200_00]]], [CABLE]],
  ['as sundries for a round sum', false, [[['sundries', 1, 6000_00]]], [CABLE]],
  ['with more than is printed', false, [CABLE], [[['cable', 5, 70_00]]]],
  ['with far less than is printed', false, [CABLE], [[['cable', 250, 62_00]]]],
  ['with less than is printed', true, [CABLE], [[['cable', 150, 62_00]]]],
  ['with one more than is printed', true, [[['tape', 3, 200_00]]], [[['tape', 2, 200_00]]]],
  ['with a digit too many', false, [[['cable', 1000, 62_00]]], [[...CABLE, ['box', 50, 18_00]]]],
  ['before one more was bought', false, [[['tape', 10, 200_00]]], [[['tape', 1, 200_00]]]],
  ['with a rounded number', true, [[['cable', 105, 62_00]]], [CABLE]],
  [
    'with one number of three misheard',
    true,
    [[...CABLE, ['tape', 4, 90_00], ['box', 50, 18_00]]],
    [[...CABLE, ['tape', 3, 90_00], ['box', 50, 18_00]]],
  ],
  ['in a shop of another name', true, [CABLE], [CABLE, {supplier: 'ИП Гаджиев Р.М.'}]],
  [
    'by the short name of the shop, with a line that was forgotten and for another place',
    true,
    [CABLE, {supplier: 'Леруа'}],
    [[...CABLE, ['box', 100, 18_00]], {supplier: 'ООО «Леруа Мерлен Восток»', object_id: 'дача'}],
  ],
  ['for another day', false, [CABLE, {doc_date: '2026-03-10'}], [CABLE]],
  [
    'of which the paper has another thing in its number',
    false,
    [[['box', 2, 0]]],
    [[], {items: [DRILLS]}],
  ],
  [
    'under another name, with a line that was forgotten',
    true,
    [CABLE],
    [[], {items: [newLine('ВВГнг 3х2,5', 'м', 100, 62_00), DRILLS]}],
  ],
])('whether a purchase told %s is surely that of the paper: %s', (_, isSure, told, printed) => {
  const {tell, photograph, bought} = openShop();
  tell(...told);
  // The purchase is found in the unsure rows too: isSure doesn't decide the match, it only says
  // how far to rely on it. Nothing is taken here, so the object in a row needn't exist in the
  // books.
  expect(photograph(bought(...printed))).toMatchObject({what: 'told', isSure});
});

test.each([
  ['the very figures', 62_00, 'told'],
  ['another price', 60_00, undefined],
])(
  'one thing of three that were told is known under the name of its own paper by %s',
  (_, price, what) => {
    const {tell, photograph, bought} = openShop();
    tell([...CABLE, ['tape', 3, 90_00], ['box', 50, 18_00]]);
    // The paper comes to 6209_00 and the told purchase to 7370_00, and no name is shared. What is
    // left to join them is 100 m at 62_00, so a price of 60_00 loses the match.
    const items = [newLine('ВВГнг 3х2,5', 'м', 100, price), newLine('Пакет', 'шт', 1, 9_00)];
    expect(photograph(bought([], {items})).what).toBe(what);
  },
);

const PRIMER = newLine('Грунт контактный', 'шт', 1, 1400_00);
const ROLLER = newLine('Ролик малярный', 'шт', 1, 200_00);
const BAG = newLine('Пакет', 'шт', 1, 9_00);

// The primer and the roller cost what was told as tape and box, 1400_00 and 200_00, under names
// that are new to the books. The sacks keep their card and differ only in number, 9 on the paper
// against 8 or 12.
test.each<[string, number, Lines, PurchaseLine[]]>([
  ['and a bag that nobody told', 9, [['tape', 1, 1400_00], ['box', 1, 200_00]], [PRIMER, ROLLER, BAG]],
  ['and a sack more than was told', 8, [['tape', 1, 1400_00]], [PRIMER]],
  ['and fewer sacks than were told', 12, [['tape', 1, 1400_00]], [PRIMER, BAG]],
])('both of two told purchases are found by their paper with other names %s', (_, sacks, more, printed) => {
  const {tell, photograph, bought, standing} = openShop();
  const told = [tell([['clip', sacks, 560_00]]), tell(more)];
  // Of that day, too, and half of it is printed.
  tell([['box', 1, 1400_00], ['cable', 20, 62_00]]);
  const paper = bought([], {items: [...bought([['clip', 9, 560_00]]).items, ...printed]});
  const found = photograph(paper);
  expect(found).toMatchObject({told, isSure: true});
  found.take();
  // The third purchase is 1400_00 for the box and 1240_00 for 20 m of cable. It comes first
  // because the smallest of these papers makes 6440_00.
  expect(standing().map(({total}) => total)).toEqual([2640_00, totalToStore(paper.items)]);
}); // prettier-ignore

test('what was bought the next day stays beside the paper of what was told in part', () => {
  const {tell, photograph, bought} = openShop();
  const own = tell(CABLE);
  // The paper has tape as well, but these 50 were bought a day after its date. They must neither
  // be found nor be swallowed by the printed 100.
  tell([['tape', 50, 5_00]], {doc_date: '2026-03-10'});
  expect(photograph(bought([...CABLE, ['tape', 100, 5_00]])).told).toEqual([own]);
});

test.each<[string, Lines, texts: string[], total: number]>([
  ['as it was adds nothing', [], [], 6200_00],
  [
    'with one thing more adds only that',
    [['box', 5, 200_00]],
    ['Добавится: Подрозетник, 5\u00a0шт.'],
    7200_00,
  ],
])('a purchase that is told again %s, and no recording', (_, more, texts, total) => {
  const {db, deps, tell, bought, standing} = openShop();
  const noon = tell(CABLE);
  // A recording isn't a receipt, so takePaper takes no files from this job and doesn't mark the
  // purchase as read from one. Otherwise the sound file would end up among the photos.
  const context = {kind: 'voice_receipt', object_id: null, ctx: {}} as const;
  const job = enqueueJob(db, {payload_uri: 'told.m4a', context}, deps);
  const again = bought([...CABLE, ...more]);
  const before = bookedBefore(db, again, getJob(db, job));
  expect(before).toMatchObject({what: 'part', purchases: [{id: noon}]});
  expect(changesByPaper(db, [noon], again)).toEqual({texts, isSure: true});
  const whole = takePaper(db, [noon], again, job, deps);
  expect(standing()).toMatchObject([{total}]);
  expect(getPurchaseForEdit(db, whole)!.photos).toEqual([]);
});

test('another purchase of that day stays beside the paper', () => {
  const {tell, photograph, bought} = openShop();
  // This one covers the paper in full. The next has its material but another shop and quantity,
  // and the last has nothing that is printed, so neither may be drawn in.
  const own = tell([['cable', 100, 62_00]]);
  tell([['cable', 50, 62_00]], {supplier: 'Рынок'});
  tell([['clip', 500, 1_30]]);
  expect(photograph(bought([['cable', 100, 62_00]])).told).toEqual([own]);
});

test('what is told after its paper was booked is compared with that, and not with an earlier one of a nearer sum', () => {
  const {db, deps, tell, bought} = openShop();
  const photo_uris = ['file:///1.jpg'];
  tell([['cable', 100, 62_00]], {photo_uris, doc_date: '2026-03-07'});
  const paper = bought(
    [
      ['cable', 100, 62_00],
      ['tape', 9, 90_00],
    ],
    {photo_uris},
  );
  const today = createManualPurchase(db, paper, deps);
  // What is told now makes 6100_00. The paper of 7 March with 6200_00 is nearer than the one of
  // the day with 7010_00, yet the day comes before the sum.
  expect(bookedBefore(db, bought([['cable', 100, 61_00]]))?.purchases[0].id).toBe(today);
});

test('what was used of a told purchase costs what its paper says', () => {
  const {db, deps, tell, photograph, bought, object, cards} = openShop();
  const house = object();
  tell([['cable', 2, 6200_00]]);
  // Told as 2 m, the cable goes below zero when 126 m are used. The paper brings 200 m at 62_00,
  // and the write-off, booked at the told price before, has to be costed again at 7812_00.
  const used = {object_id: house, material_id: cards.cable, qty: 126};
  createManualWriteoff(db, used, deps);
  photograph(bought([['cable', 200, 62_00]])).take();
  expect(db.select().from(writeoffs).all()).toMatchObject([{qty: 126, cost: 126 * 62_00}]);
});

// Told were 20 at 62_50, which is a round 1250_00, while 65_25 makes 1305_00. That gap is accepted
// if the paper is older than the telling or has no date, but not if it was printed days later;
// then the sum must be exact.
test.each<[string, boolean, number, string, boolean]>([
  ['of no day that reads', true, 65_25, '2026-03-12', false],
  ['printed days before it was told', true, 65_25, '2026-03-06', true],
  ['printed days after it was told', false, 65_25, '2026-03-12', true],
  ['of the very sum, printed days after it was told', true, 62_50, '2026-03-12', true],
])(
  'a paper %s finds what was told with a round sum: %s',
  (_, isFound, price, doc_date, isDated) => {
    const {tell, photograph, bought} = openShop();
    // Without a shop the match rests on material, sum and day.
    const told = tell([['cable', 20, 62_50]], {supplier: null});
    const paper = bought([['cable', 20, price]], {doc_date});
    expect(photograph(paper, isDated).told).toEqual(isFound ? [told] : []);
  },
);

// Each pair is cable and box at one object. With lines of 80 and 75, the first object takes all 80
// and then 20 more to reach its 100; the last one gets the other 55, five more than it was told.
// The boxes go where sundries were told, since nothing told there is on the paper.
test.each<[string, Lines[], Lines, number[][]]>([
  [
    'as it was told',
    [CABLE, [['cable', 50, 62_00]]],
    [['cable', 150, 62_00]],
    [
      [100, 0],
      [50, 0],
    ],
  ],
  [
    'in two lines, with a little more than was told',
    [CABLE, [['cable', 50, 62_00]]],
    [
      ['cable', 80, 62_00],
      ['cable', 75, 60_00],
    ],
    [
      [100, 0],
      [55, 0],
    ],
  ],
  [
    'and what was told as sundries',
    [CABLE, [['sundries', 1, 900_00]]],
    [...CABLE, ['box', 50, 18_00]],
    [
      [100, 0],
      [0, 50],
    ],
  ],
])('each object keeps what was told for it: %s', (_, told, printed, lies) => {
  // Where the paper was entered for must make no difference, because everything told here has an
  // object of its own. So each case runs for the first object and again for none.
  for (const isForFirst of [false, true]) {
    const {tell, photograph, bought, object, at, cards, standing} = openShop();
    const places = told.map(lines => {
      const object_id = object();
      tell(lines, {object_id});
      return object_id;
    });
    const paper = bought(printed, {object_id: isForFirst ? places[0]! : null});
    photograph(paper).take();
    const lying = places.map(place => [cards.cable, cards.box].map(card => at(card, place)[0]));
    expect(lying).toEqual(lies);
    // Split between two objects, the purchases still add up to the paper: no line is lost or
    // booked twice.
    expect(standing().reduce((sum, {total}) => sum + total, 0)).toBe(totalToStore(paper.items));
  }
});

test.each<[string, Partial<PurchaseLine>, cards: string[]]>([
  ['of its unit, quantity and price', {}, ['Кабель']],
  ['in another quantity', {qty: 5}, ['Кабель', 'ВВГнг 3х2,5']],
  ['at another price', {price: 900_00}, ['Кабель', 'ВВГнг 3х2,5']],
])('a new name on the paper is told material %s', (_, other, names) => {
  const {db, deps, tell, bought, object, cards} = openShop();
  const object_id = object();
  const told = tell(CABLE, {object_id});
  // The told cable is used up before the paper comes. If its card is kept, this write-off stays
  // covered by the printed 100 m and costs 6200_00; with a new card beside it, the told one is no
  // longer backed by a purchase.
  createManualWriteoff(db, {object_id, material_id: cards.cable, qty: 100}, deps);
  const card = {name: 'ВВГнг 3х2,5', unit: 'м', is_consumable: false};
  const paper = bought([], {items: [{new_material: card, qty: 100, price: 62_00, ...other}]});
  const isSame = names.length === 1;
  const changes = changesByPaper(db, [told], paper).texts.join();
  expect(changes.includes('В чеке названо иначе: Кабель - «ВВГнг 3х2,5».')).toBe(isSame);
  expect(changes.includes('уйдёт')).toBe(!isSame);
  takePaper(db, [told], paper, undefined, deps);
  // The other cards of the shop are counted in pieces, so metres pick out just the told cable and
  // whatever card the paper has added.
  const bearing = db.select().from(materials).where(eq(materials.unit, 'м')).all();
  expect(bearing.map(({name}) => name)).toEqual(names);
  if (isSame) expect(db.select().from(writeoffs).all()).toMatchObject([{cost: 6200_00}]);
});

test.each([
  ['stays on its card', 60, [40, 0]],
  ['goes over to the printed one', 0, [0, 100]],
])(
  'told material of which the paper names another known card %s once %i m are used',
  (_, qty, lies) => {
    const {db, deps, tell, photograph, bought, object, cards, material, card} = openShop();
    const printed = material({name: 'ВВГнг 3х2,5'});
    const object_id = object();
    tell(CABLE, {object_id});
    // With 60 m used, 40 m are in stock, less than the 100 that would be taken back, so the paper
    // takes over the told card and 40 stay. Unused, all 100 can go, and the printed card gets its
    // own 100.
    if (qty > 0) createManualWriteoff(db, {object_id, material_id: cards.cable, qty}, deps);
    // With what was forgotten, its sum is another, too.
    const {items} = bought([['box', 50, 18_00]]);
    const line = {material_id: printed, qty: 100, price: 65_00};
    photograph(bought([], {items: [line, ...items]})).take();
    expect([cards.cable, printed].map(id => card(id)[0])).toEqual(lies);
  },
);

test.each<[string, Lines, Lines, total?: number]>([
  ['alone', [], []],
  ['on the other half of one receipt', [], [], 8300_00],
  ['with a bag that nobody told', [], [['clip', 1, 9_00]]],
  ['and a third thing was told', [['tape', 3, 90_00]], []],
  ['and a third thing was told without a price', [['tape', 3, 0]], []],
  ['with a bag, and a third thing was told without a price', [['tape', 3, 0]], [['clip', 1, 9_00]]],
  ['with a bag, of four that were told', [['tape', 3, 90_00], ['sundries', 1, 500_00]], [['clip', 1, 9_00]]],
])('what was told and used stays beside the paper of the other thing %s, until its own comes', (_, told, printed, total) => {
  const {db, deps, tell, photograph, bought, standing, object, at, cards} = openShop();
  const object_id = object();
  tell([['cable', 10, 510_00], ['box', 1, 3200_00], ...told], {object_id});
  createManualWriteoff(db, {object_id, material_id: cards.box, qty: 1}, deps);
  // The cable and any bag are on the first paper; the box and whatever else was told wait for the
  // second. Together cable and box make 8300_00, the total that one row gives for the whole
  // receipt.
  const [first, second] = [[['cable', 10, 510_00], ...printed], [['box', 1, 3200_00], ...told]].map(
    lines => bought(lines as Lines, {object_id}),
  ) as [PurchaseInput, PurchaseInput];
  for (const paper of [first, second]) {
    // An undefined total falls back to the sum of the paper's own lines, as default parameters do.
    const found = photograph(paper, true, total);
    expect(found).toMatchObject({what: 'told', isSure: true});
    found.take();
    // The one box was used, so zero means that its purchase still stands. Had the first paper
    // removed it, the object would be at minus one. A bag for 9_00 is far too cheap to be the box
    // for 3200_00 under another name.
    expect([cards.cable, cards.box].map(card => at(card, object_id)[0])).toEqual([10, 0]);
    const totals = [first, second].map(({items}) => totalToStore(items)).sort((a, b) => a - b);
    expect(standing().map(({total}) => total)).toEqual(totals);
  }
}); // prettier-ignore

test.each([
  ['delivery', 'other', 'Доставка', false],
  ['a tool that the paper has as one', 'tools', 'Перфоратор', true],
] as const)(
  'material of the price of %s that was told is bought, too',
  (_, category, note, isPrinted) => {
    const {db, deps, tell, bought, photograph} = openShop();
    const told = {kind: 'out', category, amount: 500_00, op_date: '2026-03-09', note} as const;
    tell([['cable', 20, 78_00]], {expenses: [told]});
    deps.at('2026-03-09T18:00:00.000Z');
    const paper = bought([['cable', 20, 78_00]], {expenses: isPrinted ? [told] : []});
    const card = {name: 'Герметик', unit: 'шт', is_consumable: false} as const;
    const printed = [...paper.items, {new_material: card, qty: 1, price: 500_00}];
    photograph({...paper, items: printed}).take();
    // The goods are 1560_00 for cable and 500_00 for the sealant. The told expense of the same
    // 500_00 stays beside them: an equal amount doesn't turn it into that material, and printed
    // again as a tool it isn't paid twice.
    expect(listCashOps(db).map(({amount}) => amount)).toEqual([2060_00, 500_00]);
  },
);

test('the delivery on the paper of a told purchase is paid once, beside that of another shop', () => {
  const {db, deps, tell, bought, photograph} = openShop();
  const delivery = {kind: 'out', category: 'other', amount: 600_00, op_date: '2026-03-09'} as const;
  const expenses = [{...delivery, note: 'Доставка'}];
  const delivered = () => listCashOps(db).filter(({note}) => note === 'Доставка').length;
  tell([['tape', 40, 70_00]], {supplier: 'Петрович', expenses});
  // Expenses are looked up by the created_at of their purchase. The cable has to be told at
  // another moment than the tape, or the tape's delivery would count as its own and the one on the
  // paper would be dropped.
  deps.at('2026-03-09T18:00:00.000Z');
  tell(CABLE);
  photograph(bought(CABLE, {expenses})).take();
  expect(delivered()).toBe(2);
  // Here the delivery is told together with its goods, which brings the count to three, and the
  // paper must add none.
  tell([['box', 50, 18_00]], {expenses});
  photograph(bought([['box', 50, 18_00]], {expenses})).take();
  expect(delivered()).toBe(3);
});

test.each([
  ['another day', {op_date: '2026-03-10'}],
  ['an object, and is photographed for none', {object_id: 'house'}],
  ['round figures', {amount: 600_00}],
])('delivery that was told for %s is paid once', (_, other) => {
  const {db, tell, bought, photograph, object} = openShop();
  const house = object();
  const printed = {kind: 'out', category: 'other', amount: 599_50, op_date: '2026-03-09'} as const;
  // The table is built before there are books, so 'house' only marks the row, and the real id
  // replaces it here. A row without the key spreads false, which adds nothing.
  const told = {...printed, ...other, ...('object_id' in other && {object_id: house})};
  tell(CABLE, {doc_date: told.op_date, object_id: house, expenses: [told]});
  const lifting = {...printed, note: 'Подъём'};
  // The told payment answers for one printed expense and is then used up. Otherwise the lifting,
  // of the same 599_50, would pass for told as well and never be booked.
  photograph(bought(CABLE, {expenses: [printed, lifting]})).take();
  const paid = listCashOps(db).filter(({category}) => category === 'other');
  const amounts = [null, 'Подъём'].map(note => paid.find(one => one.note === note)?.amount);
  expect([paid.length, ...amounts]).toEqual([2, told.amount, lifting.amount]);
});

test.each<[string, string | null | undefined, (string | null)[]]>([
  ['typed there by itself', 'house', ['house', 'house']],
  ['typed by itself for no object', null, ['house', null]],
  ['forgotten', undefined, ['house', 'house']],
])(
  'services on a paper that was photographed for none go where its purchase is, with the delivery %s',
  (_, typed, paid) => {
    const {db, deps, tell, bought, photograph, object} = openShop();
    const house = object();
    // Null stays null, and any name becomes the id of the one house, which exists only once the
    // books are open.
    const place = (name: string | null) => name && house;
    const delivery = {kind: 'out', category: 'other', amount: 600_00} as const;
    const op = {...delivery, op_date: '2026-03-09', note: 'Доставка'};
    const drill = {...op, category: 'tools', amount: 4000_00} as const;
    tell(CABLE, {object_id: house});
    deps.at('2026-03-09T18:00:00.000Z');
    if (typed !== undefined) createCashOp(db, {...op, object_id: place(typed)}, deps);
    // Of one sum, they are two all the same.
    const expenses = [{...op, note: 'Доставка товара'}, {...op, note: 'Подъём'}, drill];
    photograph(bought(CABLE, {object_id: null, expenses})).take();
    const placesOf = (kind: string) =>
      listCashOps(db).flatMap(({category, object_id}) => (category === kind ? [object_id] : []));
    // A delivery typed by itself is recognised and keeps its own place. What is new follows the
    // goods to the house although the paper was entered for none. The drill serves every object,
    // so it keeps the empty place from the paper.
    expect(placesOf('other')).toEqual(paid.map(place));
    expect(placesOf('tools')).toEqual([null]);
  },
);

test('a receipt opens beside an expense that only a newer version of the app can change', () => {
  const {db, deps, tell, bought, photograph} = openShop();
  const told = {kind: 'out', category: 'other', amount: 500_00, op_date: '2026-03-09'} as const;
  tell([['cable', 20, 78_00]], {expenses: [told]});
  // Raw SQL puts the category straight into the row, past the functions that book an operation.
  // Matching has to read such a row without failing.
  db.run(sql`UPDATE cash_ops SET category = 'rent' WHERE category = 'other'`);
  deps.at('2026-03-09T18:00:00.000Z');
  expect(photograph(bought([['cable', 20, 78_00]])).what).toBe('told');
});

test('names what goes, changes and comes by the paper', () => {
  const {db, tell, bought} = openShop();
  const told = tell([...CABLE, ['clip', 500, 1_30], ['tape', 1, 120_00]]);
  // The clips were told for 650_00 and aren't printed, but the paper has 990_00 of things that
  // nobody told. They may be the clips under another name, so the clips leave the purchase.
  const paper = bought([
    ['cable', 5, 70_00],
    ['tape', 1, 130_00],
    ['box', 50, 18_00],
  ]);
  const card = {name: 'Хомут', unit: 'шт', is_consumable: false};
  const items = [...paper.items, {new_material: card, qty: 9, price: 10_00}];
  // The tape changes from 120_00 to 130_00 and isn't mentioned, because the texts compare
  // quantities and not prices.
  expect(changesByPaper(db, [told], {...paper, items}).texts).toEqual([
    'Изменится: Кабель, 100\u00a0м → 5\u00a0м.',
    'Нет в чеке и уйдёт из закупки: Клипса, 500\u00a0шт.',
    'Добавится: Подрозетник, 50\u00a0шт; Хомут, 9\u00a0шт.',
  ]);
  // This paper has nothing that wasn't told, so no money is left to account for clips and tape,
  // and they stay as a purchase of their own.
  expect(changesByPaper(db, [told], bought(CABLE)).texts).toEqual([
    'Нет в чеке и останется отдельной закупкой: Клипса, 500\u00a0шт; Изолента, 1\u00a0шт.',
  ]);
});

test('the paper goes to its object, or else each line to where it was told to be', () => {
  const lines: Lines = [
    ['cable', 100, 62_00],
    ['box', 50, 18_00],
  ];
  // The place comes as a function because the id of the house is made inside, anew for each run.
  const taken = (place: (house: string) => string | null) => {
    const {tell, photograph, bought, standing, object} = openShop();
    const house = object();
    tell([lines[0]!]);
    tell([lines[1]!], {object_id: house});
    photograph(bought(lines, {object_id: place(house)})).take();
    return standing().map(({total, place}) => [total, place === house]);
  };
  // The cable was told for no object, so it follows the paper: entered for the house, it joins the
  // boxes there in one purchase of 7100_00. Entered for none, it stays apart with 6200_00.
  expect(taken(house => house)).toEqual([[7100_00, true]]);
  expect(taken(() => null)).toEqual([
    [900_00, true],
    [6200_00, false],
  ]);
});

test('glue that was told in kilos keeps them by a paper that counts sacks', () => {
  const {db, deps, tell, bought, object, card, material, standing} = openShop();
  const glue = material({name: 'Клей', unit: 'кг'});
  const told = [object(), null].map((object_id, i) =>
    tell([], {object_id, items: [{material_id: glue, qty: [175, 75][i]!, price: 24_80}]}),
  );
  // Told were 175 and 75 kilos at 24_80, in all 6200_00. Ten sacks at 620_07 make 6200_70, close
  // enough to be the same 250 kilos, while 900_00 makes 9000_00 and leaves the unit in doubt.
  const paper = (price: number) =>
    bought([], {items: [{material_id: glue, qty: 10, price, written_unit: 'шт'}]});
  expect(countDoubts(db, paper(900_00), 'в чеке', told)).toEqual([
    '«Клей», 10 кг: в чеке «шт», на складе «кг» - пересчитайте количество в кг.',
  ]);
  expect(countDoubts(db, paper(620_07), 'в чеке', told)).toEqual([]);
  expect(changesByPaper(db, told, paper(620_07)).texts).toEqual([]);
  takePaper(db, told, paper(620_07), undefined, deps);
  expect(card(glue)[0]).toBe(250);
  // The kilos are those that were told, but the money is the paper's, 70 kopecks more. No single
  // price in whole kopecks gives that sum for 250, so it is checked over the purchases as a whole.
  expect(standing().reduce((sum, {total}) => sum + total, 0)).toBe(6200_70);
});

test.each([
  ['17,60 ₽ a kilo', 3, 440_00, 75],
  ['a price that no kopecks make', 8, 560_00, 240],
])(
  'plaster told in kilos at %s stays on its card by a paper that prints sacks of another name',
  (_, sacks, price, kilos) => {
    const {db, tell, bought, photograph, card, material, standing} = openShop();
    const plaster = material({name: 'Штукатурка гипсовая', unit: 'кг'});
    const paid = sacks * price;
    const line = {material_id: plaster, qty: kilos, price: Math.round(paid / kilos)};
    // Eight sacks at 560_00 are 4480_00, and 240 kilos at the rounded 18_67 would be 80 kopecks
    // more. makingSum fits the lines to what was really paid, so the sums can be compared.
    const told = [tell([], {items: makingSum([line], paid)})];
    // Name, unit and quantity all differ from the told plaster. The sum is what gives this line
    // the told card, and then the told kilos replace the sacks.
    const mix = {...newLine('Смесь сухая KNAUF', 'шт', sacks, price), written_unit: 'шт'};
    const found = photograph(bought([], {items: [mix, newLine('Диск', 'шт', 1, 900_00)]}));
    expect(found).toMatchObject({told, isSure: true});
    found.take();
    expect(card(plaster)[0]).toBe(kilos);
    expect(standing().map(({total}) => total)).toEqual([paid + 900_00]);
    expect(db.select().from(materials).where(eq(materials.name, 'Диск')).all()).toMatchObject([
      {avg_price: 900_00},
    ]);
  },
);

test.each([true, false])(
  'sacks that the sum books at two prices are asked about as one: new %s',
  isNew => {
    const {db, material} = openBooks();
    const [card, paint] = ['Шпаклёвка', 'Краска'].map(name => {
      return {name, unit: 'кг', is_consumable: false};
    });
    const known = isNew ? {new_material: card!} : {material_id: material(card)};
    const other = {new_material: paint!, qty: 1, price: 483_35, written_unit: 'кг'};
    // Six at 483_33 fall two kopecks short of 2900_00, so the sum is booked as two lines with
    // different prices. The question must still be one and name all 6, whether the card is new or
    // known.
    const items = makingSum([{...known, qty: 6, price: 483_33, written_unit: 'мешок'}], 2900_00);
    expect(items).toHaveLength(2);
    const doubts = countDoubts(db, {items: [...items, other]}, 'вы сказали');
    expect(doubts).toEqual([expect.stringMatching(/^«Шпаклёвка», 6 кг: вы сказали «мешок»/)]);
  },
);
