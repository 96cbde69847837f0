/*
 * Tries the ledger's upper limits from both sides: what goes beyond them must be refused with
 * TOO_MUCH, while records right at the limit must be booked and still add up. Each case starts
 * from open, which gives fresh books with an object, a material and a priced work, and short ways
 * to pay, to work and to write off. Some cases then write to the tables directly, to get rows that
 * the ledger's own functions would not have made.
 */
import {describe, expect, it} from 'vitest';
import {cashOps, writeoffs} from '#/db/schema/ledger';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {getJournal} from '#/ledger/feeds/journal';
import {createCashOp, deleteCashOp, getMonthSummary} from '#/ledger/money/cash';
import {getHomeMoney, zeroCostWriteoffs} from '#/ledger/money/home-money';
import {marginByObject} from '#/ledger/money/margin';
import {getObjectsFinance} from '#/ledger/objects/object-finance';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMove} from '#/ledger/stock/moves';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectRefused, TOO_MUCH} from '../../tests/books/books';
import {MARCH} from '../../tests/books/report-books';
import {openWorkBooks} from '../../tests/books/work-books';
import {MAX_AMOUNT, MAX_QTY} from './limits';

const DAY = '2026-03-10';
const BARCODE = 4601234567890;
/**
 * Two of these come to MAX_AMOUNT + 2, while one alone is still allowed, so only the sum of the
 * lines can be refused.
 */
const OVER_HALF = MAX_AMOUNT / 2 + 1;

function open() {
  const books = openWorkBooks();
  const {db, deps, object, material, priced, work} = books;
  const [site, cable] = [object(), material()];
  const wiring = priced(site);
  return {
    ...books,
    site,
    cable,
    wiring,
    pay: (amount: number) =>
      createCashOp(
        db,
        {kind: 'in', category: 'customer_payment', amount, op_date: DAY, object_id: site},
        deps,
      ),
    worked: (...lines: [qty: number, price: number][]) =>
      work(site, wiring, {
        items: lines.map(([qty, price]) => ({object_work_id: wiring, qty, price})),
      }),
    // Takes the cable unless another material is named.
    writeOff: (qty: number, material_id = cable) =>
      createManualWriteoff(db, {material_id, object_id: site, qty}, deps),
  };
}

type Books = ReturnType<typeof open>;

describe('beyond the limit the books refuse', () => {
  // The other figures are chosen so that the limit in question is the one overstepped. A barcode
  // bought at 0 costs nothing, so only its quantity is too much; 0.001 at MAX_AMOUNT + 1 comes to
  // about a thousandth of the limit, so only the price is. MAX_QTY at MAX_AMOUNT has both figures
  // just allowed, and only their product is beyond.
  it.each<[string, (books: Books) => unknown]>([
    ['a payment', ({pay}) => pay(MAX_AMOUNT + 1)],
    ['a payment without end', ({pay}) => pay(Infinity)],
    ['a barcode as the quantity bought', ({buy, cable}) => buy(cable, BARCODE, 15_00)],
    ['such a quantity that costs nothing', ({buy, cable}) => buy(cable, BARCODE, 0)],
    ['the price of a crumb', ({buy, cable}) => buy(cable, 0.001, MAX_AMOUNT + 1)],
    ['a line that no number can hold', ({buy, cable}) => buy(cable, MAX_QTY, MAX_AMOUNT)],
    [
      'a purchase whose lines add up to it',
      ({buy, cable}) => {
        const line = {material_id: cable, qty: 1, price: OVER_HALF};
        buy(cable, 1, 0, null, {items: [line, line]});
      },
    ],
    ['a volume of work', ({worked}) => worked([BARCODE, 0])],
    ['a price typed for work', ({worked}) => worked([0.001, MAX_AMOUNT + 1])],
    ['an output whose lines add up to it', ({worked}) => worked([1, OVER_HALF], [1, OVER_HALF])],
    ['a quantity written off', ({writeOff}) => writeOff(BARCODE)],
    [
      'a default price',
      ({db, deps}) =>
        createWorkType(db, {name: 'Щит', unit: 'шт', default_price: MAX_AMOUNT + 1}, deps),
    ],
    [
      'a price on an object',
      ({db, deps, wiring}) => setObjectWorkPrice(db, wiring, MAX_AMOUNT + 1, deps),
    ],
  ])('%s', (_, write) => {
    // Opened outside the expectation, so that an error while setting up can't be taken for the
    // refusal.
    const books = open();
    expectRefused(books.db, () => write(books), TOO_MUCH);
  });

  it('a write-off by what it costs', () => {
    const {db, cable, buy, writeOff} = open();
    buy(cable, 1, MAX_AMOUNT);
    // With one bought at MAX_AMOUNT, 1.001 costs a thousandth more than is allowed. Both
    // quantities are within MAX_QTY, so it is the cost that is refused.
    for (const qty of [1.001, MAX_QTY]) expectRefused(db, () => writeOff(qty), TOO_MUCH);
  });

  it('an edit of a purchase that makes a write-off cost as much', () => {
    const {db, deps, site, cable, buy, writeOff} = open();
    // The customer's material covers the whole write-off, which therefore costs nothing at first.
    // The edit leaves 1 of it, and the other MAX_QTY - 1 would have to be own material at
    // MAX_AMOUNT each.
    const brought = buy(cable, MAX_QTY, 0, site, {is_customer_supplied: true});
    buy(cable, 1, MAX_AMOUNT);
    writeOff(MAX_QTY);
    const items = [{material_id: cable, qty: 1, price: 0}];
    const less = {doc_date: DAY, object_id: site, is_customer_supplied: true, items};
    expectRefused(db, () => updatePurchase(db, brought, less, deps), TOO_MUCH);
  });

  it('a move of what several purchases brought', () => {
    const {db, deps, site, cable, buy} = open();
    // Each purchase is within the limit, and together they bring enough for the move: it is
    // refused for its size, not for want of stock.
    for (const qty of [MAX_QTY, 1]) buy(cable, qty, 0);
    const move = {material_id: cable, to_object_id: site, qty: MAX_QTY + 1, move_date: DAY};
    expectRefused(db, () => createMove(db, move, deps), TOO_MUCH);
  });

  it('to bring back a record of before the limit, which can still be deleted', () => {
    const {db, deps, pay} = open();
    const id = pay(1);
    // Written past the ledger's checks, as createCashOp would refuse such an amount.
    db.update(cashOps)
      .set({amount: BARCODE * 100})
      .run();
    deleteCashOp(db, id, deps);
    expectRefused(db, () => restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps), TOO_MUCH);
  });
});

describe('at the limit', () => {
  // The limit holds for a single record and not for a total: twenty payments at MAX_AMOUNT have to
  // add up exactly to twenty times that.
  it('records of every kind add up', () => {
    const {db, deps, site, cable, material, pay, buy, worked, writeOff} = open();
    for (let round = 0; round < 20; round++) {
      pay(MAX_AMOUNT);
      worked([MAX_QTY, 100]);
      buy(cable, 1, MAX_AMOUNT);
      writeOff(1);
      const drill = material({is_reusable: true, resource_objects: 1});
      buy(drill, 1, MAX_AMOUNT);
      createUse(db, {material_id: drill, object_id: site, use_date: DAY}, deps);
    }
    expect(getObjectsFinance(db).get(site)).toMatchObject({received: 20 * MAX_AMOUNT});
    expect(getMonthSummary(db, MARCH)).toMatchObject({earned: 20 * MAX_AMOUNT});
    // Of these only that they can be worked out is asked, not their figures.
    expect(() => [
      getHomeMoney(db, MARCH),
      marginByObject(db, MARCH),
      getJournal(db, {kind: 'all', ...MARCH}),
    ]).not.toThrow();
  });

  it('a write-off without a price is not offered a cost that the books would refuse', () => {
    const {db, deps, cable, buy, writeOff} = open();
    // Written off before anything was bought, so there is no price yet to refuse this quantity by.
    writeOff(MAX_QTY);
    const small = writeOff(1);
    deps.at(`${DAY}T18:00:00.000Z`);
    buy(cable, 1, MAX_AMOUNT);
    // As another device has entered them, which knew no price.
    db.update(writeoffs).set({cost: 0}).run();
    // At MAX_AMOUNT each, the write-off of 1 comes exactly to the limit and is offered; that of
    // MAX_QTY would go beyond it and must be left out. toMatchObject also compares the length of
    // the list, so a second entry would fail.
    expect(zeroCostWriteoffs(db)).toMatchObject([{ids: [small], total: MAX_AMOUNT}]);
  });
});
