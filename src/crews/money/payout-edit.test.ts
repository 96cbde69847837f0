/*
 * Takes payments that are already entered through the correction form and checks the books
 * afterwards. readPayout gives the form its values, payoutValues turns the typed fields into an
 * edit, and a sync carries it to the server. The payments are changed on several sides: in the web
 * cabinet while the form is open, before or after they were sent, and on a second device. A
 * payment of several parts has to stay one payment throughout.
 */
import {expect, it} from 'vitest';
import {
  cancelPayment,
  editPayment,
  listPayments,
  standingParts,
} from '#/team/owner/payouts/payments';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import {followBooks, openForm} from '#/widgets/forms/form-state';
import {syncingPhone} from '../../../tests/sync/syncing-phone';
import {payingOwner} from '../../../tests/team/paying';
import {payoutValues, readPayout} from './payout-edit';

const TODAY = '2026-03-10';

it('keeps what the web cabinet has changed under an open form', async () => {
  const {standIn, db, pay, sync, edit, cancel, row} = await payingOwner();
  const id = pay([300_00])[0]!;
  await sync();
  const read = readPayout(db, id);
  const opened = openForm(read, TODAY)!;
  // Only the note is typed over; the amount stays as it was opened and so is free to follow the
  // books.
  const typed = {...opened, fields: {...opened.fields, note: 'наличными'}};

  standIn.crews.editPayout(id, {amount: 350_00});
  await sync();
  // The new amount of 350 ₽ is taken over while the typed note stays. Without this step the edit
  // would send the old 300 back.
  const form = followBooks(db, typed, read, TODAY);
  edit(id, payoutValues(form.fields)!);
  await sync();
  expect(row(id)).toMatchObject({amount: 350_00, note: 'наличными', error: null});

  cancel(id);
  // With no standing part left the reader gives null, and the form learns that its payment is
  // gone.
  expect(followBooks(db, form, read, TODAY).isGone).toBe(true);
});

// The new total fills the parts in order, the last taking what is over: 650 is 540 + 110 and 900
// is 540 + 360. At 500 the first part takes it all and the second goes.
it.each([
  ['sent', '650', [540_00, 110_00]],
  ['sent', '900', [540_00, 360_00]],
  ['sent', '500', [500_00]],
  ['waiting', '540', [540_00]],
])('a payment over two reports that is %s is corrected to %s ₽ as one', async (when, to, left) => {
  const {db, deps, pay, sync, row, books} = await payingOwner();
  const id = row(pay([540_00, 210_00])[0]!).batch_id!;
  if (when === 'sent') await sync();
  const {fields} = openForm(readPayout(db, id), TODAY)!;
  // The form shows the sum of the parts, 540 + 210, not the first part alone.
  expect(fields.amount).toBe('750');
  const edit = payoutValues({...fields, amount: to, date: '09.03.2026', note: 'наличными'})!;
  editPayment(db, id, edit, deps);
  await sync();

  expect(listPayments(db)).toMatchObject([{id, amount: edit.amount, pay_date: '2026-03-09'}]);
  expect(standingParts(db, id).map(({note, error}) => [note, error])).toEqual(
    left.map(() => ['наличными', null]),
  );
  // Sorted by number and on a copy, so the order of the parts doesn't matter in the comparison.
  const sorted = [...left].sort((a, b) => a - b);
  expect(await books()).toEqual({owner: sorted, member: sorted});

  cancelPayment(db, id, deps);
  await sync();
  expect(await books()).toEqual({owner: [], member: []});
  expect(openForm(readPayout(db, id), TODAY)).toBeNull();
  expect(() => editPayment(db, id, edit, deps)).toThrow('Выплата отменена - внесите новую');
});

it('a payment that is lowered on the other device keeps what it has paid of a report', async () => {
  const {standIn, db, space, owner, member, pay, line, sync, row} = await payingOwner();
  const {id: request} = await member.post();
  await owner.team.approve(space, request);
  const {id: report_id} = await member.submit([request]);
  await owner.team.acceptReport(space, report_id);
  // The lines are given outright, one that pays the report and one without a report, so no amounts
  // are needed.
  const [first] = pay([], {lines: [{...line(540_00), report_id}, line(210_00)]});
  const {batch_id} = row(first!);
  await sync();
  const tablet = await syncingPhone(standIn);
  await tablet.sync();
  const syncTablet = () => syncPayouts(tablet.db, tablet.client.team, space, tablet.deps);
  // The tablet has its own database and needs both syncs before it can open the payment.
  await syncTablet();

  const form = openForm(readPayout(tablet.db, batch_id!), TODAY)!;
  const edit = payoutValues({...form.fields, amount: '600'})!;
  editPayment(tablet.db, batch_id!, edit, tablet.deps);
  await syncTablet();
  await sync();
  for (const books of [db, tablet.db]) {
    const left = standingParts(books, batch_id!).map(part => [part.report_id, part.amount]);
    // Lowering 750 to 600 takes 150 off the part without a report, 210 to 60, and leaves the
    // report's 540 whole, in both databases.
    expect(left).toEqual([
      [report_id, 540_00],
      [null, 60_00],
    ]);
  }
});
