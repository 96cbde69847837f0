import {expect, test} from 'vitest';
import type {ReportLine} from '#/domain';
import {extraLine, linesToStore} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {periodMoney} from '#/ledger/money/home-money';
import {marginByObject} from '#/ledger/money/margin';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createUse, deleteUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {setObjectMarkup} from '#/reports/records/markup';
import {createReport, saveSentEdits} from '#/reports/records/records';
import {acceptReport, sendReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {addStockMaterial} from './additions';
import {reportDraft, startLines} from './draft-lines';
import {workRows} from './period-model';

const DAYS = {from: '2026-03-10', to: '2026-03-20'};

type Change = (lines: ReportLine[], site: Books) => ReportLine[];
type Books = ReturnType<typeof openSite>;

/** A lamp at 1 000 ₽ with 5 m of pipe at 100 ₽, 20 m of cable at 70 ₽ and a drill at 300 ₽, all material but that at +10 %. */
function openSite() {
  const books = openReportBooks();
  const {db, deps, site: object_id, priced, work, material, buy} = books;
  setObjectMarkup(db, object_id, 'material', 10, deps);
  const [cable, pipe, wire] = ['Кабель', 'Труба', 'Провод'].map(name => material({name}));
  for (const id of [cable!, wire!]) buy(id, 100, 70_00);
  const receipt = buy(pipe!, 100, 100_00);
  const drill = material({name: 'Бур', is_reusable: true, bill_price: 300_00});
  buy(drill, 1, 900_00);
  const lamp = priced('Светильник', 1_000_00);
  const lamps = work(lamp, 1, '2026-03-11', {writeoffs: [{material_id: pipe!, qty: 5}]});
  const used = {material_id: cable!, object_id, for_date: '2026-03-10'};
  const laid = createManualWriteoff(db, {...used, qty: 20}, deps);
  const {id: drilled} = createUse(
    db,
    {material_id: drill, object_id, use_date: '2026-03-12'},
    deps,
  );
  return {...books, receipt, lamp, lamps, used, laid, drilled, wire: wire!, pipe: pipe!};
}

function openBilledSite(change: Change) {
  const books = openSite();
  const {db, deps, site, laid, used} = books;
  const linesNow = (id?: string) => {
    const {lines, includeMaterials} = reportDraft(db, site, DAYS, workRows(db, site, DAYS), id);
    return linesToStore(lines, includeMaterials);
  };
  const id = createReport(db, site, () => startLines(db, site, DAYS), deps);
  const lines = change(linesNow(), books);
  sendReport(db, id, {period: DAYS, lines, format: 'pdf'}, deps);
  deps.at('2026-04-06T09:00:00.000Z');
  return {
    ...{...books, id},
    correct: (values: Partial<typeof used & {qty: number}>) =>
      updateWriteoff(db, laid, {...used, qty: 20, ...values}, deps),
    renew: () => saveSentEdits(db, id, linesNow(id), deps),
    debt: () => getObjectFinance(db, site).debt / 100,
    revenue: () => {
      const {billed, margin} = getObjectFinance(db, site);
      const [row] = marginByObject(db, MARCH).filter(({id: object}) => object === site);
      expect([row?.revenue, row?.margin]).toEqual([billed, margin]);
      expect(periodMoney(db, MARCH).revenue).toBe(billed);
      return billed / 100;
    },
  };
}

const typed =
  (values: Partial<ReportLine>): Change =>
  lines =>
    lines.map(line => (line.name === 'Кабель' ? {...line, ...values, is_adjusted: true} : line));
const asRecorded: Change = lines => lines;
const dearer = typed({price_billed: 100_00, price_overridden: true});
const fewer = typed({qty_billed: 15});
/** 1 000 + 550 + 1 540 + 300 − 90 = 3 300 */
const rounded: Change = lines => [...lines, extraLine('Скидка', 'шт', 1, -90_00)];
const onlyBilled: Change = (lines, {db, deps, site, wire}) => {
  const sold = {objectId: site, period: DAYS, materialId: wire, qty: 10, markupPct: 0};
  return [...lines, addStockMaterial(db, {...sold, writeoff: false}, deps)];
};

type Site = ReturnType<typeof openBilledSite>;

const drop = ({db, deps, laid}: Site) => deleteWriteoff(db, laid, deps);

test.each<[string, Change, (site: Site) => void, before: number, after: number]>([
  ['lowered', asRecorded, ({correct}) => correct({qty: 10}), 3_390, 2_620],
  ['deleted', asRecorded, drop, 3_390, 1_850],
  [
    'moved to another object',
    asRecorded,
    ({correct, object}) => correct({object_id: object('Дача')}),
    3_390,
    1_850,
  ],
  ['moved past the bill', asRecorded, s => s.correct({for_date: '2026-03-25'}), 3_390, 1_850],
  ['found to be another', asRecorded, s => s.correct({material_id: s.wire}), 3_390, 3_390],
  ['deleted with its work', asRecorded, s => deleteOutput(s.db, s.lamps, s.deps), 3_390, 1_840],
  [
    'taken from its work',
    asRecorded,
    ({db, deps, site, lamp, lamps}) => {
      const items = [{object_work_id: lamp, qty: 1, price: 1_000_00}];
      const bare = {object_id: site, work_date: '2026-03-11', items, writeoffs: []};
      updateOutput(db, lamps, bare, deps);
    },
    3_390,
    2_840,
  ],
  [
    'a tool that was never there',
    asRecorded,
    s => deleteUse(s.db, s.drilled, s.deps),
    3_390,
    3_090,
  ],
  ['billed at a typed price, and halved', dearer, s => s.correct({qty: 10}), 3_850, 2_850],
  ['lowered to what was billed', fewer, ({correct}) => correct({qty: 15}), 3_005, 3_005],
  ['on a bill that also sells some', onlyBilled, drop, 4_090, 2_550],
])('billed material counts for what is recorded: %s', (_, billed, change, before, after) => {
  const site = openBilledSite(billed);
  expect(site.revenue()).toBe(before);
  change(site);
  expect([site.revenue(), site.debt()]).toEqual([after, before]);
  site.renew();
  expect([site.revenue(), site.debt()]).toEqual([after, after]);
});

test('a sum that was agreed with the customer stands, whatever becomes of its material', () => {
  const site = openBilledSite(rounded);
  acceptReport(site.db, site.id, site.deps);
  drop(site);
  expect(site.revenue()).toBe(3_300);
  site.renew();
  expect(site.revenue()).toBe(3_300);
});

test('a receipt that is corrected leaves the price on the bill', () => {
  const site = openBilledSite(asRecorded);
  const {purchase, items, photos} = getPurchaseForEdit(site.db, site.receipt)!;
  const cheaper = items.map(item => ({...item, price: 50_00}));
  updatePurchase(
    site.db,
    site.receipt,
    {...purchase, items: cheaper, photo_uris: photos},
    site.deps,
  );
  expect(site.revenue()).toBe(3_390);
});
