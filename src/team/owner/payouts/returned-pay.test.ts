/*
 * Checks how money that a crew hands back is recognised among incomes and then taken off its pay.
 * Both tests start from the same two payments, 50 ₽ on 9 March and 120 ₽ on the 10th, and feed in
 * an income that differs from a common one in a few fields.
 */
import {expect, it} from 'vitest';
import {buildBrigadeMap, saveBrigadeMap} from '#/ledger/crews/brigade-map';
import type {CashInput} from '#/ledger/money/cash';
import {payingOwner, payoutCash} from '../../../../tests/team/paying';
import {listPayments} from './payments';
import {crewReturning, takePayBack} from './returned-pay';

const income = (changes: Partial<CashInput>): CashInput => ({
  kind: 'in',
  category: 'other',
  amount: 100_00,
  op_date: '2026-03-11',
  note: 'Рустам вернул лишнее',
  ...changes,
});

/** Rustam was paid 50 ₽, and on the next day 120 ₽, of which 70 ₽ were an advance. */
async function paid() {
  const paying = await payingOwner();
  const {db, deps, owner, member, pay, sync} = paying;
  const crew = {id: member.id, name: 'Рустам', objects: [owner.house.id]};
  saveBrigadeMap(db, buildBrigadeMap([crew]), deps);
  pay([50_00], {pay_date: '2026-03-09'});
  // One payment in two parts, so that lowering it has to go through the spreading over parts.
  pay([50_00, 70_00]);
  await sync();
  return paying;
}

// The crew was paid 170 ₽ in all, so 171 ₽ are too much. By 9 March it had just 50 ₽, less than
// the 100 ₽ of the income.
it.each<[string, Partial<CashInput>, boolean]>([
  ['names the crew', {}, true],
  ['speaks of the only crew', {note: 'бригада вернула лишнее'}, true],
  ['names nobody', {note: 'сдал металлолом'}, false],
  ['is more than the crew was paid', {amount: 171_00}, false],
  ['came before it was paid so much', {op_date: '2026-03-09'}, false],
  ['was told as one, and stands as a customer’s', {category: 'customer_payment'}, true],
  ['is a customer’s', {category: 'customer_payment', note: 'за работу Рустама'}, false],
  ['is an expense', {kind: 'out'}, false],
])('an income may be a crew’s pay that came back where it %s', async (_, changes, may) => {
  const {db, member} = await paid();
  expect(crewReturning(db, income(changes))?.id).toBe(may ? member.id : undefined);
});

// The newest payment is lowered first. 100 ₽ turn its 120 ₽ into 20 ₽; 130 ₽ cancel it whole and
// take the other 10 ₽ from the 50 ₽.
it.each([
  [100_00, [20_00, 50_00]],
  [130_00, [40_00]],
])('lowers what the crew was paid last by %d, on both phones', async (amount, left) => {
  const {db, deps, member, sync, books} = await paid();
  takePayBack(db, member.id, income({amount}), deps);
  // A payment cancelled whole is still listed, with its parts waiting for the server, so it is
  // left out here.
  const standing = listPayments(db).filter(({parts}) => parts.some(part => part.status === 'sent'));
  expect(standing.map(payment => payment.amount)).toEqual(left);
  const notes = payoutCash(db).map(({note}) => note);
  expect(notes).toContainEqual(expect.stringMatching(/возвращено .* 11\.03\.2026, Рустам вернул/));
  await sync();
  // The payments come newest first, the books by size.
  const sums = [...left].sort((a, b) => a - b);
  expect(await books()).toEqual({owner: sums, member: sums});
});
