/*
 * Follows an invite from its issue until it is joined, revoked or expired, and then the crew that
 * came of it. The calls go through the clients of an owner's and a worker's phone that share one
 * `standIn`, so each side sees what the other did. beforeJoining starts with a worker who has not
 * joined yet, withCrew with a member who has. Expiry is reached by moveClock, not by waiting.
 */
import {expect, onTestFinished, test} from 'vitest';
import {crewOwner, MEMBER, OWNER, SECOND_MEMBER, withCrew} from '../../tests/server/crew';
import {bareDevice} from '../../tests/server/device';
import {serveOverHttp} from '../../tests/server/over-http';
import {testPhone} from '../../tests/server/phone';
import {testStandIn} from '../../tests/server/stand-in';
import {uuid} from '../../tests/server/team-replies';

/**
 * Wrong, used, revoked and expired codes share this answer, so it does not tell a caller whether
 * the code ever existed.
 */
const GONE = {status: 404, message: 'Код не найден или уже не действует'};
/**
 * In seconds, 259200: the same span as LIFE_SECONDS in invites.ts, so the two have to change
 * together.
 */
const HOURS_72 = 72 * 60 * 60;

async function beforeJoining() {
  const standIn = testStandIn();
  const owner = await crewOwner(standIn);
  const worker = (await testPhone(standIn, {signedInAs: MEMBER})).client.team;
  const {team, space} = owner;
  // The number becomes the id of the invite: the same number again repeats a request, a new one
  // asks for a new invite.
  const invite = (n: number) => team.invite(space, uuid(n), [owner.house.id]);
  return {standIn, team, space, worker, invite};
}

test('an invite becomes one crew with its name, colour and objects, however its code is typed', async () => {
  const {standIn, team, space, worker} = await beforeJoining();
  // No object with this id is pushed here. The invite takes it all the same and hands it on to the
  // crew.
  const notPushedYet = uuid(50);
  const invite = await team.invite(space, uuid(1), [notPushedYet], 'Электрики', 2);
  expect(invite.code).toMatch(/^[A-Z2-7]{6}-[A-Z2-7]{6}$/);
  // The id decides, not the content: the repeat gets the stored invite, and its other name and
  // empty object list are ignored.
  expect(await team.invite(space, uuid(1), [], 'Другие')).toEqual(invite);
  await team.renameInvite(space, invite.id, 'Монтажники');
  // Colour 0 is a real choice, which a check for truthiness would lose on its way to the crew.
  await team.recolorInvite(space, invite.id, 0);
  await team.setOwnerName(space, 'СтройДом');

  const typed = ` ${invite.code.toLowerCase().replace('-', ' ')}`;
  expect(await worker.join(typed)).toEqual({space, joined: true});
  // The code is used up by now, yet its own user gets the same answer again, as a phone needs when
  // it lost the first one.
  expect(await worker.join(invite.code)).toEqual({space, joined: true});
  const crews = await team.members(space);
  expect(crews).toMatchObject([{name: 'Монтажники', color: 0, objects: [notPushedYet]}]);
  expect(await worker.sharedSpaces()).toEqual({
    account_id: crews[0]!.account_id,
    spaces: [
      {id: space, name: 'СтройДом', brigade: 'Монтажники', color: 0, member_id: crews[0]!.id},
    ],
    local_objects: true,
    material_terms: true,
    proposals: true,
    payouts: true,
    handovers: true,
  });

  const other = await testPhone(standIn, {signedInAs: SECOND_MEMBER});
  await expect(other.client.team.join(invite.code)).rejects.toMatchObject(GONE);
  expect(await team.invites(space)).toEqual([]);
  const used = {status: 409, message: 'Приглашение уже принято'};
  await expect(team.revokeInvite(space, invite.id)).rejects.toMatchObject(used);
});

test('what is done again on another server gives the same ids, so that a simulation replays', async () => {
  // Each run starts from a fresh `standIn`. The crew's id is derived from the ids of the space and
  // the invite, so both of those have to repeat too.
  const crewId = async () => {
    const {team, space, worker, invite} = await beforeJoining();
    await worker.join((await invite(1)).code);
    return (await team.members(space))[0]!.id;
  };
  expect(await crewId()).toBe(await crewId());
});

test('a wrong, a revoked and an expired code are refused alike', async () => {
  const {standIn, team, space, worker, invite} = await beforeJoining();
  const [revoked, expired] = [await invite(1), await invite(2)];
  await team.revokeInvite(space, revoked.id);
  // Revoking twice is no error.
  await team.revokeInvite(space, revoked.id);
  // One second before its end the invite is still open; the next moveClock reaches the exact end,
  // which already counts as expired.
  standIn.moveClock(HOURS_72 - 1);
  expect(await team.invites(space)).toEqual([expired]);
  await expect(worker.join(revoked.code)).rejects.toMatchObject(GONE);
  standIn.moveClock(1);
  expect(await team.invites(space)).toEqual([]);
  for (const code of ['', 'AAAAAA-AAAAAA', expired.code]) {
    await expect(worker.join(code)).rejects.toMatchObject(GONE);
  }
});

test('neither the owner nor a member can use up a code of their space', async () => {
  const {owner, member, space} = await withCrew();
  const invite = await owner.team.invite(space, uuid(1), []);
  await expect(owner.team.join(invite.code)).rejects.toMatchObject({status: 409});
  await expect(member.team.join(invite.code)).rejects.toMatchObject({status: 409});
  // Both refusals come before anything is written, so the invite stays open for somebody else.
  expect(await owner.team.invites(space)).toEqual([invite]);
});

test('live crews and open invites are three at most', async () => {
  const {standIn, team, space, worker, invite} = await beforeJoining();
  const isFull = () => expect(invite(9)).rejects.toMatchObject({status: 409});
  await worker.join((await invite(1)).code);
  // Both are issued, which makes one crew and two invites; only the first is kept for comparison.
  const [second] = [await invite(2), await invite(3)];
  await isFull();
  // A repeat is found before places are counted, so it passes even when they are full.
  expect(await invite(2)).toEqual(second);
  await team.revoke(space, (await team.members(space))[0]!.id);
  // The revoked crew freed a place: invites 2, 3 and 4 are open now. Then 5 takes the place of 2.
  await invite(4);
  await team.revokeInvite(space, uuid(2));
  await invite(5);
  await isFull();
  standIn.moveClock(HOURS_72);
  await invite(9);
});

test('a revoked member stays in the list, and comes back only by a new code, as a new crew', async () => {
  const {standIn, owner, member, space} = await withCrew();
  await owner.team.rename(space, member.id, 'Прежние');
  await owner.team.recolor(space, member.id, 7);
  await owner.team.revoke(space, member.id);
  const revoked_at = standIn.services.clock.now();
  standIn.moveClock(60);
  // A minute later, the second revocation must not move the time noted above.
  await owner.team.revoke(space, member.id);
  expect(await member.team.sharedSpaces()).toMatchObject({spaces: []});
  await expect(member.team.join(member.code)).rejects.toMatchObject(GONE);

  // The new invite has another id, hence the crew gets another id as well, and the old entry keeps
  // its name, colour and objects.
  await member.team.join((await owner.team.invite(space, uuid(1), [])).code);
  expect(await owner.team.members(space)).toMatchObject([
    {id: member.id, name: 'Прежние', color: 7, objects: [owner.house.id], revoked_at},
    {account_id: member.account, name: null, revoked_at: null},
  ]);
});

test('a deleted account leaves its requests with the owner, and the owner’s takes all along', async () => {
  const {standIn, owner, member, space} = await withCrew();
  async function deleteAccount(number: string) {
    const device = await bareDevice(standIn, number);
    await device.send('POST /auth/delete-account', {confirm: 'УДАЛИТЬ'});
  }
  await member.post();
  await deleteAccount(MEMBER);
  const revoked_at = standIn.services.clock.now();
  expect(await owner.team.members(space)).toMatchObject([{revoked_at, pending: 1}]);
  await deleteAccount(OWNER);
  expect(standIn.crews.requests()).toEqual([]);
});

test('the link of an invitation leads to the join form', async () => {
  const {url, stop} = await serveOverHttp(testStandIn(), (request, reply) =>
    reply.end(request.url),
  );
  // Registered before the expectation, so that the server stops even if that fails.
  onTestFinished(stop);
  expect(await (await fetch(`${url}/j/ABCDEF-GH2345?from=chat`)).text()).toBe(
    '/join/ABCDEF-GH2345',
  );
});
