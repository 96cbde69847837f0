import {expect, it} from 'vitest';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {createReport, getReportHead} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {startLines} from './draft-lines';
import {neverBilled} from './never-billed';

it('is the work and the material since the last report, and work that was taken out of one', () => {
  const {db, deps, site, material, buy, priced, work, crewObject} = openReportBooks();
  const cable = material();
  buy(cable, 100, 50_00);
  const socket = priced('Розетка', 350_00);
  const use = (qty: number, for_date: string, object_id = site) =>
    createManualWriteoff(db, {material_id: cable, qty, object_id, for_date}, deps);
  const sums = (today: string, object = site) => {
    const never = neverBilled(db, object, today);
    return [never.work, never.material];
  };
  work(socket, 2, '2026-04-01');
  use(20, '2026-04-01');
  expect(sums('2026-04-05')).toEqual([700_00, 1_000_00]);

  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {period_from: from, period_to: to} = getReportHead(db, id)!;
  expect(sums('2026-04-05')).toEqual([700_00, 1_000_00]);
  const lines = startLines(db, site, {from, to});
  sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  expect(sums('2026-04-05')).toEqual([0, 0]);
  deps.at('2026-04-07T09:00:00.000Z');
  use(3, '2026-04-06');
  expect(sums('2026-04-07')).toEqual([0, 150_00]);

  const left = startLines(db, site, {from, to}).map(line => ({...line, qty_billed: 0}));
  sendReport(db, id, {period: {from, to}, lines: left, format: 'pdf'}, deps);
  expect(neverBilled(db, site, '2026-04-07')).toEqual({
    ...{work: 700_00, material: 150_00, versions: [{from, to}], isNext: true},
  });

  sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  use(2, '2026-04-02');
  expect(neverBilled(db, site, '2026-04-05')).toEqual({
    ...{work: 0, material: 100_00, versions: [{from, to}], isNext: false},
  });

  const house = crewObject();
  buy(cable, 5, 50_00, house);
  use(5, '2026-04-06', house);
  expect(sums('2026-04-07', house)).toEqual([0, 0]);
});
