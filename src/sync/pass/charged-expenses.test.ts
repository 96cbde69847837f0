/*
 * Checks that bills stay tied to the cash expenses they charge when another device deletes such an
 * expense or books a receipt in its place. Each test saves sent reports on the first device,
 * syncs, changes the money on the second, syncs back, and asks both databases which reports have
 * changed.
 */
import {expect, test} from 'vitest';
import {extraLine} from '#/domain';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {
  createCashOp,
  deleteCashOp,
  getCashOp,
  listCashOps,
  updateCashOp,
} from '#/ledger/money/cash';
import {bookedInstead, spentBefore} from '#/ledger/money/paid-before';
import {changedReports} from '#/reports/lines/report-changes';
import {saveSentReport} from '#/reports/sending/sent-reports';
import {openSyncingBooks} from '../../../tests/sync/syncing-books';

test('a bill follows the expense that it charges on the other device, too', async () => {
  const {db, deps, site, sync, later, secondPhone} = await openSyncingBooks();
  // Both calls give the same note, day and amount, so only the id and the time of entry tell the
  // two expenses apart.
  const park = () => {
    later(60);
    const op = {kind: 'out', category: 'other', op_date: '2026-03-10', note: 'Парковка'} as const;
    return createCashOp(db, {...op, amount: 300_00, object_id: site}, deps);
  };
  const bill = (from: string, to: string) => {
    later(60);
    // Billed at 400_00 while the expense is 300_00, so the tie can't rest on equal amounts.
    const lines = [extraLine('Парковка', 'усл', 1, 400_00)];
    return saveSentReport(db, {objectId: site, period: {from, to}, lines, format: 'pdf'}, deps);
  };
  park();
  bill('2026-03-10', '2026-03-31');
  const late = park();
  // Stored anew, the first one still charges but its own.
  bill('2026-03-10', '2026-03-31');
  // Its period starts after the expense's date of 2026-03-10, yet this is the bill that charges
  // the late one.
  const next = bill('2026-04-01', '2026-04-05');
  const desk = await secondPhone();
  for (const device of [{sync}, desk]) await device.sync();
  later(60);
  deleteCashOp(desk.db, late, deps);
  // The other way round this time: the deletion has to leave the second device before the first
  // can fetch it.
  for (const device of [desk, {sync}]) await device.sync();
  for (const books of [db, desk.db]) {
    // The array must match in length too, so the first bill may not show up as changed.
    expect(changedReports(books, site)).toMatchObject([{id: next, inReport: 400_00, now: 0}]);
  }
});

test.each([
  ['as it was told', null],
  ['though this one has corrected it meanwhile', 'доставка плитки, две ходки'],
])(
  'a bill goes on with the receipt that another device has put in the place of what it charges, %s',
  async (_, note) => {
    const {db, deps, site, sync, later, secondPhone} = await openSyncingBooks();
    const op = {kind: 'out', category: 'other', op_date: '2026-03-10', object_id: site} as const;
    const told = createCashOp(db, {...op, note: 'доставка плитки', amount: 700_00}, deps);
    later(60);
    const period = {from: '2026-03-10', to: '2026-03-31'};
    const lines = [extraLine('Доставка плитки', 'усл', 1, 700_00)];
    saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
    const desk = await secondPhone();
    for (const device of [{sync}, desk]) await device.sync();
    later(60);
    // Spreading the stored row keeps all but the note. The second device hasn't heard of this
    // correction when it books the receipt.
    if (note) updateCashOp(db, told, {...getCashOp(db, told), note}, deps);
    later(60);
    const glue = {name: 'Клей', unit: 'кг', is_consumable: false} as const;
    const receipt = {
      ...{doc_date: '2026-03-10', object_id: site},
      items: [{new_material: glue, qty: 25, price: 20_00}],
      expenses: [
        {...op, note: 'Подъём', amount: 300_00},
        {...op, note: 'Доставка', amount: 700_00},
      ],
    };
    // The 700_00 expense of the receipt is the one already paid, so it takes that one's place;
    // 300_00 for 'Подъём' is new.
    const paper = bookedInstead(receipt, spentBefore(desk.db, receipt)!);
    createManualPurchase(desk.db, paper, desk.deps);
    // Two rounds, as both sides hold changes: the receipt goes up first, then the corrected note,
    // which the second device gets only on its next turn.
    for (const device of [desk, {sync}, desk, {sync}]) await device.sync();
    for (const books of [db, desk.db]) {
      const paid = listCashOps(books).filter(one => !one.purchase_id);
      // Two payments and not three: the delivery isn't counted twice, and a corrected note wins
      // over the receipt's.
      expect(paid.map(one => one.note)).toEqual([note ?? 'Доставка', 'Подъём']);
      expect(changedReports(books, site)).toEqual([]);
    }
  },
);
