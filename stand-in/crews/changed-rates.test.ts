/*
 * Checks which rate a crew's work is paid by when the rate or the customer's price changes between
 * the work, its sending and its acceptance. A waiting request shows `total` by today's rate, and
 * `total_before` by the earlier one where the two differ; the owner accepts either. The first
 * tests share `withNewRate`, in which the rate rises after the request was sent. The later ones
 * move the clock by a day, so that work can be sent after the rise but dated before it.
 */
import {expect, test} from 'vitest';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {withCrew} from '../../tests/server/crew';
import {uuid} from '../../tests/server/team-replies';

/** Ten metres at 54 ₽, after which the rate rises to 63 ₽. */
async function withNewRate() {
  const crew = await withCrew();
  const {owner, member, space} = crew;
  const {team} = owner;
  const {id} = await member.post({record_entity: 'outputs', record_id: uuid(800), rev: 1});
  // The share goes from 60 to 70 percent of 90 ₽, after the request was sent. Ten metres are then
  // worth 630 ₽ instead of 540 ₽.
  await owner.setShare(member.id, 70);
  const waiting = async () => (await team.requests(space))[0]!;
  // Brings an accepted request back to waiting. `gen` counts the acceptances undone so far: 0 for
  // the first, 1 for the second.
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
  expect(await waiting()).toMatchObject({total: 630_00, total_before: 540_00});
});

test('a correction keeps the rate of its record, whoever makes it', async () => {
  const {owner, member, team, space, id, waiting} = await withNewRate();
  const items = [{ref: owner.house.chasing, qty: 8}];
  // Eight metres make 504 ₽ at 63 and 432 ₽ at 54, so the correction has not moved the request to
  // the new rate alone.
  await team.ownerEdit(space, id, {owner_rev: 0, date: '2026-03-10', note: '', items});
  expect(await waiting()).toMatchObject({total: 504_00, total_before: 432_00});
  // The owner's edit has raised his revision from 0 to 1, and the member cancels having seen that
  // one.
  await member.team.cancelRequest(space, id, 1);
  const corrected = {...items[0]!, qty: 9};
  await member.post({
    ...{record_entity: 'outputs', record_id: uuid(800), rev: 2},
    items: [corrected, {ref: owner.house.socket, qty: 1}],
  });
  // The chasing keeps its old rate under the same record: nine metres at 63 or at 54. The socket
  // is new in this revision, so it costs 70 percent of 350 ₽, 245 ₽, in both totals.
  expect(await waiting()).toMatchObject({total: 567_00 + 245_00, total_before: 486_00 + 245_00});
});

test('a report is accepted by the rates that its records were sent at, or by the new ones', async () => {
  const {owner, member, team, space, id} = await withNewRate();
  const late = await member.post();
  const {id: report} = await member.submit([id, late.id]);
  // The late request was sent at the new rate and counts 630 ₽ both ways, so the totals are 630 +
  // 630 and 540 + 630.
  expect(await team.memberReports(space, {status: 'submitted'})).toMatchObject([
    {total: 1260_00, total_before: 1170_00},
  ]);
  const accepted = await team.acceptReport(space, report, 'before');
  expect(accepted).toMatchObject({total: 1170_00});
  // A change of rate after the acceptance must not bring a second total back to a report that is
  // settled.
  await owner.setShare(member.id, 10);
  expect((await team.memberReports(space, {status: 'accepted'}))[0]!.total_before).toBeUndefined();
});

const [FIRST_DAY, SECOND_DAY] = ['2026-03-10', '2026-03-11'];

// Work dated before any agreement takes the first one made, 60 percent, hence 540 ₽ there too. On
// the day of the rise the new rate already holds, so there is no second total.
test.each([
  ['before the rate rose', FIRST_DAY, 'everywhere', 540_00],
  ['before it rose on its object', FIRST_DAY, 'there', 540_00],
  ['before any was agreed on', '2026-03-01', 'everywhere', 540_00],
  ['on the day on which it rose', SECOND_DAY, 'everywhere', undefined],
])('work done %s counts by its day, though it is sent later', async (_, date, where, before) => {
  const {standIn, owner, member, space} = await withCrew();
  const {house, team} = owner;
  standIn.moveClock(24 * 60 * 60);
  // With `there` the rise is an exception of the house. Before it the house had none, so the
  // crew's general 60 percent counts for the earlier day.
  await owner.setShare(member.id, 70, where === 'there' ? house.id : undefined);
  await member.post({date});
  const [waiting] = await team.requests(space);
  expect(waiting).toMatchObject({total: 630_00});
  expect(waiting!.total_before).toBe(before);
});

test("work done before the customer's prices rose has the crew's share of the price of its day", async () => {
  const {standIn, owner, member, space} = await withCrew();
  const {db, deps, house, team} = owner;
  standIn.moveClock(24 * 60 * 60);
  // Two prices on one day, of which only the last counts: 60 percent of 110 ₽ is 66 ₽, so ten
  // metres make 660 ₽. The 99 ₽ in between shows in no total.
  for (const [at, price] of [
    ['2026-03-11T07:00:00.000Z', 99_00],
    ['2026-03-11T08:00:00.000Z', 110_00],
  ] as const) {
    deps.at(at);
    setObjectWorkPrice(db, house.chasing, price, deps);
    await owner.push();
  }
  for (const date of [FIRST_DAY, SECOND_DAY]) await member.post({date});
  const waiting = await team.requests(space);
  expect(waiting.map(({date, total, total_before}) => [date, total, total_before])).toEqual([
    [SECOND_DAY, 660_00, undefined],
    [FIRST_DAY, 660_00, 540_00],
  ]);
});

test('work that the owner puts on its right day has the rate of that day', async () => {
  const {standIn, owner, member, space} = await withCrew();
  const {house, team} = owner;
  standIn.moveClock(24 * 60 * 60);
  await owner.setShare(member.id, 70);
  const {id} = await member.post({date: SECOND_DAY});
  const items = [{ref: house.chasing, qty: 10}];
  // The amount of work stays the same and only the date moves back, so the 540 ₽ come from the
  // rate of the first day, although the request was sent after the rise.
  await team.ownerEdit(space, id, {owner_rev: 0, date: FIRST_DAY, note: '', items});
  expect(await team.approve(space, id, 'before')).toMatchObject({total: 540_00});
});
