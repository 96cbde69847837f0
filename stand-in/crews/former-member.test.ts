/*
 * Checks what a member can still read, and what he can no longer do, once the owner has revoked
 * his access. Both tests start from settledWith, which leaves one report accepted, one returned, a
 * third record unbilled, one give received and one still on its way. The first test reads the
 * member's own lists. The second runs through the calls that must fail and then looks at the other
 * crew of the same space, which must see none of this.
 */
import {expect, test} from 'vitest';
import {renameObject} from '#/ledger/objects/objects';
import {renameWorkType} from '#/ledger/prices/work-types';
import type {CrewMember} from '../../tests/server/crew';
import {withTwoCrews} from '../../tests/server/crew';
import {JPEG} from '../../tests/server/pictures';
import {uuid} from '../../tests/server/team-replies';

/** His access ends with two reports out; then the owner renames all, sets a new rate and settles up. */
async function settledWith() {
  const crews = await withTwoCrews();
  const {owner, member, space} = crews;
  const [billed, doubted, unbilled] = [
    await member.post(),
    await member.post(),
    await member.post(),
  ];
  // Both reports must go out before the revocation, since submitting one is refused afterwards.
  const reports = [await member.submit([billed.id]), await member.submit([doubted.id])];
  const [give, missing] = [await owner.give(member.id), await owner.give(member.id)];
  await member.team.receiveHandover(space, give.id);
  await owner.team.revoke(space, member.id);

  const {db, deps, house, works, team} = owner;
  // The renames, the push and the new share come before the acceptance, so the report is accepted
  // when the owner's books already use other names.
  renameObject(db, house.id, 'Вилла', deps);
  renameWorkType(db, works.chasing, 'Канал', deps);
  await owner.push();
  await owner.setShare(member.id, 90);
  await team.acceptReport(space, reports[0]!.id);
  await team.returnReport(space, reports[1]!.id, 'Не весь месяц');
  await team.createPayouts(space, member.advance(150_00, {report_id: reports[0]!.id}));
  const lines = [{material_id: owner.materials.cable, qty: 10}];
  // The owner can take material back after the revocation because ownCrew finds revoked crews too.
  await team.takeBack(space, member.id, {id: uuid(1), object_id: house.id, note: '', lines});
  return {...crews, billed, unbilled, reports, missing};
}

test('a former member learns how he was settled with, under the names that he knew', async () => {
  const {member, billed} = await settledWith();
  const {team} = member;
  const reports = await team.myReports();
  expect(reports).toMatchObject([
    {status: 'returned', return_reason: 'Не весь месяц', total: 540_00},
    {status: 'accepted', total: 810_00},
  ]);
  // The records of the returned report and the unbilled one are absent: of three posts only the
  // billed one is listed.
  expect(await team.myRequests()).toMatchObject([
    {id: billed.id, status: 'approved', total: 810_00},
  ]);
  expect((await team.myPayouts()).payouts).toMatchObject([{amount: 150_00, status: 'active'}]);
  // The order follows the last change, newest first. The received give stands above the missing
  // one, though it was made earlier, because its receipt came later.
  expect((await team.myHandovers()).handovers).toMatchObject([
    {kind: 'return', status: 'accepted', lines: [{name: 'Кабель', qty: 10}]},
    {kind: 'give', status: 'received'},
    {kind: 'give', status: 'sent'},
  ]);
  expect(JSON.stringify(reports)).toContain('Штроба');
  expect(JSON.stringify(reports)).not.toMatch(/Вилла|Канал/);
});

test('nothing else opens up to a former member', async () => {
  const {owner, member, second, space, billed, unbilled, reports, missing} = await settledWith();
  const {team} = member;
  const {id: house} = owner.house;
  expect((await team.sharedSpaces()).spaces).toEqual([]);
  member.files.set('photo', JPEG);
  const photo = {uri: 'photo', name: 'a', type: 'image/jpeg'};
  const lines = [{material_id: owner.materials.cable, qty: 1}];
  // The return uses a new id, uuid(3). A repeat of a return that is already stored would be
  // answered even now, so it would not show the refusal.
  const refused: Record<string, () => Promise<unknown>> = {
    objects: () => team.sharedObjects(space),
    rates: () => team.sharedView(space, house),
    file: () => team.uploadFile(space, house, uuid(2), photo),
    record: () => member.post(),
    repeat: () => member.post({id: unbilled.id}),
    cancel: () => team.cancelRequest(space, unbilled.id),
    undo: () => team.askUnaccept(space, billed.id, 'Ошибся'),
    report: () => member.submit([unbilled.id]),
    withdrawal: () => team.withdrawReport(space, reports[0]!.id),
    receipt: () => team.receiveHandover(space, missing.id),
    dispute: () => team.disputeHandover(space, missing.id, 'Нет'),
    return: () => team.createReturn(space, {id: uuid(3), object_id: house, note: '', lines}),
  };
  for (const [what, call] of Object.entries(refused)) {
    // The expected status is 403 throughout, even where the id exists, and the key in `what` names
    // the failing call.
    await expect(call(), what).rejects.toMatchObject({status: 403});
  }
  await expectNothing(second);
});

async function expectNothing({team}: Pick<CrewMember, 'team'>) {
  expect([await team.myReports(), (await team.myPayouts()).payouts]).toEqual([[], []]);
  expect((await team.myHandovers()).handovers).toEqual([]);
}
