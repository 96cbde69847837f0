import {expect, it} from 'vitest';
import {followBooks, openForm} from '#/widgets/forms/form-state';
import {payingOwner} from '../../../tests/team/paying';
import {payoutValues, readPayout} from './payout-edit';

const TODAY = '2026-03-10';

it('keeps what the web cabinet has changed under an open form', async () => {
  const {standIn, db, pay, sync, edit, cancel, row} = await payingOwner();
  const id = pay([300_00])[0]!;
  await sync();
  const read = readPayout(db, id);
  const opened = openForm(read, TODAY)!;
  const typed = {...opened, fields: {...opened.fields, note: 'наличными'}};

  standIn.crews.editPayout(id, {amount: 350_00});
  await sync();
  const form = followBooks(db, typed, read, TODAY);
  edit(id, payoutValues(form.fields)!);
  await sync();
  expect(row(id)).toMatchObject({amount: 350_00, note: 'наличными', error: null});

  cancel(id);
  expect(followBooks(db, form, read, TODAY).isGone).toBe(true);
});
