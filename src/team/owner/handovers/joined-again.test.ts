/*
 * Follows material given to a member who is removed and then joins again under a new member id.
 * joinedAgain builds that state from a holding of 42 m and hands each test two steps: use, which
 * has a writeoff accepted, and back, which takes the remainder back. The tests then compare
 * metres(), whose first figure is what the owner has left of 100 m, while the other three are
 * views of what the member holds. The world keeps its state from step to step, so the order within
 * a test matters.
 */
import {expect, test} from 'vitest';
import {balanceLine, readCrewMaterial, serverLine} from '#/crews/material/crew-material';
import {returnStatusLine} from '#/crews/material/given-texts';
import {memberReturns} from '#/ledger/crews/member-handovers';
import {reserveOf} from '#/ledger/crews/reserve';
import {loadCrews} from '#/team/crews/crew-list';
import type {HandingOver} from '../../../../tests/team/handing-over';
import {handingOver} from '../../../../tests/team/handing-over';
import {nextOwnerDevice, ownerDevice} from '../../../../tests/team/owner-device';
import {givenToPerson} from './held-by-person';
import {takeBackRemainder} from './returns';

async function holding42() {
  const world = await handingOver();
  await world.received(42);
  return world;
}

/** The member got 42 m, was removed and has joined again. */
async function joinedAgain(before?: HandingOver) {
  // A test that must set up further devices before the removal passes its own world in.
  const world = before ?? (await holding42());
  const {owner, member, space, house, membersCable} = world;
  const {db, deps, team} = owner;
  // Removal comes before the new invitation, so that the second joining yields another member id
  // while the 42 m stay given under the old one.
  await team.revoke(space, member.id);
  await member.team.join((await team.invite(space, deps.newId(), [house], 'Снова')).code);
  // givenToPerson looks up a person's crews in this database, so the owner's list is loaded anew
  // before the passes.
  await loadCrews(db, team, space, deps);
  await world.bothPass();

  // Takes the first pending request, so nothing else may be waiting when it is called. The
  // returned request carries the member id under which he works now.
  const use = async (qty: number) => {
    world.work(1, {writeoffs: [{material_id: membersCable, qty}]});
    await world.pass();
    const [waiting] = await team.requests(space, {status: 'pending'});
    await ownerDevice(owner, space).accept(waiting!.id);
    return waiting!;
  };
  const back = (crew: string) => takeBackRemainder(db, team, space, crew, house, deps);
  return {...world, use, back};
}

test('who joins again uses what he was given before, and the rest can be taken back', async () => {
  const {owner, member, house, cable, metres, use, back, bothPass} = await joinedAgain();
  const first = await use(20);
  expect(first.member_id).not.toBe(member.id);
  expect(metres()).toEqual([58, 22, 22, 22]);
  // Asked for by the old id, the reserve is still 42 - 20 = 22, though the use came in under the
  // new one.
  expect(reserveOf(owner.db, house, cable, member.id).own).toBe(22);

  // The calls run one after the other: the first takes the 22 m, the second finds nothing left.
  expect([await back(member.id), await back(member.id)]).toEqual([1, 0]);
  await bothPass();
  expect(metres()).toEqual([80, 0, 0, 0]);
});

test.each(['present', 'former'])(
  'all that he holds comes back from the card of the %s crew, also what he got since',
  async card => {
    const world = await joinedAgain();
    const {member, metres, use, back, bothPass} = world;
    const {member_id: present} = await use(20);
    await world.received(50, {member_id: present});
    // The 50 m go to the new id: 58 - 50 = 8 stay with the owner and 22 + 50 = 72 are held.
    expect(metres()).toEqual([8, 72, 72, 72]);
    const {db, team} = world.owner;
    for (const crew of [present, member.id]) {
      // Either id must give the same single line, 42 + 50 = 92 handed over less 20 used, both from
      // the owner's own books and from the server's rows.
      const [line, ...others] = readCrewMaterial(db, crew).summary;
      const server = await givenToPerson(db, team, world.space, crew);
      expect([balanceLine(line!), others]).toEqual([
        'передано 92 · списано 20 · возвращено 0 · у бригады 72\u00a0м',
        [],
      ]);
      expect(serverLine(server, line!)).toMatch(/получено 92 · списано принято 20, .* остаток 72$/);
    }
    await back(card === 'present' ? present : member.id);
    await bothPass();
    expect(metres()).toEqual([80, 0, 0, 0]);
  },
);

test('what waits for the owner’s decision isn’t taken back', async () => {
  const {owner, member, space, membersCable, metres, work, pass, back} = await joinedAgain();
  work(1, {writeoffs: [{material_id: membersCable, qty: 5}]});
  await pass();
  await back(member.id);
  await pass();
  // Of 42 m, 5 wait for a decision, so 37 come back: 58 + 37 = 95. The last figure already leaves
  // the 5 out.
  expect(metres()).toEqual([95, 5, 5, 0]);
  const [waiting] = await owner.team.requests(space, {status: 'pending'});
  await ownerDevice(owner, space).accept(waiting!.id);
  expect(metres()).toEqual([95, 0, 0, 0]);
});

test('a device that hasn’t heard that he is back takes only what he hasn’t used since', async () => {
  const world = await holding42();
  const {owner, member, standIn, space, house, cable, metres, bothPass} = world;
  const phone = ownerDevice(owner, space);
  const desk = await nextOwnerDevice(standIn, space);
  // Two rounds, so that each device also hears what the other sent in the first. From here until
  // the take-back the desk makes no pass, so it knows nothing of the removal or the 20 m used.
  for (const device of [phone, desk, phone, desk]) await device.pass();
  const {use} = await joinedAgain(world);
  await use(20);
  await takeBackRemainder(desk.db, owner.team, space, member.id, house, desk.deps);
  for (const device of [phone, desk, phone, desk]) await device.pass();
  await bothPass();
  // 58 + 22 = 80; had the desk taken the full 42 m of its own books, this would be 100.
  expect(metres()).toEqual([80, 0, 0, 0]);
  expect(reserveOf(desk.db, house, cable).own).toBe(0);
});

test('who can’t give back what he was given before is told who takes it', async () => {
  const {db, site, metres, giveBack, pass} = await joinedAgain();
  giveBack(10);
  await pass();
  // The refused 10 m stay in his holding, in all three views.
  expect(metres()).toEqual([58, 42, 42, 42]);
  const takes =
    'Выданное до нового приглашения забирает сам заказчик: «Материал у бригады» → «Забрать остаток»';
  const [back] = memberReturns(db, site);
  expect(returnStatusLine(back!)).toBe(
    `не отправлено: Этот материал бригаде на объект не передавали. ${takes}`,
  );
  expect(back!.notice).toMatch(
    new RegExp(`^Возврат не принят: .* - материал снова на объекте. ${takes}$`),
  );
});
