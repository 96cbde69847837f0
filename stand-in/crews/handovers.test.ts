/*
 * Runs handovers through the calls of an owner and two crews: the states of a give, the balance,
 * the ownership of ids and the limits. withGive prepares each test with give uuid(1) of 40 m,
 * already received and thus at revision 2. Its helper `back` builds the body of a return or a
 * take-back, with one cable line for each quantity passed.
 */
import {expect, test} from 'vitest';
import {TOO_MUCH} from '#/ledger/limits';
import {withTwoCrews} from '../../tests/server/crew';
import {uuid} from '../../tests/server/team-replies';

const refusal = (status: number, message: string) => ({status, message});

/** The first crew has received 40 m of cable in the house. */
async function withGive() {
  const crews = await withTwoCrews();
  const {owner, member, space} = crews;
  const {cable} = owner.materials;
  const object_id = owner.house.id;
  const back = (n: number, ...quantities: number[]) => ({
    ...{id: uuid(n), object_id, note: ''},
    lines: quantities.map(qty => ({material_id: cable, qty})),
  });
  await owner.give(member.id, {id: uuid(1)});
  await member.team.receiveHandover(space, uuid(1));
  return {...crews, cable, back};
}

test('a give is disputed, received or cancelled, and only a change raises its revision', async () => {
  const {owner, member, space} = await withGive();
  const {id} = await owner.give(member.id);
  const dispute = () => member.team.disputeHandover(space, id, 'Нет бухты');
  const cancel = () => owner.team.cancelHandover(space, id, 'Привезу завтра');
  // Each step runs twice with the same input. The give starts at revision 1, the dispute makes it
  // 2, the cancellation 3, and the repeats add nothing.
  for (const step of [dispute, dispute]) {
    expect(await step()).toMatchObject({status: 'sent', rev: 2, member_note: 'Нет бухты'});
  }
  // The repeated give has no lines, which a new one may not have. It passes because a known id is
  // answered before the full body is checked.
  for (const step of [cancel, cancel, () => owner.give(member.id, {id, lines: []})]) {
    expect(await step()).toMatchObject({
      status: 'cancelled',
      rev: 3,
      reject_reason: 'Привезу завтра',
    });
  }
  await expect(member.team.receiveHandover(space, id)).rejects.toMatchObject(
    refusal(409, 'Заказчик отменил эту передачу'),
  );
  // This give was received during the setup. Receiving it again keeps revision 2 and also leaves
  // it below the cancelled one in the list that follows.
  expect((await member.team.receiveHandover(space, uuid(1))).rev).toBe(2);
  const {handovers} = await member.team.myHandovers();
  expect(handovers.map(handover => handover.id)).toEqual([id, uuid(1)]);
});

test('the balance counts gives, write-offs and returns, and nothing above it comes back', async () => {
  const {owner, member, space, cable, back} = await withGive();
  await owner.give(member.id);
  const used = await member.post({materials: [{name: 'Кабель', unit: 'м', qty: 3, ref: cable}]});
  await owner.team.approve(space, used.id);
  // The second item is not marked as given, so written_pending is 2 and not 11.
  const items = [
    {ref: cable, qty: 2, given: true as const},
    {ref: cable, qty: 9},
  ];
  await member.post({kind: 'writeoff', items});
  await member.team.createReturn(space, back(2, 4));
  const taken = await owner.team.takeBack(space, member.id, back(3, 0.5));
  expect(taken).toMatchObject({status: 'accepted', lines: [{name: 'Кабель', unit: 'м'}]});
  // The balance is 40 received - 3 - 2 written off - 4 - 0.5 returned = 30.5. Pending amounts
  // already reduce it, while the 40 in transit do not add to it.
  expect((await owner.team.given(space, member.id)).rows).toMatchObject([
    {
      ...{in_transit: 40, received: 40, written_accepted: 3, written_pending: 2},
      ...{returned_pending: 4, returned: 0.5, balance: 30.5},
    },
  ]);
  expect((await owner.team.given(space, member.id, owner.garage.id)).rows).toEqual([]);

  const tooMuch = refusal(409, '«Кабель»: у бригады осталось только 30,5\u00a0м');
  await expect(member.team.createReturn(space, back(4, 31))).rejects.toMatchObject(tooMuch);
  await expect(owner.team.takeBack(space, member.id, back(4, 31))).rejects.toMatchObject(tooMuch);
  // Each line of 20 would fit into 30.5 alone. The first leaves 10.5, so the second is refused.
  await expect(member.team.createReturn(space, back(4, 20, 20))).rejects.toMatchObject({
    status: 409,
  });
});

test('an id stays with its sender, and a revoked crew can still be settled with', async () => {
  const {owner, member, second, space, back} = await withGive();
  await member.team.createReturn(space, back(2, 10));
  // uuid(1) is the owner's give and uuid(2) the first member's return. Another sender, or another
  // kind of handover, must not get the stored one back as if it were a repeat.
  for (const taken of [
    () => member.team.createReturn(space, back(1, 1)),
    () => second.team.createReturn(space, back(2, 1)),
    () => owner.team.takeBack(space, member.id, back(2, 1)),
    () => owner.give(member.id, {id: uuid(2)}),
  ]) {
    await expect(taken()).rejects.toMatchObject(refusal(409, 'Этот номер записи уже занят'));
  }

  await owner.team.revoke(space, member.id);
  // This is the same return sent again, so the stored one comes back although the access has
  // ended.
  expect((await member.team.createReturn(space, back(2, 10))).status).toBe('sent');
  await expect(owner.give(member.id)).rejects.toMatchObject({status: 409});
  await owner.team.acceptReturn(space, uuid(2));
  expect((await owner.team.acceptReturn(space, uuid(2))).rev).toBe(2);
  await expect(owner.team.rejectReturn(space, uuid(2), '')).rejects.toMatchObject({status: 409});
  // With 10 of the 40 returned, 30 is exactly what is left, and taking the whole balance is
  // allowed.
  expect((await owner.team.takeBack(space, member.id, back(3, 30))).status).toBe('accepted');
});

test('a quantity that no book can hold reaches nobody, and neither does a flood of returns', async () => {
  const {owner, member, space, cable, back} = await withGive();
  const line = {material_id: cable, name: 'Кабель', unit: 'м', part: 'own' as const};
  for (const qty of [1e306, 10_000_000_001]) {
    const give = owner.give(member.id, {lines: [{...line, qty}]});
    await expect(give).rejects.toMatchObject(refusal(422, TOO_MUCH));
    const returned = member.team.createReturn(space, back(2, qty));
    await expect(returned).rejects.toMatchObject(refusal(422, TOO_MUCH));
  }
  // A hundred returns of 0.1 take just 10 of the 40 m, so the refusal of the next one comes from
  // the number waiting and not from the balance.
  for (let n = 100; n < 200; n++) await member.team.createReturn(space, back(n, 0.1));
  await expect(member.team.createReturn(space, back(200, 0.1))).rejects.toMatchObject({
    status: 409,
  });
  // A decided return no longer waits, which frees one place for the id that was refused before.
  await owner.team.rejectReturn(space, uuid(100), 'Не привезли');
  await member.team.createReturn(space, back(200, 0.1));
});
