/*
 * Bills work at one object, corrects its record afterwards, and checks that the revenue counts the
 * work once and where it is now recorded. The revenue is read for two objects, from their finances
 * and from the month's margins, since a move takes it from one to the other. The debt is a
 * separate matter: it keeps to the sent bill until a new version replaces it. Later cases change
 * prices or quantities on the bill itself, so that it differs from the books before the correction
 * comes.
 */
import {expect, test} from 'vitest';
import {reportLines} from '#/db/schema/records';
import type {ReportLine} from '#/domain';
import {extraLine, linesToStore, markAdjusted, overrideLinePrice} from '#/domain';
import {periodMoney} from '#/ledger/money/home-money';
import {marginByObject} from '#/ledger/money/margin';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {createReport, saveSentEdits} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {reportDraft, startLines} from './draft-lines';
import {workRows} from './period-model';

const DAYS = {from: '2026-03-10', to: '2026-03-20'};

type Change = (line: ReportLine) => ReportLine;

/**
 * Changes the line of the sockets alone and marks it as adjusted, as if it had been typed over on
 * the bill; the lamp stays as recorded.
 */
const typed =
  (values: Partial<ReportLine>): Change =>
  line =>
    line.name === 'Розетка' ? {...line, ...values, is_adjusted: true} : line;

/** Ten sockets at 350 ₽ and a lamp at 1 000 ₽, billed; another object has nothing yet. */
function openBilledSite(change: Change = line => line) {
  const books = openReportBooks();
  const {db, deps, site, priced, work, object} = books;
  const [socket, lamp] = [priced('Розетка', 350_00), priced('Светильник', 1_000_00)];
  const sockets = work(socket, 10);
  const lamps = work(lamp, 1, '2026-03-11');
  const other = object('Дача');
  const linesNow = (id?: string) => {
    const {lines, includeMaterials} = reportDraft(db, site, DAYS, workRows(db, site, DAYS), id);
    return linesToStore(lines, includeMaterials);
  };
  const id = createReport(db, site, () => startLines(db, site, DAYS), deps);
  sendReport(db, id, {period: DAYS, lines: linesNow().map(change), format: 'pdf'}, deps);
  deps.at('2026-04-06T09:00:00.000Z');
  const correct = (qty: number, object_id = site, work_date = '2026-03-10', price = 350_00) => {
    const items = [{object_work_id: socket, qty, price}];
    // A move to another object needs a plan made from the same items for that object; a correction
    // within the object goes without one.
    const plan = object_id === site ? undefined : planOutputMove(db, items, object_id);
    updateOutput(db, sockets, {object_id, work_date, items, writeoffs: []}, deps, plan);
  };
  return {
    ...{...books, correct, sockets, lamps, other},
    renew: () => saveSentEdits(db, id, linesNow(id), deps),
    revenues: () => [site, other].map(place => getObjectFinance(db, place).billed / 100),
    // An object without a row in the month counts as zero. The two objects together must make up
    // the month's revenue, so work that was lost or counted twice in a move shows up here as well.
    monthly: () => {
      const rows = marginByObject(db, MARCH);
      const byObject = [site, other].map(place => rows.find(row => row.id === place)?.revenue ?? 0);
      expect(periodMoney(db, MARCH).revenue).toBe(byObject[0]! + byObject[1]!);
      return byObject.map(revenue => revenue / 100);
    },
    debt: () => getObjectFinance(db, site).debt / 100,
  };
}

type Site = ReturnType<typeof openBilledSite>;

// The bill is 10 × 350 + 1 000 = 4 500 ₽. Raised to 12, the work counts for 5 200 ₽ though only 10
// are billed, and moved, its 3 500 ₽ count at the other object, which has no bill at all. A day
// after the billed period still lies in March, so the month keeps the sum too.
test.each<[string, (site: Site) => void, revenues: [number, number]]>([
  ['stays as it was', () => {}, [4_500, 0]],
  ['is moved to another object', ({correct, other}) => correct(10, other), [1_000, 3_500]],
  ['is lowered', ({correct}) => correct(1), [1_350, 0]],
  ['is raised', ({correct}) => correct(12), [5_200, 0]],
  ['is deleted', ({db, deps, sockets}) => deleteOutput(db, sockets, deps), [1_000, 0]],
  [
    'goes to a day after the bill',
    ({correct, site}) => correct(10, site, '2026-03-25'),
    [4_500, 0],
  ],
])('billed work that %s counts once, where it is recorded', (_, change, revenues) => {
  const site = openBilledSite();
  change(site);
  expect(site.revenues()).toEqual(revenues);
  expect(site.monthly()).toEqual(revenues);
  // The customer holds the bill as it was sent.
  expect(site.debt()).toBe(4_500);
  // What the new version charges has been counted from the records already, so sending it must
  // leave the revenue alone.
  site.renew();
  expect(site.revenues()).toEqual(revenues);
  expect(site.monthly()).toEqual(revenues);
});

test('a record that comes down to what the bill says takes nothing from the revenue', () => {
  // Ten are recorded but one is billed, so the bill is 350 + 1 000 = 1 350 ₽. Lowering the record
  // to one only brings it to what the bill says.
  const site = openBilledSite(typed({qty_billed: 1}));
  site.correct(1);
  expect([site.revenues(), site.debt()]).toEqual([[1_350, 0], 1_350]);
  // Deleting the lamp does take its 1 000 ₽ from the revenue, while the debt stays, as no new
  // version is sent.
  deleteOutput(site.db, site.lamps, site.deps);
  expect([site.revenues(), site.debt()]).toEqual([[350, 0], 1_350]);
});

const cheaper = typed({price_billed: 250_00, price_overridden: true});
const dearer = typed({price_billed: 450_00, price_overridden: true});
/**
 * Unlike the two above, this one reprices each line and sets no override: the sockets go to 420 ₽
 * and the lamp to 1 200 ₽, so half the sockets leave 5 × 420 + 1 200 = 3 300 ₽.
 */
const markedUp: Change = line => ({...line, price_billed: line.price_fact * 1.2});

// What remains of the billed work keeps the price of the bill: 5 × 450 + 1 000 = 3 250 ₽. Moved
// away, it counts at the recorded 350 ₽ again, whatever the bill had asked. Recording the billed
// price afterwards must not add the difference a second time: 10 × 450 + 1 000 = 5 500 ₽, and with
// 12 of them 6 400 ₽.
test.each<[string, Change, (site: Site) => void, revenues: [number, number]]>([
  ['cheaper, then moved', cheaper, ({correct, other}) => correct(10, other), [1_000, 3_500]],
  ['dearer, then moved', dearer, ({correct, other}) => correct(10, other), [1_000, 3_500]],
  ['dearer, then halved', dearer, ({correct}) => correct(5), [3_250, 0]],
  ['at a markup, then halved', markedUp, ({correct}) => correct(5), [3_300, 0]],
  [
    'in a larger quantity, then deleted',
    typed({qty_billed: 12}),
    ({db, deps, sockets}) => deleteOutput(db, sockets, deps),
    [1_000, 0],
  ],
  [
    'cheaper, and then recorded so',
    cheaper,
    ({correct, site}) => correct(10, site, '2026-03-10', 250_00),
    [3_500, 0],
  ],
  [
    'dearer, and then recorded so',
    dearer,
    ({correct, site}) => correct(10, site, '2026-03-10', 450_00),
    [5_500, 0],
  ],
  [
    'cheaper, and then recorded dearer',
    cheaper,
    ({correct, site}) => correct(10, site, '2026-03-10', 450_00),
    [3_500, 0],
  ],
  [
    'dearer, then recorded so and partly taken back',
    dearer,
    ({correct, site}) => correct(8, site, '2026-03-10', 450_00),
    [4_600, 0],
  ],
  [
    'dearer, then recorded so, with more of it',
    dearer,
    ({correct, site}) => correct(12, site, '2026-03-10', 450_00),
    [6_400, 0],
  ],
])('work that was billed %s counts for what the bill had of it', (_, billed, change, revenues) => {
  const site = openBilledSite(billed);
  change(site);
  expect(site.revenues()).toEqual(revenues);
  expect(site.monthly()).toEqual(revenues);
  site.renew();
  expect(site.revenues()).toEqual(revenues);
});

test('a raised price that the customer refused, and that is taken back in the books, costs nothing', () => {
  const {db, deps, site, priced, work} = openReportBooks();
  const lamp = priced('Люстра', 1_200_00);
  const at = (qty: number, price: number) => ({
    items: [{object_work_id: lamp, qty, price}],
    writeoffs: [],
  });
  work(lamp, 4);
  const since = work(lamp, 5, '2026-03-12', at(5, 1_300_00));
  const id = createReport(db, site, () => startLines(db, site, DAYS), deps);
  // The five recorded at 1 300 ₽ are billed at 1 200 ₽ like the other four, so the bill is 9 × 1
  // 200 = 10 800 ₽.
  const lines = startLines(db, site, DAYS).map(line =>
    line.price_fact > 1_200_00 ? overrideLinePrice(line, 1_200_00) : line,
  );
  sendReport(db, id, {period: DAYS, lines, format: 'pdf'}, deps);
  deps.at('2026-04-06T09:00:00.000Z');
  const changed = {object_id: site, work_date: '2026-03-12', ...at(5, 1_200_00)};
  updateOutput(db, since, changed, deps);
  // The bill never had the higher price, so its removal from the books takes nothing off. Counting
  // it as a loss would cost 5 × 100 ₽ and leave 10 300 ₽.
  expect(getObjectFinance(db, site)).toMatchObject({billed: 10_800_00, debt: 10_800_00});
});

test.each([
  ['this', false],
  ['another', true],
])(
  'a measure put right in one room isn’t made up for by another with its own price: billed on %s device',
  (_, isOther) => {
    const {db, deps, site, priced, work} = openReportBooks();
    const plaster = priced('Штукатурка', 600_00, 'м²');
    work(plaster, 40, '2026-03-10', {note: 'Комната'});
    const kitchen = work(plaster, 52, '2026-03-11', {note: 'Кухня'});
    const id = createReport(db, site, () => startLines(db, site, DAYS), deps);
    // The room's 40 m² are billed as zero and replaced by a lump sum, so the bill is 60 000 + 52 ×
    // 600 = 91 200 ₽.
    const lines = [
      ...startLines(db, site, DAYS).map(line =>
        line.zone === 'Комната' ? markAdjusted({...line, qty_billed: 0}) : line,
      ),
      {...extraLine('Комната под ключ', 'компл', 1, 60_000_00), zone: 'Комната'},
    ];
    sendReport(db, id, {period: DAYS, lines, format: 'pdf'}, deps);
    // Rooms don't travel with the lines.
    if (isOther) db.update(reportLines).set({zone: null}).run();
    expect(getObjectFinance(db, site).billed).toBe(91_200_00);
    deps.at('2026-04-06T09:00:00.000Z');
    const items = [{object_work_id: plaster, qty: 25, price: 600_00}];
    const corrected = {object_id: site, work_date: '2026-03-11', note: 'Кухня', writeoffs: []};
    // The kitchen loses 27 m², or 16 200 ₽, which leaves 75 000 ₽. The 40 m² that the room has
    // recorded but not billed would be enough to hide this if they were set against the kitchen's
    // line, and without zones the rooms can't be told apart by name.
    updateOutput(db, kitchen, {...corrected, items}, deps);
    expect(getObjectFinance(db, site).billed).toBe(75_000_00);
  },
);

test('material is sold as it was billed, whatever was left of it', () => {
  const site = openBilledSite();
  const {db, deps, site: object_id, material, buy, renew} = site;
  const cable = material();
  buy(cable, 100, 70_00);
  const used = {material_id: cable, object_id, for_date: '2026-03-12', qty: 20};
  const laid = createManualWriteoff(db, used, deps);
  // The cable was recorded after the bill had gone out, so it takes a new version to charge it: 4
  // 500 + 20 × 70 = 5 900 ₽.
  renew();
  // Going from 20 to 18 leaves the revenue at what was billed, and not at the 5 760 ₽ that the
  // record alone would give.
  updateWriteoff(db, laid, {...used, qty: 18}, deps);
  expect([site.revenues(), site.monthly(), site.debt()]).toEqual([[5_900, 0], [5_900, 0], 5_900]);
});
