/*
 * Checks the settlement and the life of a payout through the client calls of an owner and of crew
 * members. Each test sets up its own crews with withCrew or withTwoCrews, and most expectations
 * match just the fields that matter to the case. Amounts are in kopecks with the last two digits
 * set apart, so 600_00 is 600 roubles.
 */
import {expect, test} from 'vitest';
import type {PayoutEdit} from '#/server/client/team/settlement-calls';
import {withCrew, withTwoCrews} from '../../tests/server/crew';
import {uuid} from '../../tests/server/team-replies';

test('the settlement has every object of an active crew, and whatever else has a figure', async () => {
  const {owner, member, second, space} = await withTwoCrews();
  const {team, house, garage} = owner;
  const billed = await member.submit([(await member.post()).id]);
  await team.acceptReport(space, billed.id);
  await member.submit([(await member.post({items: [{ref: house.socket, qty: 1}]})).id]);
  await team.reject(space, (await member.post()).id, 'Не сделано');
  await team.createPayouts(space, member.advance(600_00, {report_id: billed.id}));
  const {payouts} = await team.createPayouts(space, member.advance(1_00));
  await team.cancelPayout(space, payouts[0]!.id);

  // Debt is accepted less paid: 540_00 - 600_00 = -60_00. The cancelled 1_00 is in neither figure.
  const figures = {potential: 210_00, accepted: 540_00, payouts: 600_00, debt: -60_00};
  const zeros = {potential: 0, accepted: 0, payouts: 0, debt: 0};
  expect(await team.settlement(space)).toMatchObject({
    payouts_enabled: true,
    members: [{member_id: member.id, ...figures}, zeros],
    rows: [
      {object_name: 'Дом', brigade: 'Электрики', ...figures},
      {object_name: 'Гараж', ...zeros},
    ],
  });
  expect((await team.settlement(space, {object: garage.id})).members).toMatchObject([zeros]);

  // With both crews revoked, the garage row goes because it has no figures, while the house stays
  // and can still take a payout: 540_00 - (600_00 + 40_00) = -100_00.
  for (const {id} of [member, second]) await team.revoke(space, id);
  await team.createPayouts(space, member.advance(40_00));
  expect((await team.settlement(space)).rows).toMatchObject([{debt: -100_00}]);
});

test('the settlement stands however much has been accepted', async () => {
  const {standIn, owner, member, space} = await withCrew();
  const {id} = await member.submit([(await member.post()).id]);
  await owner.team.acceptReport(space, id);
  // One report of 9e15 still fits below Number.MAX_SAFE_INTEGER, about 9.007e15. The copy inserted
  // next brings the sum to 1.8e16, so the total is expected to stop at that limit.
  standIn.services.store.run(
    `UPDATE crew_reports SET report = json_set(report, '$.frozen.total', 9e15)`,
  );
  standIn.services.store.run(
    `INSERT INTO crew_reports (id, member_id, changed, report)
      SELECT 'another', member_id, changed + 1, report FROM crew_reports`,
  );
  const [total] = (await owner.team.settlement(space)).members;
  expect(total).toMatchObject({accepted: Number.MAX_SAFE_INTEGER, payouts: 0});
});

test('a batch is taken whole or not at all, on what the crew has or had', async () => {
  const {owner, member, second, space} = await withTwoCrews();
  const {team, garage} = owner;
  const waiting = await member.submit([(await member.post()).id]);
  const taken = (await team.createPayouts(space, second.advance(1_00))).payouts[0]!.id;
  // The crew loses its objects here, yet the good line must still pass, because having had the
  // object once is enough.
  await team.scope(space, member.id, []);
  const good = member.advance(100_00);
  for (const [line, status] of [
    [{object_id: garage.id}, 422],
    [{report_id: waiting.id}, 422],
    [{amount: 0}, 422],
    [{id: taken}, 409],
  ] as const) {
    // The good line comes first, so a batch that was stored in part would leave a payout for the
    // empty-list check below to find.
    const lines = [...good.lines, ...member.advance(5_00, line).lines];
    await expect(team.createPayouts(space, {...good, lines})).rejects.toMatchObject({status});
  }
  expect((await member.team.myPayouts()).payouts).toEqual([]);
  await team.createPayouts(space, good);
  expect((await member.team.myPayouts()).payouts).toMatchObject([{amount: 100_00, rev: 1}]);
});

test('only a change raises the revision, and a cancelled payout stays cancelled', async () => {
  const {owner, member, space} = await withCrew();
  const {team} = owner;
  const batch = member.advance(100_00);
  const {id} = (await team.createPayouts(space, batch)).payouts[0]!;
  const later = (await team.createPayouts(space, member.advance(1_00))).payouts[0]!.id;
  const edit = (body: PayoutEdit) => team.editPayout(space, id, body);

  // The second round sends the same stale base_rev of 1, but its amount is already stored, so it
  // gets revision 2 back instead of a conflict.
  for (let times = 0; times < 2; times++) {
    expect(await edit({base_rev: 1, amount: 70_00})).toMatchObject({rev: 2, amount: 70_00});
  }
  await expect(edit({base_rev: 1, note: 'наличными'})).rejects.toMatchObject({status: 409});
  await team.cancelPayout(space, id, 'Ошибка');
  const cancelled = {id, rev: 3, status: 'cancelled', amount: 70_00, cancel_reason: 'Ошибка'};
  expect(await team.cancelPayout(space, id)).toMatchObject(cancelled);
  // Sending the original batch again neither revives the payout nor restores its first amount.
  expect((await team.createPayouts(space, batch)).payouts).toMatchObject([cancelled]);
  // base_rev is current here, so the refusal comes from the cancelled status alone.
  await expect(edit({base_rev: 3, amount: 80_00})).rejects.toMatchObject({status: 409});
  await expect(team.cancelPayout(space, uuid(1))).rejects.toMatchObject({status: 404});
  expect((await team.payouts(space)).payouts).toMatchObject([cancelled, {id: later}]);
});
