import {expect, test} from 'vitest';
import {withCrew} from '../../tests/server/crew';
import {uuid} from '../../tests/server/team-replies';

/** Ten metres at 54 ₽, after which the rate rises to 63 ₽. */
async function withNewRate() {
  const crew = await withCrew();
  const {owner, member, space} = crew;
  const {team} = owner;
  const {id} = await member.post({record_entity: 'outputs', record_id: uuid(800), rev: 1});
  await owner.setShare(member.id, 70);
  const waiting = async () => (await team.requests(space))[0]!;
  async function undo(gen: number) {
    await team.unaccept(space, id);
    await team.unacceptConfirm(space, id, gen);
  }
  return {...crew, team, id, waiting, undo};
}

test('a request is accepted by the rate of the day it was sent, or by the new one', async () => {
  const {team, space, id, waiting, undo} = await withNewRate();
  expect(await waiting()).toMatchObject({total: 630_00, total_before: 540_00});
  expect(await team.approve(space, id, 'before')).toMatchObject({total: 540_00});
  await undo(0);
  expect(await waiting()).toMatchObject({total: 630_00, total_before: 540_00});
  expect(await team.approve(space, id)).toMatchObject({total: 630_00});
  await undo(1);
  expect((await waiting()).total_before).toBeUndefined();
});

test('a correction keeps the rate of its record, whoever makes it', async () => {
  const {owner, member, team, space, id, waiting} = await withNewRate();
  const items = [{ref: owner.house.chasing, qty: 8}];
  await team.ownerEdit(space, id, {owner_rev: 0, date: '2026-03-10', note: '', items});
  expect(await waiting()).toMatchObject({total: 504_00, total_before: 432_00});
  await member.team.cancelRequest(space, id, 1);
  const corrected = {...items[0]!, qty: 9};
  await member.post({
    ...{record_entity: 'outputs', record_id: uuid(800), rev: 2},
    items: [corrected, {ref: owner.house.socket, qty: 1}],
  });
  expect(await waiting()).toMatchObject({total: 567_00 + 245_00, total_before: 486_00 + 245_00});
});

test('a report is accepted by the rates that its records were sent at, or by the new ones', async () => {
  const {owner, member, team, space, id} = await withNewRate();
  const late = await member.post();
  const {id: report} = await member.submit([id, late.id]);
  expect(await team.memberReports(space, {status: 'submitted'})).toMatchObject([
    {total: 1260_00, total_before: 1170_00},
  ]);
  const accepted = await team.acceptReport(space, report, 'before');
  expect(accepted).toMatchObject({total: 1170_00});
  await owner.setShare(member.id, 10);
  expect((await team.memberReports(space, {status: 'accepted'}))[0]!.total_before).toBeUndefined();
});
