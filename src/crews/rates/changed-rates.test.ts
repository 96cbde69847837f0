/*
 * A member's work is done at one price, the object's price rises a day later, and the owner then
 * accepts the work by the crew's earlier rate. The test links the two halves of that path: whether
 * askForRates names the customer's price, and which total the accepted output gets. Both must
 * depend in the same way on whether an output already records the price of the day.
 */
import {afterEach, expect, test, vi} from 'vitest';
import {createOutput, listOutputs} from '#/ledger/output/outputs';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {withCrew} from '../../../tests/server/crew';
import {applyDepsInMemory} from '../../../tests/team/applying';
import {askForRates} from './changed-rates';

// The open dialog outlives a test, so it is closed here, or the next case could read this one's
// message.
afterEach(() => closeDialog(currentDialog()!.id));

const CUSTOMER_PAYS =
  'Заказчику в обоих случаях пойдёт цена из прайса объекта: «Штроба» - 99 ₽ за м.';

test.each([
  ['names what the customer pays, where no record tells the price of the day', false, 990_00],
  ['leaves him the price of the day that a record has', true, 900_00],
])('the question about a crew’s rate after a rise %s', async (_, isRecorded, total) => {
  const {standIn, owner, member, space} = await withCrew();
  const {db, deps, client, house, team} = owner;
  // This has to run before the price is raised, so that the record carries the old price.
  if (isRecorded) {
    const items = [{object_work_id: house.chasing, qty: 1}];
    createOutput(db, {object_id: house.id, work_date: '2026-03-10', items, writeoffs: []}, deps);
  }
  await member.post();
  standIn.moveClock(24 * 60 * 60);
  deps.at('2026-03-11T07:00:00.000Z');
  setObjectWorkPrice(db, house.chasing, 99_00, deps);
  await owner.push();

  const [waiting] = await team.requests(space);
  askForRates(db, waiting!, [waiting!], vi.fn());
  // Formatted prices hold no-break spaces, which would not match the plain ones in the expected
  // text.
  const said = currentDialog()!.message.replaceAll('\u00a0', ' ');
  expect(said.includes(CUSTOMER_PAYS)).toBe(!isRecorded);

  const context = applyDepsInMemory(deps, undefined, client.razu, space);
  await acceptRequest(db, team, space, waiting!, context, {}, 'before');
  expect(listOutputs(db).map(output => output.total)).toContain(total);
});
