import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import type {ReportLine} from '#/domain';
import {overrideLinePrice} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {createUse} from '#/ledger/stock/reusable';
import {createReport, saveDraft} from '#/reports/records/records';
import {acceptReport, sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {reportDraft, startLines} from './draft-lines';
import {changedReports} from './report-changes';

const MISTYPED = 185_000_00;

/** A bill with a chaser that was entered at ten times its price. */
function openBill() {
  const books = openReportBooks();
  const {db, deps, site, material, buy} = books;
  const chaser = material({name: 'Штроборез', unit: 'шт', is_reusable: true});
  const receipt = buy(chaser, 1, MISTYPED);
  createUse(db, {material_id: chaser, object_id: site, use_date: '2026-03-10'}, deps);
  const id = createReport(db, site, () => startLines(db, site, MARCH), deps, MARCH);
  deps.at('2026-04-05T10:00:00.000Z');

  const lines = () => reportDraft(db, site, MARCH, [], id).lines;
  const save = (change: (line: ReportLine) => ReportLine = line => line) =>
    saveDraft(db, id, {period: MARCH, lines: lines().map(change)}, deps);
  return {
    ...{db, deps, site, id, lines, save},
    correctReceipt: () => {
      const {purchase, items, photos} = getPurchaseForEdit(db, receipt)!;
      const corrected = items.map(item => ({...item, price: 18_500_00}));
      updatePurchase(db, receipt, {...purchase, items: corrected, photo_uris: photos}, deps);
    },
    askOnCard: (bill_price: number) =>
      updateMaterial(db, chaser, {...getMaterialOrThrow(db, chaser), bill_price}, deps),
    type: (price: number) => save(line => overrideLinePrice(line, price)),
    send: () => sendReport(db, id, {period: MARCH, lines: lines(), format: 'pdf'}, deps),
  };
}

type Bill = ReturnType<typeof openBill>;

test.each<[string, (bill: Bill) => void, price: number, changes?: number]>([
  ['its receipt is corrected', ({correctReceipt}) => correctReceipt(), 18_500_00],
  ['its card asks for a price', ({askOnCard}) => askOnCard(500_00), 500_00],
  [
    'its card asks for a price after an earlier version had stored it as a typed one',
    ({db, save, askOnCard}) => {
      db.run(sql`update report_lines set price_overridden = 1`);
      save();
      askOnCard(500_00);
    },
    500_00,
  ],
  [
    'its card asks for a price after another was typed',
    ({type, askOnCard}) => {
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
      send();
      correctReceipt();
    },
    18_500_00,
    1,
  ],
  [
    'its receipt is corrected after the bill was accepted',
    ({db, deps, id, send, correctReceipt}) => {
      send();
      acceptReport(db, id, deps);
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
