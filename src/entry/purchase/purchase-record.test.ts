/*
 * Opens the purchase form on books from `openBooks`, changes its lines as a user would, saves it
 * and reads the result back from the ledger. The `save` helper takes the same path as the form's
 * own functions: purchaseLines, then purchaseInput, then savePurchase. Cases therefore edit
 * `opened.start.lines` between opening and saving. What is checked afterwards is the purchases,
 * the stock, the buy list and the jobs that were waiting.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {addBuyItem, listOpenBuy, setBuyDone} from '#/ledger/buying/buy-list';
import {addReadJob, listJobs} from '#/ledger/jobs/jobs';
import {listMaterials} from '#/ledger/stock/materials';
import {listTrash} from '#/ledger/trash/trash';
import {livePurchases, openBooks} from '../../../tests/books/books';
import {RECEIPT, receiptItem} from '../../../tests/server/receipts';
import {makingSum} from '#/entry/receipt/paid-sum';
import {countedAsBefore, purchaseInput, purchaseLines} from './purchase-form';
import type {OpenedPurchase, PurchaseParams} from './purchase-record';
import {openPurchase, savePurchase} from './purchase-record';
import {countDoubts} from './taken-receipt';

const TODAY = '2026-03-10';

function openForm() {
  const books = openBooks();
  // The assertion only quiets the type: an edit of a purchase that is gone still returns null, and
  // a case below counts on that.
  const open = (params: PurchaseParams = {}) => openPurchase(books.db, params, TODAY)!;
  /** Saves the form as it was opened, with a price where one is missing. */
  const save = (opened: OpenedPurchase, price = '10') => {
    const {fromCustomer} = opened.start;
    // Only an empty price is filled in; a typed '0' is a non-empty string and stays. For a
    // customer's material purchaseLines books 0 whatever stands here.
    const priced = opened.start.lines.map(line => ({...line, price: line.price || price}));
    const items = purchaseLines(priced, fromCustomer)!;
    const read = {items, docDate: opened.date, fromCustomer};
    const input = purchaseInput(opened.start, read);
    return savePurchase(books.db, opened, input, books.deps);
  };
  return {...books, open, save};
}

describe('opening the form', () => {
  it('starts on the object it was opened from, or on the warehouse', () => {
    const {open, object} = openForm();
    const house = object();
    expect(open({objectId: house}).start.place).toBe(house);
    expect(open({objectId: 'gone'}).start.place).toBeNull();
    expect(open()).toMatchObject({date: TODAY, start: {place: null, lines: [{qty: ''}]}});
  });

  it('shows a saved purchase as it was typed, and saves it unchanged', () => {
    const {open, save, db, object, material, buy, card, at} = openForm();
    const [house, cable] = [object(), material()];
    const photo_uris = ['a.jpg', 'b.jpg', 'c.jpg'];
    const raw = {source: 'receipt_llm' as const, llm_raw: '{"total": 5}'};
    const input = {supplier: 'База', photo_uris, doc_date: '2026-02-01', ...raw};
    const editId = buy(cable, 2.5, 4550, house, input);

    // With an `editId` the other two parameters have no effect: the place comes from the purchase
    // itself, and no item of the buy list is attached.
    const opened = open({editId, objectId: object('Гараж'), buyId: 'ignored'});
    expect(opened).toMatchObject({
      date: '2026-02-01',
      start: {place: house, supplier: 'База', photos: photo_uris},
    });
    expect(opened.start.lines).toEqual([{key: 0, material_id: cable, qty: '2,5', price: '45,5'}]);

    save(opened);
    // Saving replaces the purchase under another id, so the old id opens nothing and the new one
    // has to be looked up.
    expect(open({editId})).toBeNull();
    // 2.5 × 4550 = 11375, the same sum as before the edit.
    expect(livePurchases(db)).toMatchObject([{supplier: 'База', total: 11375, object_id: house}]);
    const saved = open({editId: livePurchases(db)[0]!.id}).edited!;
    expect(saved.photos).toEqual(photo_uris);
    // The input from the form has neither `source` nor `llm_raw`, so these can only have been
    // carried over from the old purchase.
    expect(saved.purchase).toMatchObject(raw);
    // The stock still shows 2.5, so the old purchase was taken out before the new one counted.
    expect([card(cable), at(cable, house)]).toEqual([
      [2.5, 0, 4550],
      [2.5, 0],
    ]);
  });
});

test.each([
  ['with a sum', null, false],
  ['at a price for one', 215_00, true],
])(
  'a quantity told anew settles the sum of a purchase that was told %s: %s',
  (_, price, isToldAnew) => {
    const {open, material, buy} = openForm();
    const tap = material({name: 'Кран', unit: 'шт'});
    // 20 taps for 430000 are 21500 each. With no price told, that sum stands against the new
    // quantity; with the price told, 10 taps can simply be worked out anew.
    const read = {total: null, items: [{name: 'Кран', qty: 20, price, amount: 4300_00}]};
    const told = {source: 'voice_llm', llm_raw: JSON.stringify(read)} as const;
    const editId = buy(tap, 20, 215_00, null, told);
    expect(open({editId, materialId: tap, qty: '10'})).toMatchObject({isToldAnew});
    // Once the rest went back to the shop, the quantity counts as told anew even where a sum was
    // told.
    expect(open({editId, materialId: tap, qty: '10', returned: '10'}).isToldAnew).toBe(true);
  },
);

test.each<[string, string, string, string[]]>([
  ['another card', 'paint', '3', ['«Краска», 3 л: в закупке «кг», на складе «л» - пересчитайте количество в л.']],
  ['another card, counted anew', 'paint', '4', []],
  ['another card of its unit', 'plaster', '3', []],
  ['its own card', 'glue', '3', []],
])('a booked line of glue on %s is asked about as it has to be', (_, card, qty, asked) => {
  const {open, db, material, buy} = openForm();
  const cards: Record<string, string> = {
    glue: material({name: 'Клей', unit: 'кг'}),
    paint: material({name: 'Краска', unit: 'л'}),
    plaster: material({name: 'Штукатурка', unit: 'кг'}),
  };
  const {start} = open({editId: buy(cards.glue!, 3, 440_00)});
  // The lines keep their keys and change only card and quantity, because countedAsBefore finds the
  // old line by its key and an unchanged quantity. At 3 the glue's «кг» is still the written unit
  // and clashes with «л»; at 4 no old line matches, so nothing is asked.
  const lines = start.lines.map(line => ({...line, material_id: cards[card]!, qty}));
  const items = purchaseLines(lines, false)!;
  const counted = countedAsBefore(items, lines, start.lines, listMaterials(db));
  expect(countDoubts(db, {items: counted}, 'в закупке')).toEqual(asked);
}); // prettier-ignore

test.each([
  ['as it stands', {}, 500_00],
  ['of which another was bought', {qty: '60'}, 1000_00],
  ['at another price', {price: '20'}, 600_00],
])('a sack whose sum no price per kilo makes is one line: %s', (_, typed, total) => {
  const {open, save, db, material, buy} = openForm();
  // 30 × 1667 is 50010 and not 50000, so the sum can only be booked as two lines at different
  // prices.
  const items = makingSum([{material_id: material({unit: 'кг'}), qty: 30, price: 16_67}], 500_00);
  expect(items).toHaveLength(2);
  const opened = open({editId: buy('', 0, 0, null, {items})});
  // The form shows one line at the rounded price and keeps the exact one in `paid`.
  expect(opened.start.lines).toMatchObject([{qty: '30', price: '16,67'}]);
  // At 60 kilos the exact price still holds and gives 100000, where 16,67 would give 100020. A
  // typed 20 no longer rounds to the same kopeck, so `paid` is dropped and 30 × 2000 gives 60000.
  opened.start.lines = opened.start.lines.map(line => ({...line, ...typed}));
  save(opened);
  expect(livePurchases(db)).toMatchObject([{total}]);
});

test('closes what was told of it, but leaves alone what he enters it from', () => {
  const {open, save, db, deps, object, material} = openForm();
  const [house, cable] = [object(), material()];
  // Adds a dictated receipt that has been read and waits to be accepted. Its price of 1000 kopecks
  // equals the '10' that `save` fills in, so quantity alone tells the two jobs apart.
  const tell = (qty: number) => {
    const items = [
      receiptItem({name: 'Кабель', material_match: cable, qty, unit: 'м', price: 10_00}),
    ];
    const context = {kind: 'voice_receipt', object_id: house, ctx: {today: TODAY}} as const;
    const told = {...RECEIPT, doc_date: TODAY, items, total: qty * 10_00};
    return addReadJob(db, {created_at: deps.now()}, context, told, deps).id;
  };
  const waiting = () => listJobs(db, ['done']).map(({id}) => id);
  const [, other] = [tell(50), tell(7)] as const;
  const opened = open({objectId: house});
  opened.start.lines = [{...opened.start.lines[0]!, material_id: cable, qty: '50'}];
  save(opened);
  // Buying 50 closes the job that told of 50 and moves it to the trash; the one for 7 still waits.
  expect(waiting()).toEqual([other]);
  expect(listTrash(db, deps)).toHaveLength(1);
  // Opened from the job itself, the same purchase matches it just as well, but this job must stay
  // in the list and out of the trash.
  const byHand = open({objectId: house, jobId: other});
  byHand.start.lines = [{...byHand.start.lines[0]!, material_id: cable, qty: '7'}];
  save(byHand);
  expect(waiting()).toEqual([other]);
  expect(listTrash(db, deps)).toHaveLength(1);
});

test('closes one of two alike purchases that were told', () => {
  const {open, save, db, deps, object, material} = openForm();
  const [house, cable] = [object(), material()];
  const context = {kind: 'voice_receipt', object_id: house, ctx: {today: TODAY}} as const;
  const coil = receiptItem({name: 'Кабель', material_match: cable, qty: 50, price: 10_00});
  const told = {...RECEIPT, doc_date: TODAY, items: [coil], total: 500_00};
  // Runs twice, for two jobs with the same contents.
  for (const _ of 'ab') addReadJob(db, {created_at: deps.now()}, context, told, deps);
  const opened = open({objectId: house});
  opened.start.lines = [{...opened.start.lines[0]!, material_id: cable, qty: '50'}];
  save(opened);
  // One purchase accounts for one of them; the other may be a second purchase and has to stay.
  expect(listJobs(db, ['done'])).toHaveLength(1);
});

describe('the buy list', () => {
  it('takes over what the customer brings, and ticks it off', () => {
    const {open, save, db, deps, object, material, at} = openForm();
    const [house, cable] = [object(), material()];
    const item = {name: '', material_id: cable, qty: 7.5, object_id: house};
    const buyId = addBuyItem(db, {...item, who: 'customer'}, deps);
    const others = addBuyItem(db, {...item, who: 'self'}, deps);

    // The item's own object takes precedence over the one passed in the parameters.
    const opened = open({buyId, objectId: object('Гараж')});
    expect(opened.start).toMatchObject({
      place: house,
      fromCustomer: true,
      lines: [{material_id: cable, qty: '7,5'}],
    });
    save(opened);
    // The second figure is the customer's stock, kept apart from the owner's.
    expect(at(cable, house)).toEqual([0, 7.5]);
    // The same card in the same amount stays open for the one who buys it himself: a customer's
    // delivery doesn't cover it.
    expect(listOpenBuy(db).map(({id}) => id)).toEqual([others]);
  });

  it('gives the purchase to its own item first, which keeps open what is lacking', () => {
    const {open, save, db, deps, material} = openForm();
    const item = {name: '', material_id: material(), who: 'self'} as const;
    // The other item is the older one and would be used up by 4 of the 15. The item that the form
    // was opened for goes first instead, so 20 - 15 leaves 5 and the other keeps its 4.
    const [other, own] = [4, 20].map(qty => addBuyItem(db, {...item, qty}, deps));
    const opened = open({buyId: own});
    opened.start.lines = opened.start.lines.map(line => ({...line, qty: '15'}));
    save(opened);
    expect(listOpenBuy(db)).toMatchObject([
      {id: other, qty: 4},
      {id: own, qty: 5},
    ]);
  });

  it.each([30, 20])(
    'keeps open what is wanted elsewhere when its own item is ticked off by hand, with %s of 30 bought',
    qty => {
      const {open, save, db, deps, object, material} = openForm();
      const item = {name: '', material_id: material(), qty: 30, who: 'self'} as const;
      const [own, other] = ['Дом', 'Дача'].map(name =>
        addBuyItem(db, {...item, object_id: object(name)}, deps),
      ) as [string, string];
      // Ticked off before the form opens, the item leaves `buyId` null, so saving isn't refused,
      // but `enteredFor` still names it. That keeps the purchase from being counted towards the
      // other object.
      setBuyDone(db, own, true, deps);
      const opened = open({buyId: own});
      opened.start.lines = opened.start.lines.map(line => ({...line, qty: String(qty)}));
      save(opened);
      expect(listOpenBuy(db)).toMatchObject([{id: other, qty: 30}]);
    },
  );

  it('is left alone by an edit', () => {
    const {open, save, db, deps, material, buy} = openForm();
    const cable = material();
    const editId = buy(cable, 5, 100);
    addBuyItem(db, {name: '', material_id: cable, qty: 1, who: 'self'}, deps);
    // An edit returns before the branch that books a new receipt, so the item for 1 stays open
    // though the purchase has 5 of the same card.
    save(open({editId}));
    expect(listOpenBuy(db)).toHaveLength(1);
  });

  it('has delivery no longer that was entered as an expense', () => {
    const {open, db, deps} = openForm();
    const opened = open({buyId: addBuyItem(db, {name: 'Доставка', who: 'self'}, deps)});
    const expense = {kind: 'out', category: 'other', amount: 500_00, op_date: TODAY} as const;
    // Calls savePurchase directly, since the form's only line has no material and purchaseLines
    // would give null. With no items there is no purchase to tick anything off, so savePurchase
    // closes the item itself.
    savePurchase(db, opened, {doc_date: TODAY, items: [], expenses: [expense]}, deps);
    expect(listOpenBuy(db)).toEqual([]);
  });

  it('takes the purchase back with it when it can not be written', () => {
    const {open, save, db, deps, material, card} = openForm();
    const cable = material();
    const buyId = addBuyItem(db, {name: '', material_id: cable, qty: 1, who: 'self'}, deps);
    // The trigger makes any update of `buy_items` fail, and with it the ticking off inside the
    // transaction.
    db.run(sql`create temp trigger full before update on buy_items
      begin select raise(abort, 'disk full'); end`);
    expect(() => save(open({buyId}))).toThrow();
    // Neither the purchase nor its stock may remain, or a second try would book it twice.
    expect([livePurchases(db), card(cable)]).toEqual([[], [0, 0, 0]]);
  });
});
