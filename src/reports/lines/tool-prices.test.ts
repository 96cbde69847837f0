/*
 * Checks which price a reusable tool carries on a report when its receipt, its card or a typed
 * price changes at different stages. `openBill` sets up a tool, its use on a site and a stored
 * March report, and returns small actions over them. The table scenarios run some of these in
 * order and then read the lines afresh, so the result shows what reached a draft, a sent or an
 * accepted bill. `changedReports` tells whether the change also counts as news for the site.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, test} from 'vitest';
import {materials} from '#/db/schema/ledger';
import type {ReportLine} from '#/domain';
import {lineAmount, overrideLinePrice} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {createUse} from '#/ledger/stock/reusable';
import {createReport, saveDraft} from '#/reports/records/records';
import {acceptReport, sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {reportDraft, startLines} from './draft-lines';
import {changedReports} from './report-changes';

/**
 * Prices are whole hundredths of a rouble: this is 185 000.00, ten times the 18 500.00 that
 * `correctReceipt` puts in its place.
 */
const MISTYPED = 185_000_00;

/** A bill with a chaser that was entered at ten times its price. */
function openBill({isBought = true} = {}) {
  const books = openReportBooks();
  const {db, deps, site, material, buy} = books;
  const chaser = material({name: 'Штроборез', unit: 'шт', is_reusable: true});
  const buyTool = (price: number) => buy(chaser, 1, price);
  // `correctReceipt` looks the purchase up by this id, so it needs a bill opened with `isBought`
  // true.
  const receipt = isBought ? buyTool(MISTYPED) : '';
  createUse(db, {material_id: chaser, object_id: site, use_date: '2026-03-10'}, deps);
  const id = createReport(db, site, () => startLines(db, site, MARCH), deps, MARCH);
  deps.at('2026-04-05T10:00:00.000Z');

  // Reads the report again on each call, so a price changed since the last save shows up here;
  // `save` and `send` take their lines from it at the moment they run.
  const lines = () => reportDraft(db, site, MARCH, [], id).lines;
  const save = (change: (line: ReportLine) => ReportLine = line => line) =>
    saveDraft(db, id, {period: MARCH, lines: lines().map(change)}, deps);
  const send = () => sendReport(db, id, {period: MARCH, lines: lines(), format: 'pdf'}, deps);
  return {
    ...{db, deps, site, id, lines, save, send, buyTool},
    correctReceipt: () => {
      const {purchase, items, photos} = getPurchaseForEdit(db, receipt)!;
      const corrected = items.map(item => ({...item, price: 18_500_00}));
      updatePurchase(db, receipt, {...purchase, items: corrected, photo_uris: photos}, deps);
    },
    askOnCard: (bill_price: number) =>
      updateMaterial(db, chaser, {...getMaterialOrThrow(db, chaser), bill_price}, deps),
    type: (price: number) => save(line => overrideLinePrice(line, price)),
    accept: () => {
      send();
      acceptReport(db, id, deps);
    },
  };
}

type Bill = ReturnType<typeof openBill>;

test.each<[string, (bill: Bill) => void, price: number, changes?: number]>([
  ['its receipt is corrected', ({correctReceipt}) => correctReceipt(), 18_500_00],
  ['its card asks for a price', ({askOnCard}) => askOnCard(500_00), 500_00],
  [
    'its card asks for a price after an earlier version had stored it as a typed one',
    ({db, save, askOnCard}) => {
      // Flags the stored line as overridden though its price was not typed. The card's 500.00 must
      // still win, so the flag alone doesn't hold the old price.
      db.run(sql`update report_lines set price_overridden = 1`);
      save();
      askOnCard(500_00);
    },
    500_00,
  ],
  [
    'its card asks for a price after another was typed',
    ({type, askOnCard}) => {
      // The typed 700.00 outranks the card's 500.00, even though the card came later.
      type(700_00);
      askOnCard(500_00);
    },
    700_00,
  ],
  [
    'its card asks for a price after the bill went out',
    ({send, askOnCard}) => {
      send();
      askOnCard(500_00);
    },
    MISTYPED,
  ],
  [
    'its receipt is corrected after the bill went out',
    ({send, correctReceipt}) => {
      // A sent bill takes over a corrected receipt and is reported once as changed, while the
      // card's price in the row before leaves it as it was. Once accepted, as in the next row, it
      // keeps even the mistyped price.
      send();
      correctReceipt();
    },
    18_500_00,
    1,
  ],
  [
    'its receipt is corrected after the bill was accepted',
    ({accept, correctReceipt}) => {
      accept();
      correctReceipt();
    },
    MISTYPED,
  ],
  [
    'its card asks for a price after the bill was taken back',
    ({db, deps, id, send, askOnCard}) => {
      send();
      withdrawReport(db, id, deps);
      askOnCard(500_00);
    },
    500_00,
  ],
])('a tool is billed at its own price when %s', (_, happen, price, changes = 0) => {
  const bill = openBill();
  happen(bill);
  expect(bill.lines().map(line => line.price_billed)).toEqual([price]);
  expect(changedReports(bill.db, bill.site)).toHaveLength(changes);
});

// Spread over 50 objects, the share goes from 3.70 to just 37.00, yet the line bills the full 1
// 850.00 and the sent report counts as changed.
test("a tool's corrected receipt is news for its bill, though the object bears but a small share of it", () => {
  const {db, deps, site, material, buy} = openReportBooks();
  const panel = material({name: 'Щит', is_reusable: true, resource_objects: 50});
  const receipt = buy(panel, 1, 185_00);
  createUse(db, {material_id: panel, object_id: site, use_date: '2026-03-10'}, deps);
  const id = createReport(db, site, () => startLines(db, site, MARCH), deps, MARCH);
  const lines = () => reportDraft(db, site, MARCH, [], id).lines;
  sendReport(db, id, {period: MARCH, lines: lines(), format: 'pdf'}, deps);
  const {purchase, items} = getPurchaseForEdit(db, receipt)!;
  const corrected = items.map(item => ({...item, price: 1_850_00}));
  updatePurchase(db, receipt, {...purchase, items: corrected}, deps);
  expect(lines()).toMatchObject([{price_billed: 1_850_00}]);
  expect(changedReports(db, site)).toHaveLength(1);
});

// Three shares of 333.33 come to 999.99 and are expected back as 1 000.00; three of 33.32 come to
// 99.96 and stay so.
test.each([
  ['to the rouble', 1_000_00, 1_000_00],
  ['as near as its shares tell', 99_97, 99_96],
])('a device that never had a tool bills its price %s: %d', (_, price, there) => {
  const {db, deps, site, material, buy} = openReportBooks();
  const panel = material({name: 'Щит', is_reusable: true, resource_objects: 3});
  buy(panel, 1, price);
  createUse(db, {material_id: panel, object_id: site, use_date: '2026-03-10'}, deps);
  const billed = () => startLines(db, site, MARCH).map(line => line.price_billed);
  expect(billed()).toEqual([price]);
  // With the average price gone, the shares are what the price is worked out from.
  db.update(materials).set({avg_price: 0}).run();
  expect(billed()).toEqual([there]);
});

// A missing price is filled in even after acceptance, unlike a wrong one, which an accepted bill
// keeps. A typed price, a quantity of 0 or a price from the card holds against the late receipt,
// and then nothing is reported as changed.
describe('a tool that was used before its receipt is billed at its price once that has come', () => {
  const RECEIPT = 18_500_00;
  test.each<[string, (bill: Bill) => void, price: number, changes: number]>([
    ['in a draft', () => {}, RECEIPT, 0],
    ['in a stored draft', ({save}) => save(), RECEIPT, 0],
    ['in a bill that went out', ({send}) => send(), RECEIPT, 1],
    ['in one that was accepted', ({accept}) => accept(), RECEIPT, 1],
    [
      'but where another was typed',
      ({type, accept}) => {
        type(700_00);
        accept();
      },
      700_00,
      0,
    ],
    [
      'but where it was left out',
      ({save, accept}) => {
        save(line => ({...line, qty_billed: 0}));
        accept();
      },
      0,
      0,
    ],
    [
      'but where its card had asked for one',
      ({askOnCard, accept}) => {
        askOnCard(500_00);
        accept();
      },
      500_00,
      0,
    ],
  ])('%s', (_, happen, price, changes) => {
    const bill = openBill({isBought: false});
    expect(bill.lines().map(line => line.price_billed)).toEqual([0]);
    happen(bill);
    bill.buyTool(RECEIPT);
    // Compares amounts and not unit prices, so a line left out with quantity 0 comes to 0 whatever
    // its price is.
    const billed = bill.lines().map(line => lineAmount(line.qty_billed, line.price_billed));
    expect(billed).toEqual([price]);
    expect(changedReports(bill.db, bill.site)).toHaveLength(changes);
  });
});
