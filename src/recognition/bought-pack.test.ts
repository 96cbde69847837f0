/*
 * Checks how much one pack of a material is taken to hold, judged by earlier purchases. All tests
 * but the last store a receipt as it was read in `llm_raw` beside the ledger lines it became in
 * `items`, and then ask `boughtPack`, which answers null where no pack can be told. The last one
 * gives `packAsBefore` plain entries and needs no books. Money is in hundredths of a rouble, so
 * `500_00` is 500 ₽.
 */
import {expect, test} from 'vitest';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {livePurchases, openBooks} from '../../tests/books/books';
import {receiptItem, RECEIPT} from '../../tests/server/receipts';
import {boughtPack, packAsBefore} from './bought-pack';
import {withWriteoff} from './voice/followed-writeoffs';

test('a sack holds what was counted for it at the latest receipt', () => {
  const {db, deps, material} = openBooks();
  const [glue, paint] = [material(), material()];
  expect(boughtPack(db, glue)).toBeNull();
  const items = [receiptItem({qty: 3, price: 500_00, amount: 1500_00})];
  const answer = {llm_raw: JSON.stringify({...RECEIPT, items}), source: 'receipt_llm'} as const;
  // 75 кг of it make 1 500 ₽.
  const lines = [
    {material_id: glue, qty: 75, price: 20_00},
    {material_id: paint, qty: 3, price: 10_00},
  ];
  // The glue's 75 × 20 ₽ equals the 1500 ₽ of the three printed sacks, so one holds 75 / 3 = 25.
  // The paint comes to 30 ₽, a sum the receipt doesn't have, and gets null.
  createManualPurchase(db, {doc_date: '2026-03-10', items: lines, ...answer}, deps);
  expect([glue, paint].map(id => boughtPack(db, id))).toEqual([25, null]);
  deps.at('2026-03-11T12:00:00.000Z');
  // One of 5 кг besides is no sack.
  const small = receiptItem({qty: 1, price: 150_00, amount: 150_00});
  const llm_raw = JSON.stringify({...RECEIPT, items: [small]});
  const besides = [{material_id: glue, qty: 5, price: 30_00}];
  // The same 150 ₽, but printed as 5 rather than 1: counted against 5 кг that makes 1 for each,
  // which is a weight and no pack.
  const weighed = JSON.stringify({...RECEIPT, items: [{...small, qty: 5}]});
  createManualPurchase(db, {doc_date: '2026-03-11', items: besides, ...answer, llm_raw}, deps);
  expect(boughtPack(db, glue)).toBe(25);
  // Nor does what was weighed out, however often.
  for (const doc_date of ['2026-03-12', '2026-03-13', '2026-03-14']) {
    createManualPurchase(db, {doc_date, items: besides, ...answer, llm_raw: weighed}, deps);
  }
  expect(boughtPack(db, glue)).toBe(25);
});

test('a sack holds what it does also where a discount has lowered its price', () => {
  const {db, deps, material} = openBooks();
  const [plaster, paint] = [material(), material()];
  const items = [[20, 9200_00] as const, [1, 800_00] as const].map(([qty, amount]) =>
    receiptItem({qty, price: amount / qty, amount}),
  );
  // The items add up to 10 000 ₽ and the total is 9500 ₽, so 5% came off. The plaster's 500 ×
  // 17.48 ₽ = 8740 ₽ is 95% of its printed 9200 ₽, and 500 / 20 gives 25.
  const llm_raw = JSON.stringify({...RECEIPT, items, total: 9500_00});
  const lines = [
    {material_id: plaster, qty: 500, price: 17_48},
    {material_id: paint, qty: 1, price: 760_00},
  ];
  const bought = {doc_date: '2026-03-10', items: lines, source: 'receipt_llm', llm_raw} as const;
  createManualPurchase(db, bought, deps);
  expect(boughtPack(db, plaster)).toBe(25);
});

test('a pack is such as was bought for the object, if any was', () => {
  const {db, deps, object, material} = openBooks();
  const [grout, flat] = [material({name: 'Затирка'}), object()];
  for (const [object_id, packs, pack] of [
    [null, 4, 5],
    [flat, 2, 2],
  ] as const) {
    // The pack's size doubles as the last digit of the day: the purchase without an object falls
    // on the 15th, the flat's on the 12th. The flat's 2 therefore can't come from being the
    // latest.
    deps.at(`2026-03-1${pack}T12:00:00.000Z`);
    const items = [receiptItem({name: `Затирка ${pack} кг`, qty: packs, amount: 1200_00})];
    const llm_raw = JSON.stringify({...RECEIPT, items});
    const qty = packs * pack;
    const bought = [{material_id: grout, qty, price: 1200_00 / qty}];
    const input = {doc_date: '2026-03-10', object_id, items: bought, llm_raw};
    createManualPurchase(db, {...input, source: 'receipt_llm'}, deps);
  }
  const objects = [flat, object()];
  // The second object has bought nothing itself and falls back on the purchase without an object.
  expect(objects.map(id => boughtPack(db, grout, id))).toEqual([2, 5]);
  // Also where it is chosen for what he has told.
  const told = {key: 0, include: true, said: 'затирка', unit: 'пачка', qty: '3', reason: ''};
  const line = {...told, material_id: null};
  const used = objects.map(id => withWriteoff(db, [line], 0, {material_id: grout}, id)[0]!.qty);
  // Three packs were told: 3 × 2 for the flat, 3 × 5 for the other object.
  expect(used).toEqual(['6', '15']);
});

test('sacks of which nobody has named the sum tell by their card', () => {
  const {db, deps, material} = openBooks();
  const putty = material();
  // With no price to compare, `material_match` ties the item to its ledger line: 50 / 2 = 25.
  const told = receiptItem({material_match: putty, qty: 2, unit: 'мешок', price: null});
  const llm_raw = JSON.stringify({...RECEIPT, total: 1267_00, items: [told]});
  const items = [{material_id: putty, qty: 50, price: 25_34}];
  const bought = {doc_date: '2026-03-10', items, source: 'voice_llm', llm_raw} as const;
  const id = createManualPurchase(db, bought, deps);
  expect(boughtPack(db, putty)).toBe(25);
  // One went back.
  deps.at('2026-03-11T12:00:00.000Z');
  // Set against the two sacks told, the corrected 25 would make 12.5; the expected answer stays at
  // what was first counted.
  updatePurchase(db, id, {...bought, items: [{...items[0]!, qty: 25}]}, deps);
  expect(boughtPack(db, putty)).toBe(25);
});

// The clips' name speaks of 100 pieces, so both ways of counting tell a pack: 2 / 2 = 1 and 200 /
// 2 = 100. The socket's name gives no pack size, and 2 / 2 is then no pack.
test.each([
  ['СВП зажимы 1,5 мм 100 шт', 2, 1],
  ['СВП зажимы 1,5 мм 100 шт', 200, 100],
  ['Розетка', 2, null],
])('«%s», of which two were printed and %d counted, comes in packs of %s', (name, qty, pack) => {
  const {db, material, buy} = openBooks();
  const clips = material({name, unit: 'шт'});
  const items = [receiptItem({name, qty: 2, unit: 'шт', price: 640_00, amount: 1280_00})];
  const llm_raw = JSON.stringify({...RECEIPT, items});
  buy(clips, qty, 1280_00 / qty, null, {source: 'receipt_llm', llm_raw});
  expect(boughtPack(db, clips)).toBe(pack);
});

test.each([0, 1500_00])('lines of one sum don’t tell what a coil of one of them holds: %s', sum => {
  const {db, deps, material, object} = openBooks();
  const [cable, box] = [material(), material()];
  // Both items have the same sum, so the cable's 100 could belong to the item of 30 as well as to
  // that of 100. With a sum of 0 the goods are entered as the customer's own.
  const items = [30, 100].map(qty => receiptItem({qty, price: 0, amount: sum}));
  const llm_raw = JSON.stringify({...RECEIPT, items});
  const lines = [
    {material_id: cable, qty: 100, price: sum / 100},
    {material_id: box, qty: 30, price: sum / 30},
  ];
  const brought = {object_id: object(), is_customer_supplied: sum === 0};
  const input = {doc_date: '2026-03-10', items: lines, ...brought, llm_raw};
  createManualPurchase(db, {...input, source: 'receipt_llm'}, deps);
  expect(boughtPack(db, cable)).toBeNull();
});

test('a sack holds what it did, whatever its purchases were corrected to', () => {
  const {db, deps, material} = openBooks();
  const glue = material();
  // Four sacks are printed, so the 100 first entered make 25 each. Taken from the corrected
  // amounts, 125 would make 31.25 and 75 would make 18.75.
  const items = [receiptItem({qty: 4, price: 500_00})];
  const answer = {llm_raw: JSON.stringify({...RECEIPT, items}), source: 'receipt_llm'} as const;
  const bought = (qty: number, price: number) => [{material_id: glue, qty, price}];
  const buy = (day: string, qty: number, price: number) => {
    deps.at(`${day}T09:00:00.000Z`);
    return createManualPurchase(db, {doc_date: day, items: bought(qty, price), ...answer}, deps);
  };
  // A sack more, another price, and one that went back.
  for (const [day, qty, price] of [
    ['2026-03-03', 125, 20_00],
    ['2026-03-05', 100, 21_00],
    ['2026-03-08', 75, 20_00],
  ] as const) {
    const id = buy(day, 100, 20_00);
    deps.at(`${day}T15:00:00.000Z`);
    updatePurchase(db, id, {doc_date: day, items: bought(qty, price)}, deps);
  }
  expect(boughtPack(db, glue)).toBe(25);
  // Where the sack itself was wrong, the correction holds.
  const miscounted = buy('2026-03-09', 160, 12_50);
  deps.at('2026-03-09T15:00:00.000Z');
  // The sum stays at about 2000 ₽ (160 × 12.50 and 120 × 16.67) and only the count changes, unlike
  // in the corrections above. So the new count is believed: 120 / 4 = 30 instead of 40.
  updatePurchase(db, miscounted, {doc_date: '2026-03-09', items: bought(120, 16_67)}, deps);
  expect(boughtPack(db, glue)).toBe(30);
  // The first live purchase has to be the miscounted one: with it gone, the earlier ones tell 25
  // again.
  deletePurchase(db, livePurchases(db)[0]!.id, deps);
  expect(boughtPack(db, glue)).toBe(25);
});

// A name without a size gets the 2 of the small packs. A size is found despite capitals and a
// space before the unit, and one that was never bought, 900 г, gives null rather than another
// size's pack.
test.each([
  ['Затирка серая', 2],
  ['ЗАТИРКА 2000 Г', 2],
  ['Затирка 900г', null],
  ['Затирка ведро 5000г', 5],
])('«%s» holds what a pack of no other size held before: %s', (called, pack) => {
  const small = ['2000г', '2000г', '2000г'].map(size => ({
    name: `Затирка ${size}`,
    qty: 6,
    pack: 2,
  }));
  const bucket = {name: 'Затирка 5000г', qty: 5, pack: 5};
  expect(packAsBefore([...small, bucket], called)).toBe(pack);
});
