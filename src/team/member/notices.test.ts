/*
 * Checks which notices are listed, in what order, and what reading them leaves behind. The rows go
 * straight into the three tables, so no exchange with an owner is needed; the listing and
 * dismissing functions then run on the same database.
 */
import {expect, it} from 'vitest';
import {stamp} from '#/db/deps';
import {brigadeHandovers, brigadePayouts, brigadeReturns} from '#/db/schema/team';
import {openBooks} from '../../../tests/books/books';
import {
  dismissHandoverNotice,
  dismissPayoutNotice,
  handoverNotices,
  payoutNotices,
} from './notices';

it('shows each notice of the object until it is read', () => {
  const {db, deps, crewObject} = openBooks();
  const site = crewObject();
  // One shape serves all three tables. The row's own id doubles as cash_op_id, which keeps the
  // payouts apart.
  const row = (notice: string | null, object_id = site) => {
    const {id, ...times} = stamp(deps);
    const values = {id, ...times, space: 'space', object_id, rev: 1, status: 'sent', notice};
    return {...values, lines: '[]', cash_op_id: id, amount: 100, pay_date: '2026-03-10'};
  };
  const [payout, handover, returned] = [row('Выплата'), row('Передача'), row('Возврат')];
  // The row with a null notice must not show up anywhere, and the one of the other object only
  // when no object is given.
  db.insert(brigadePayouts)
    .values([payout, row(null), row('Чужая', 'other')])
    .run();
  db.insert(brigadeHandovers).values(handover).run();
  db.insert(brigadeReturns).values(returned).run();
  expect(payoutNotices(db, site)).toEqual([{id: payout.id, text: 'Выплата'}]);
  expect(payoutNotices(db).map(({text}) => text)).toEqual(['Выплата', 'Чужая']);
  expect(handoverNotices(db, site).map(({text, kind}) => [text, kind])).toEqual([
    ['Передача', 'handover'],
    ['Возврат', 'return'],
  ]);

  // Dismissing the handover must leave the return in the list, as each kind has its own table.
  dismissPayoutNotice(db, payout.id, deps.now());
  dismissHandoverNotice(db, handover.id, 'handover', deps.now());
  expect(payoutNotices(db, site)).toEqual([]);
  expect(handoverNotices(db, site)).toEqual([{id: returned.id, text: 'Возврат', kind: 'return'}]);
  dismissHandoverNotice(db, returned.id, 'return', deps.now());
  expect(handoverNotices(db, site)).toEqual([]);
  expect(db.select({seen: brigadeHandovers.seen_at}).from(brigadeHandovers).all()).toEqual([
    {seen: deps.now()},
  ]);
});

it('gives the latest first', () => {
  const {db, deps, crewObject} = openBooks();
  const object_id = crewObject();
  // Stored neither in rising nor in falling order, so only sorting by updated_at can give 11, 10,
  // 09.
  const payouts = ['09', '11', '10'].map(day => ({
    ...{id: deps.newId(), updated_at: `2026-03-${day}T06:00:00.000Z`, notice: day, object_id},
    ...{space: 'space', cash_op_id: day, rev: 1, status: 'active', amount: 1, pay_date: ''},
  }));
  db.insert(brigadePayouts).values(payouts).run();
  expect(payoutNotices(db, object_id).map(({text}) => text)).toEqual(['11', '10', '09']);
});
