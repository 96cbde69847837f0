import {expect, test} from 'vitest';
import type {ReportLine} from '#/domain';
import {linesToStore} from '#/domain';
import {periodMoney} from '#/ledger/money/home-money';
import {marginByObject} from '#/ledger/money/margin';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {createReport, saveSentEdits} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {reportDraft, startLines} from './draft-lines';
import {workRows} from './period-model';

const DAYS = {from: '2026-03-10', to: '2026-03-20'};

/** Ten sockets at 350 ₽ and a lamp at 1 000 ₽, billed; another object has nothing yet. */
function openBilledSite(change: (line: ReportLine) => ReportLine = line => line) {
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
  const correct = (qty: number, object_id = site, work_date = '2026-03-10') => {
    const items = [{object_work_id: socket, qty, price: 350_00}];
    const plan = object_id === site ? undefined : planOutputMove(db, items, object_id);
    updateOutput(db, sockets, {object_id, work_date, items, writeoffs: []}, deps, plan);
  };
  return {
    ...{...books, correct, sockets, lamps, other},
    renew: () => saveSentEdits(db, id, linesNow(id), deps),
    revenues: () => [site, other].map(place => getObjectFinance(db, place).billed / 100),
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
  site.renew();
  expect(site.revenues()).toEqual(revenues);
  expect(site.monthly()).toEqual(revenues);
});

test('a record that comes down to what the bill says takes nothing from the revenue', () => {
  const typed = (line: ReportLine) =>
    line.name === 'Розетка' ? {...line, qty_billed: 1, is_adjusted: true} : line;
  const site = openBilledSite(typed);
  site.correct(1);
  expect([site.revenues(), site.debt()]).toEqual([[1_350, 0], 1_350]);
  deleteOutput(site.db, site.lamps, site.deps);
  expect([site.revenues(), site.debt()]).toEqual([[350, 0], 1_350]);
});
