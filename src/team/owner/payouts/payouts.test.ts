/*
 * Drives the phone's payouts against a test server whose calls can be dropped, held, delivered
 * late or robbed of their answer. A typical test enters a payout, arms a fault or changes
 * something on the server, runs sync, and then compares the books of the owner and of the crew. A
 * fault has to be armed before the pass it is meant for. Amounts are in kopecks, so 100_00 is 100
 * ₽.
 */
import {describe, expect, it, vi} from 'vitest';
import {payoutsEnabled} from '#/sync/capture/state';
import {uuid} from '../../../../tests/server/team-replies';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import type {PayingOwner} from '../../../../tests/team/paying';
import {payingOwner, payoutCash} from '../../../../tests/team/paying';
import {EDITED_ELSEWHERE} from './merge';
import {batchKey, payoutCashId} from './payout-rows';
import {listPayouts, planPayout, retryPayout} from './payouts';
import {editBody, sendPayouts} from './sends';

/**
 * The method and the end of the path keep the patterns apart: a batch and the list share one path,
 * and edits and cancels go on beyond it.
 */
const BATCH = /^POST .*\/payouts$/;
const EDIT = /\/payouts\/.*\/edit$/;
const CANCEL = /\/payouts\/.*\/cancel$/;
const LIST = /^GET \/razu\/spaces\/.*\/payouts$/;

/**
 * The same sums on both sides, which is how the books must look once all is settled.
 */
const both = (...amounts: number[]) => ({owner: amounts, member: amounts});

/** With one payout of 100 ₽ that the server has. */
async function paid() {
  const paying = await payingOwner();
  const id = paying.pay([100_00])[0]!;
  await paying.sync();
  return {...paying, id};
}

describe('entering', () => {
  // The line of zero is dropped before anything is booked, so three lines give two expenses.
  it('books an expense for each line at once, and plans the next payout after it', async () => {
    const {db, owner, member, space, pay} = await payingOwner();
    const [id] = pay([300_00, 0, 50_00], {note: ' за март '});
    const expense = {kind: 'out', category: 'brigade_payout', note: 'Бригада «Электрики»: за март'};
    expect(payoutCash(db)).toMatchObject([
      {...expense, id: payoutCashId(space, id!), amount: 300_00, op_date: '2026-03-10'},
      {amount: 50_00, object_id: owner.house.id},
    ]);
    // The crew already has 350 ₽, which leaves 190 ₽ of this report's 540 ₽ open. Of the new 200 ₽
    // the other 10 ₽ become an advance, a line without a report.
    const report = {id: uuid(2), object_id: owner.house.id, total: 540_00, accepted_at: null};
    expect(planPayout(db, [member.id], 200_00, [report])).toMatchObject([
      {report_id: report.id, amount: 190_00},
      {report_id: null, amount: 10_00},
    ]);
  });

  it('refuses what the server would, and books nothing of it', async () => {
    const {db, pay} = await payingOwner();
    const many = (count: number) => Array.from({length: count}, () => 1_00);
    for (const [amounts, changes, refusal] of [
      [[1], {pay_date: '2026-02-30'}, 'Некорректная дата выплаты'],
      [[0, -5], {}, 'Сумма выплаты должна быть больше нуля'],
      [many(51), {}, 'больше чем на 50 отчётов и объектов (51)'],
      [[1, 10_000_000_001], {}, 'Проверьте сумму выплаты'],
      [[1.5], {}, 'Проверьте сумму выплаты'],
      [[1], {space: 'none'}, 'Некорректный идентификатор бригады'],
    ] as const) {
      expect(() => pay([...amounts], changes)).toThrow(refusal);
    }
    // Also nothing of the case whose first line was valid: all amounts are checked before the
    // first write.
    expect(payoutCash(db)).toEqual([]);
    // Both limits at once: 51 lines are given, but the zero is not counted, which leaves 50, and
    // the last amount is the largest allowed.
    expect(pay([...many(49), 0, 10_000_000_000])).toHaveLength(50);
  });

  it('changes or drops what was never posted without a word to the server', async () => {
    const {owner, space, pay, edit, cancel, sync, books} = await payingOwner();
    const [kept, moved, dropped] = pay([10_00, 20_00, 30_00]) as [string, string, string];
    edit(moved, {amount: 25_00, pay_date: '2026-03-11'});
    // Cancelled at once and not queued, since no attempt to send it was made.
    expect(cancel(dropped)).toBe('cancelled');
    expect(() => edit(dropped, {amount: 1})).toThrow('Выплата отменена - внесите новую');
    await sync();
    // At rev 1 with the new date: the change went out inside the batch itself and not as an edit
    // after it.
    expect((await owner.team.payouts(space)).payouts).toMatchObject([
      {id: moved, pay_date: '2026-03-11', rev: 1},
      {id: kept, pay_date: '2026-03-10'},
    ]);
    expect(await books()).toEqual(both(10_00, 25_00));
  });

  it('sends of several edits what differs from the version on the server', async () => {
    const {standIn, id, row, edit, sync} = await paid();
    edit(id, {amount: 70_00, note: 'наличными'});
    edit(id, {amount: 100_00});
    // The second edit brings the amount back to what the server has, so the note alone is left to
    // send.
    expect(editBody(row(id))).toEqual({base_rev: 1, note: 'наличными'});
    edit(id, {note: ' '});
    // A blank note is stored as null, so nothing differs any more. If the pass did send an edit,
    // this fault would make it fail; its success shows that the waiting edit was cleared without a
    // call.
    standIn.faults.dropRequest(EDIT);
    await sync();
    expect(row(id)).toMatchObject({rev: 1, edit_pending: 0, edit_base: null});
  });
});

describe('a lost answer', () => {
  type Act = (paying: PayingOwner, id: string) => unknown;
  // Name, the call that loses its answer, what the owner does, and the sums that both books must
  // hold in the end.
  const acts: [string, RegExp, Act, number[]][] = [
    ['a batch', BATCH, ({pay}) => pay([20_00, 30_00]), [20_00, 30_00, 100_00]],
    ['an edit', EDIT, ({edit}, id) => edit(id, {amount: 70_00}), [70_00]],
    ['a cancel', CANCEL, ({cancel}, id) => cancel(id), []],
  ];
  // Three acts, with and without the list, make six cases.
  const cases = acts.flatMap(([name, call, act, amounts]) =>
    [true, false].map(listed => ({name, call, act, amounts, listed})),
  );

  it.each(cases)('to $name changes nothing twice (list read: $listed)', async given => {
    const paying = await paid();
    const {standIn, db, id, sync, books} = paying;
    given.act(paying, id);
    standIn.faults.loseAnswer(given.call);
    // With the list dropped as well, that pass brings no news that the server has already acted,
    // and the next one has to cope without it.
    if (!given.listed) standIn.faults.dropRequest(LIST);
    await expect(sync()).rejects.toThrow();
    await sync();
    expect(await books()).toEqual(both(...given.amounts));
    // Matching sums are not enough: no row may be left with an error or with an edit that still
    // waits.
    for (const row of listPayouts(db)) {
      const status = given.amounts.length > 0 ? 'sent' : 'cancelled';
      expect(row).toMatchObject({status, error: null, edit_pending: 0});
    }
  });

  it.each([
    [80_00, true],
    [80_00, false],
    [100_00, false],
  ])('to an edit does not cost the next one, to %i (list first: %s)', async (amount, listFirst) => {
    // The server took the 70 ₽, but the phone has not heard of it. In the case of 100 ₽ the new
    // amount equals the last version the phone had confirmed, yet it must still go out, because
    // the server may hold 70 ₽.
    const {standIn, id, row, edit, sync, books} = await paid();
    edit(id, {amount: 70_00});
    standIn.faults.loseAnswer(EDIT);
    standIn.faults.dropRequest(LIST);
    await expect(sync()).rejects.toThrow();
    edit(id, {amount});
    if (listFirst) {
      // The edit fails to leave, but the list can still be read, so the phone learns of the 70 ₽
      // before it posts the next edit.
      standIn.faults.dropRequest(EDIT);
      await expect(sync()).rejects.toThrow();
    }
    await sync();
    // Rev 1 is the batch, rev 2 the edit whose answer was lost, rev 3 this one.
    expect(row(id)).toMatchObject({rev: 3, error: null, edit_pending: 0});
    expect(await books()).toEqual(both(amount));
  });

  it('and a batch that arrives after its cancel leave no payout', async () => {
    const {standIn, pay, row, edit, cancel, sync, books} = await payingOwner();
    const id = pay([100_00])[0]!;
    const deliver = standIn.faults.deliverLate(BATCH);
    await expect(sync()).rejects.toThrow();
    // One attempt is enough to bar an edit, as the batch may yet arrive with the old values.
    expect(() => edit(id, {amount: 1})).toThrow('Выплата ещё отправляется');
    // For the same reason the cancel has to be told to the server and is not final at once.
    expect(cancel(id)).toBe('cancel_queued');
    await sync();
    expect(row(id).status).toBe('cancelled');
    // The batch lands after its own cancel, and the passes that follow must not bring the payout
    // back into either book.
    await deliver();
    await sync();
    await sync();
    expect(await books()).toEqual(both());
  });
});

describe('while a call is out', () => {
  // Acts between the moment the call reaches the server and its answer. The pass is awaited after
  // the release: awaited before, it would wait for an answer that is still held.
  async function during({standIn, sync}: PayingOwner, call: RegExp, act: () => void) {
    const held = standIn.faults.hold(call);
    const syncing = sync();
    await held.arrived;
    act();
    held.release();
    await syncing;
  }

  it('other payouts go out as they stand by then', async () => {
    const paying = await payingOwner();
    const {owner, space, pay, cancel, edit, books} = paying;
    // Three batches of one payout each. While one call is held, the other two have not been
    // attempted, so the edit changes its row in place and the cancelled payout never reaches the
    // server.
    const [, edited, dropped] = [10_00, 20_00, 30_00].map(amount => pay([amount])[0]!);
    await during(paying, BATCH, () => {
      edit(edited!, {amount: 25_00, note: 'картой'});
      cancel(dropped!);
    });
    expect((await owner.team.payouts(space)).payouts).toHaveLength(2);
    expect(await books()).toEqual(both(10_00, 25_00));
  });

  it.each<[string, (paying: PayingOwner, id: string) => void, number[]]>([
    ['a further edit', ({edit}, id) => edit(id, {amount: 80_00}), [80_00]],
    ['a cancel', ({cancel}, id) => cancel(id), []],
  ])('%s outlasts the answer to an edit, and its refusal', async (_, act, amounts) => {
    // Without a report the held edit is accepted; with one that does not exist it is refused.
    // Neither answer may undo what was entered while it was on its way.
    for (const report_id of [null, uuid(1)]) {
      const paying = await paid();
      const {id, row, edit, sync, books} = paying;
      edit(id, {amount: 70_00, report_id});
      await during(paying, EDIT, () => {
        // Takes back the unknown report, so that the later edit can be accepted.
        edit(id, {report_id: null});
        act(paying, id);
      });
      await sync();
      expect(row(id)).toMatchObject({error: null, edit_pending: 0});
      expect(await books()).toEqual(both(...amounts));
    }
  });
});

describe('a refusal', () => {
  it('keeps a batch and its expense waiting for a retry, and holds up no other', async () => {
    const {db, deps, owner, member, space, line, pay, row, sync, books} = await payingOwner();
    // The crew does not work at the garage yet. That one line has the whole batch refused, so both
    // of its rows get the error.
    const lines = [line(10_00), {...line(20_00), object_id: owner.garage.id}];
    const refused = pay([], {lines});
    const id = refused[0]!;
    const sent = pay([30_00]);
    await sendPayouts(db, owner.team, space, deps);
    const standing = [...refused, ...sent].map(one => [row(one).status, row(one).error !== null]);
    expect(standing).toEqual([
      ['queued', true],
      ['queued', true],
      ['sent', false],
    ]);
    await owner.team.scope(space, member.id, [owner.house.id, owner.garage.id]);
    await sync();
    // The garage is open to the crew by now, but a row with an error is not sent again by itself.
    expect(row(id).error).toBe('Бригада не работает на этом объекте - выберите другой');
    // The owner's expense stays through the refusal, while the crew sees nothing of the batch.
    expect(await books()).toEqual({owner: [10_00, 20_00, 30_00], member: [30_00]});
    // The key of the batch clears the error on both parts, so they go out together.
    retryPayout(db, batchKey(row(id)));
    await sync();
    expect(await books()).toEqual(both(10_00, 20_00, 30_00));
  });

  it('puts back what an edit had changed', async () => {
    const {id, row, edit, sync, books} = await paid();
    edit(id, {amount: 70_00, report_id: uuid(1)});
    await sync();
    expect(row(id).error).toMatch(/^Правка не принята: У бригады нет такого принятого отчёта/);
    // The row is back at the values the server has, and the error tells why.
    expect(row(id)).toMatchObject({amount: 100_00, report_id: null});
    expect(await books()).toEqual(both(100_00));
  });

  it('shows the version of the cabinet, where the payout was changed first', async () => {
    const {standIn, id, row, edit, sync, books} = await paid();
    edit(id, {amount: 70_00});
    // The cabinet moves the payout on from the version that the waiting edit was based on, so the
    // 70 ₽ are given up for its 90 ₽.
    standIn.crews.editPayout(id, {amount: 90_00});
    await sync();
    expect(row(id).error).toBe(EDITED_ELSEWHERE);
    expect(await books()).toEqual(both(90_00));
  });
});

describe('the list', () => {
  it('writes nothing when it brings nothing new', async () => {
    const {db, pay, cancel, sync} = await paid();
    const id = pay([20_00])[0]!;
    await sync();
    cancel(id);
    await sync();
    // One payout is sent and one cancelled by now, so a further pass has both kinds to compare and
    // must leave the tables alone.
    expect(await tablesWrittenBy(db, sync)).toEqual([]);
  });

  it('names the crew as it is called by now, and leaves an edit that waits', async () => {
    const {standIn, id, owner, member, space, row, edit, sync} = await paid();
    await owner.team.rename(space, member.id, 'Монтажники');
    edit(id, {amount: 70_00});
    // The pass fails at the edit but still takes in the list: the new name arrives, and the
    // waiting 70 ₽ are not overwritten by the server's 100 ₽.
    standIn.faults.dropRequest(EDIT);
    await expect(sync()).rejects.toThrow();
    expect(row(id)).toMatchObject({brigade: 'Монтажники', amount: 70_00, edit_pending: 1});
  });

  it('brings payouts of the cabinet, past one on an object that the phone lacks', async () => {
    const {standIn, db, owner, member, space, line, row, sync, books} = await payingOwner();
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    // The second object is known to the server and not to the phone.
    await owner.team.scope(space, member.id, [owner.house.id, uuid(1)]);
    const id = standIn.crews.pay(member.id, line(40_00));
    const lacking = standIn.crews.pay(member.id, {object_id: uuid(1), amount: 50_00});
    await sync();
    expect(row(id)).toMatchObject({status: 'sent', via: 'lk'});
    // The payout that cannot be booked is reported and passed over, and the other one still
    // arrives.
    expect(warn).toHaveBeenCalledWith('team payouts', lacking, expect.any(String));
    expect(await books()).toEqual(both(40_00));
    expect(payoutsEnabled(db)).toBe(true);

    standIn.crews.cancelPayout(id, 'Дважды');
    await sync();
    expect(row(id)).toMatchObject({status: 'cancelled', cancel_reason: 'Дважды'});
    expect(await books()).toEqual(both());
    warn.mockRestore();
  });
});
