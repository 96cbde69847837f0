/*
 * Bills a site with work and material, corrects the material in the books afterwards, and checks
 * what that does to the revenue and to the debt. The revenue follows the correction at once, while
 * the debt stays at what was sent until a new version of the bill goes out. Each case therefore
 * reads both twice, before and after that version. The helper keeps the books, the ids and the
 * ways to correct them together, so that a case has to name only its change.
 */
import {expect, test} from 'vitest';
import type {ReportLine} from '#/domain';
import {linesToStore} from '#/domain';
import {setObjectMarkup} from '#/ledger/bills/markup';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {periodMoney} from '#/ledger/money/home-money';
import {marginByObject} from '#/ledger/money/margin';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {createReport, saveSentEdits} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {reportDraft, startLines} from './draft-lines';
import {workRows} from './period-model';

const DAYS = {from: '2026-03-10', to: '2026-03-20'};

type Change = (line: ReportLine) => ReportLine;

/** A lamp at 1 000 ₽ with 5 m of pipe at 100 ₽, 20 m of cable at 70 ₽ and a drill at 300 ₽, all material but that at +10 %. */
function openBilledSite(change: Change = line => line) {
  const books = openReportBooks();
  const {db, deps, site: object_id, priced, work, material, buy} = books;
  setObjectMarkup(db, object_id, 'material', 10, deps);
  const [cable, pipe, wire] = ['Кабель', 'Труба', 'Провод'].map(name => material({name}));
  // Cable and wire cost the same, so taking one for the other leaves the sum as it was.
  for (const id of [cable!, wire!]) buy(id, 100, 70_00);
  const receipt = buy(pipe!, 100, 100_00);
  const drill = material({name: 'Бур', is_reusable: true, bill_price: 300_00});
  buy(drill, 1, 900_00);
  const lamp = priced('Светильник', 1_000_00);
  // The pipe is written off with the lamp's work, while the cable below has a write-off of its
  // own, so that both ways of recording material are covered.
  const lamps = work(lamp, 1, '2026-03-11', {writeoffs: [{material_id: pipe!, qty: 5}]});
  const used = {material_id: cable!, object_id, for_date: '2026-03-10', qty: 20};
  const laid = createManualWriteoff(db, used, deps);
  createUse(db, {material_id: drill, object_id, use_date: '2026-03-12'}, deps);
  // Builds the lines from the books as they stand at the call. With an id it goes by that bill,
  // which is how a typed price gets into its new version.
  const linesNow = (id?: string) => {
    const rows = workRows(db, object_id, DAYS);
    const {lines, includeMaterials} = reportDraft(db, object_id, DAYS, rows, id);
    return linesToStore(lines, includeMaterials);
  };
  const id = createReport(db, object_id, () => startLines(db, object_id, DAYS), deps);
  sendReport(db, id, {period: DAYS, lines: linesNow().map(change), format: 'pdf'}, deps);
  // Corrections have to come later than the sending, so the clock moves on before anything is
  // changed.
  deps.at('2026-04-06T09:00:00.000Z');
  return {
    ...{...books, receipt, lamp, lamps, laid, wire: wire!},
    correct: (values: Partial<typeof used>) => updateWriteoff(db, laid, {...used, ...values}, deps),
    renew: () => saveSentEdits(db, id, linesNow(id), deps),
    debt: () => getObjectFinance(db, object_id).debt / 100,
    // The object's page, the margins by object and the month's total must agree on the revenue, so
    // each reading also checks them against each other.
    revenue: () => {
      const {billed, margin} = getObjectFinance(db, object_id);
      const row = marginByObject(db, MARCH).find(({id: object}) => object === object_id);
      expect([row?.revenue, row?.margin]).toEqual([billed, margin]);
      expect(periodMoney(db, MARCH).revenue).toBe(billed);
      return billed / 100;
    },
  };
}

type Site = ReturnType<typeof openBilledSite>;

const typed =
  (values: Partial<ReportLine>): Change =>
  line =>
    line.name === 'Кабель' ? {...line, ...values, is_adjusted: true} : line;
const asRecorded: Change = line => line;
const dearer = typed({price_billed: 100_00, price_overridden: true});
const fewer = typed({qty_billed: 15});
const drop = ({db, deps, laid}: Site) => deleteWriteoff(db, laid, deps);

// The bill comes to 1 000 + 5 × 110 + 20 × 77 + 300 = 3 390 ₽. With 10 m of cable it is 770 ₽
// less, so 2 620 ₽; without the lamp and its pipe, 1 550 ₽ less, so 1 840 ₽. A typed price is
// taken without the markup: 20 × 100 makes it 3 850 ₽, and half of that cable 2 850 ₽.
test.each<[string, Change, (site: Site) => void, before: number, after: number]>([
  ['lowered', asRecorded, ({correct}) => correct({qty: 10}), 3_390, 2_620],
  ['deleted', asRecorded, drop, 3_390, 1_850],
  ['moved', asRecorded, s => s.correct({object_id: s.object('Дача')}), 3_390, 1_850],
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
    ...([3_390, 2_840] as const),
  ],
  ['billed at a typed price, and halved', dearer, s => s.correct({qty: 10}), 3_850, 2_850],
  ['lowered to what was billed', fewer, ({correct}) => correct({qty: 15}), 3_005, 3_005],
])('billed material counts for what is recorded: %s', (_, billed, change, before, after) => {
  const site = openBilledSite(billed);
  expect(site.revenue()).toBe(before);
  change(site);
  // The customer holds the bill as it was sent.
  expect([site.revenue(), site.debt()]).toEqual([after, before]);
  // The new version is made from the corrected records, so the debt comes down to the revenue,
  // which must not fall a second time.
  site.renew();
  expect([site.revenue(), site.debt()]).toEqual([after, after]);
});

test('a receipt that is corrected leaves the price on the bill', () => {
  const {db, deps, receipt, correct, revenue} = openBilledSite();
  const {purchase, items, photos} = getPurchaseForEdit(db, receipt)!;
  const cheaper = items.map(item => ({...item, price: 50_00}));
  updatePurchase(db, receipt, {...purchase, items: cheaper, photo_uris: photos}, deps);
  expect(revenue()).toBe(3_390);
  // Correcting the cable must not bring the pipe's new cost in: 3 390 − 770 = 2 620 ₽ still has
  // the pipe at 550 ₽, where the corrected receipt would make it 275 ₽.
  correct({qty: 10});
  expect(revenue()).toBe(2_620);
});
