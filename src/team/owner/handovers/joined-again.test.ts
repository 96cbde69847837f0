import {expect, test} from 'vitest';
import {reserveOf} from '#/ledger/crews/reserve';
import {loadCrews} from '#/team/crews/crew-list';
import {handingOver} from '../../../../tests/team/handing-over';
import {ownerDevice} from '../../../../tests/team/owner-device';
import {takeBackRemainder} from './returns';

test('who joins again uses what he was given before, and the rest can be taken back', async () => {
  const world = await handingOver();
  const {owner, member, space, house, cable, membersCable, metres} = world;
  const {db, deps, team} = owner;
  await world.received(42);
  await team.revoke(space, member.id);
  await member.team.join((await team.invite(space, deps.newId(), [house], 'Снова')).code);
  await loadCrews(db, team, space, deps);
  await world.bothPass();

  const use = async (qty: number) => {
    world.work(1, {writeoffs: [{material_id: membersCable, qty}]});
    await world.pass();
    const [waiting] = await team.requests(space, {status: 'pending'});
    await ownerDevice(owner, space).accept(waiting!.id);
    return waiting!;
  };
  const first = await use(20);
  expect(first.member_id).not.toBe(member.id);
  expect(metres()).toEqual([58, 22, 22, 22]);
  expect(reserveOf(db, house, cable, member.id).own).toBe(22);

  const back = () => takeBackRemainder(db, team, space, member.id, house, deps);
  expect([await back(), await back()]).toEqual([1, 0]);
  await world.bothPass();
  expect(metres()).toEqual([80, 0, 0, 0]);
});
