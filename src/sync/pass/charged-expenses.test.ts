import {expect, test} from 'vitest';
import {extraLine} from '#/domain';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {changedReports} from '#/reports/lines/report-changes';
import {saveSentReport} from '#/reports/sending/sent-reports';
import {openSyncingBooks} from '../../../tests/sync/syncing-books';

test('a bill follows the expense that it charges on the other device, too', async () => {
  const {db, deps, site, sync, later, secondPhone} = await openSyncingBooks();
  const park = () => {
    later(60);
    const op = {kind: 'out', category: 'other', op_date: '2026-03-10', note: 'Парковка'} as const;
    return createCashOp(db, {...op, amount: 300_00, object_id: site}, deps);
  };
  const bill = (from: string, to: string) => {
    later(60);
    const lines = [extraLine('Парковка', 'усл', 1, 400_00)];
    return saveSentReport(db, {objectId: site, period: {from, to}, lines, format: 'pdf'}, deps);
  };
  park();
  bill('2026-03-10', '2026-03-31');
  const late = park();
  // Stored anew, the first one still charges but its own.
  bill('2026-03-10', '2026-03-31');
  const next = bill('2026-04-01', '2026-04-05');
  const desk = await secondPhone();
  for (const device of [{sync}, desk]) await device.sync();
  later(60);
  deleteCashOp(desk.db, late, deps);
  for (const device of [desk, {sync}]) await device.sync();
  for (const books of [db, desk.db]) {
    expect(changedReports(books, site)).toMatchObject([{id: next, inReport: 400_00, now: 0}]);
  }
});
