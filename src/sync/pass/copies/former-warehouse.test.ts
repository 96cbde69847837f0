/*
 * Checks when a phone that signed in anew is told that the warehouse of its predecessor is
 * missing, and how much of a material was used from it. The first device buys, spends and syncs,
 * then the second signs in and fetches the records. Both questions are asked together, before and
 * after stock of its own, further use on the first device, or a restored copy.
 */
import {expect, test} from 'vitest';
import {dayFrom} from '#/domain';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {lacksFormerWarehouse, usedOfFormer} from '#/ledger/stock/former-warehouse';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {takeCopy} from '../../../../tests/backup/copies';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';
import {OWNER, syncingPhone} from '../../../../tests/sync/syncing-phone';

const DAY = '2026-03-10';

/** Of 40 m in the warehouse of the first phone 26 m were used; a new one has signed in since. */
async function replaced() {
  const old = await openSyncingBooks();
  const {db, deps, site, material, buy, later, sync} = old;
  const gutter = material({name: 'Жёлоб'});
  // Taken before the purchase, so the copy itself knows nothing of the 40 m.
  const copy = takeCopy(db);
  buy(gutter, 40, 480_00);
  const spend = (qty: number) =>
    createManualWriteoff(db, {material_id: gutter, object_id: site, qty}, deps);
  spend(26);
  await sync();
  later(3600);
  const phone = await syncingPhone(old.standIn);
  // Both devices have to share one time, as the new one keeps its own clock.
  phone.deps.at(deps.now());
  await phone.signIn(OWNER);
  await phone.sync();
  // Non-breaking spaces become plain ones, or the expected text with ordinary spaces wouldn't
  // match.
  const told = ({db} = phone) => [
    lacksFormerWarehouse(db),
    usedOfFormer(db, [{id: gutter}], null, DAY)?.replaceAll('\u00a0', ' ') ?? null,
  ];
  // Just what is left over: 40 - 26 = 14.
  const receipt = {doc_date: DAY, items: [{material_id: gutter, qty: 14, price: 480_00}]};
  return {old, phone, gutter, copy, spend, told, receipt};
}

const USED = expect.stringContaining('«Жёлоб» - 26 м') as string;

test('a new phone hears that a copy brings the warehouse, until it has one of its own', async () => {
  const {old, phone, gutter, told, receipt} = await replaced();
  expect([told(), told(old)]).toEqual([
    [true, USED],
    [false, null],
  ]);
  const bought = [{id: gutter}];
  // Bought straight for an object, or dated a day after now, the material gets no such remark.
  expect(usedOfFormer(phone.db, bought, old.site, DAY)).toBeNull();
  expect(
    usedOfFormer(phone.db, bought, null, dayFrom(phone.deps.now().slice(0, 10), 1)),
  ).toBeNull();
  old.later(60);
  phone.deps.at(old.deps.now());
  createManualPurchase(phone.db, receipt, phone.deps);
  // A receipt of its own ends the first message, but the 26 m are still named for that day.
  expect(told()).toEqual([false, USED]);
});

test('it hears nothing of it once the other device goes on, or the copy is restored', async () => {
  const {old, phone, copy, spend, told} = await replaced();
  old.later(60);
  // Use that reaches the server after the new phone signed in shows that the old one is still at
  // work.
  spend(1);
  await old.sync();
  await phone.sync();
  expect(told()).toEqual([false, null]);
  copy(phone.db);
  await phone.sync();
  expect(told()).toEqual([false, null]);
});
