import {expect, test} from 'vitest';
import {renameObject} from '#/ledger/objects/objects';
import {withCrew, withTwoCrews} from '../../tests/server/crew';
import {uuid} from '../../tests/server/team-replies';

const CONDUIT = {name: 'Гофра', unit: 'м', qty: 3};
/**
 * Worth 3 × 11_00 = 33_00. Who paid is added at each use, since that decides whether the report
 * counts it.
 */
const PURCHASE = {kind: 'purchase' as const, items: [{...CONDUIT, price: 11_00}]};
const PROPOSAL = {id: uuid(9), name: 'Щит', unit: 'шт', qty: 1};

const refused = (status: number, text = '') => ({
  status,
  message: expect.stringContaining(text) as string,
});

test('a report counts work and repaid purchases, follows the rates, and is frozen when accepted', async () => {
  const {owner, member, space} = await withCrew();
  // The order matters: the accepted lines are compared in it below. At submission the three works
  // and the purchase that the member paid for count; the owner's purchase and the write-off add
  // nothing.
  const [early, work, bad, bought, ownersBuy, used] = [
    await member.post({date: '2026-02-01'}),
    await member.post(),
    await member.post(),
    await member.post({...PURCHASE, paid_by: 'member'}),
    await member.post({...PURCHASE, paid_by: 'owner'}),
    await member.post({kind: 'writeoff', items: [CONDUIT]}),
  ];
  // Approval fixes this work's price at 540_00. The later share of 50 reaches the work that is
  // still pending, now 450_00, so works_total is 540_00 + 450_00 = 990_00 without the rejected
  // one.
  await owner.team.approve(space, early.id);
  const {id, total} = await member.submit(
    [early, work, bad, bought, ownersBuy, used].map(r => r.id),
  );
  expect(total).toBe(3 * 540_00 + 33_00);

  await owner.team.reject(space, bad.id, 'Не сделано');
  await owner.setShare(member.id, 50);
  const accepted = await owner.team.acceptReport(space, id);
  expect(accepted).toMatchObject({works_total: 990_00, materials_total: 33_00, total: 1023_00});
  expect(accepted.lines.map(group => [group.status, group.counted, group.material_terms])).toEqual([
    ['approved', true, undefined],
    ['approved', true, undefined],
    ['rejected', false, undefined],
    ['approved', true, 'compensate'],
    ['approved', false, 'compensate'],
    ['approved', false, undefined],
  ]);

  // Neither the new share nor the new terms may alter the frozen figures. A late withdrawal
  // answers with the accepted report instead of an error.
  await owner.setShare(member.id, 10);
  await owner.team.saveMaterialTerms(space, member.id, 'member');
  expect(await owner.team.acceptReport(space, id)).toEqual(accepted);
  expect(await member.team.withdrawReport(space, id)).toMatchObject({status: 'accepted'});
  await expect(owner.team.returnReport(space, id, 'Нет')).rejects.toMatchObject(refused(409));
  for (const step of [
    () => owner.team.unaccept(space, work.id),
    () => member.team.askUnaccept(space, work.id, 'Ошибся'),
    () => owner.team.consent(space, bought.id, true),
  ]) {
    await expect(step()).rejects.toMatchObject(refused(409, 'Запись в принятом отчёте'));
  }
});

test.each(['returned', 'withdrawn'])('a report holds its requests until it is %s', async end => {
  const {owner, member, space} = await withCrew();
  const request = await member.post();
  const {id} = await member.submit([request.id]);
  const edit = {
    owner_rev: 0,
    date: '2026-03-09',
    note: '',
    items: [{ref: owner.house.socket, qty: 1}],
  };
  // Each of these steps would change a request under the submitted report or bill it twice, so all
  // are refused with 409.
  for (const step of [
    () => member.submit([request.id]),
    () => member.team.cancelRequest(space, request.id),
    () => owner.team.ownerEdit(space, request.id, edit),
    () => owner.team.approve(space, request.id),
  ]) {
    await expect(step()).rejects.toMatchObject(refused(409, 'отчёт'));
  }
  expect(await owner.team.requests(space)).toMatchObject([{report_id: id}]);

  await expect(owner.team.returnReport(space, id, ' ')).rejects.toMatchObject(refused(422));
  if (end === 'returned') await owner.team.returnReport(space, id, 'Не весь месяц');
  else await member.team.withdrawReport(space, id);
  await expect(owner.team.acceptReport(space, id)).rejects.toMatchObject(refused(409));
  await member.submit([request.id]);
  expect((await member.team.myReports()).map(({status}) => status)).toEqual(['submitted', end]);
  expect(await owner.team.memberReports(space)).toMatchObject([{brigade: 'Электрики'}]);
});

test('accepting waits for rates, proposals and an undo, and is all or nothing', async () => {
  const {standIn, owner, member, space} = await withCrew();
  const [plain, proposing, undone] = [
    await member.post(),
    await member.post({proposals: [PROPOSAL]}),
    await member.post(),
  ];
  await owner.team.approve(space, undone.id);
  await owner.team.unaccept(space, undone.id);
  const {id} = await member.submit([plain.id, proposing.id, undone.id]);
  const accept = () => owner.team.acceptReport(space, id);

  const none = {work_type_id: owner.works.chasing, mode: 'none', value: 0} as const;
  await owner.team.saveRates(space, member.id, [none]);
  // The undone work keeps the price of its approval while the undo is unfinished, hence 540_00.
  // The other two follow the removed rate and count as unpriced.
  expect(await owner.team.memberReports(space)).toMatchObject([{unpriced: 2, total: 540_00}]);
  await expect(accept()).rejects.toMatchObject(refused(409, 'без ставки'));
  await owner.setShare(member.id, 60);
  await expect(accept()).rejects.toMatchObject(refused(409, 'предложенные работы'));
  await owner.team.proposalReject(space, proposing.id, PROPOSAL.id, 0);
  await expect(accept()).rejects.toMatchObject(refused(409, 'отменяется приёмка'));
  // The three refused attempts have approved nothing on the way: the list empties after the accept
  // that succeeds.
  expect(standIn.crews.waiting()).toHaveLength(2);

  await owner.team.unacceptConfirm(space, undone.id, 0);
  // The middle request counts as edited by the owner because its proposal was rejected; undoing
  // the acceptance of the third doesn't count.
  expect((await accept()).lines.map(group => group.owner_edited)).toEqual([false, true, false]);
  expect(standIn.crews.waiting()).toEqual([]);
});

test('a report and its requests are the sender’s own, and his repeat outlasts his access', async () => {
  const {owner, member, second, space} = await withTwoCrews();
  const {garage} = owner;
  const others = await second.post({object_id: garage.id, items: [{ref: garage.socket, qty: 1}]});
  await expect(member.submit([others.id])).rejects.toMatchObject(refused(409));

  const report = member.report([(await member.post()).id]);
  const first = await member.team.submitReport(space, report);
  // A report id stays with its first sender: another member can't take it, even for requests of
  // his own.
  const sameId = second.submit([others.id], {id: report.id, object_id: garage.id});
  await expect(sameId).rejects.toMatchObject(refused(409, 'занят'));

  await owner.team.revoke(space, member.id);
  // The same report sent again gets its first answer even after the revocation, while a new report
  // from him is refused with 403.
  expect(await member.team.submitReport(space, report)).toEqual(first);
  await expect(member.submit([...report.requests])).rejects.toMatchObject(refused(403));
  expect(await owner.team.acceptReport(space, report.id)).toMatchObject({total: 540_00});
});

test('a repeat tells a former member nothing that he did not know, but for what was accepted', async () => {
  const {owner, member, space} = await withCrew();
  const report = member.report([(await member.post()).id]);
  const sent = await member.team.submitReport(space, report);
  await owner.team.revoke(space, member.id);
  renameObject(owner.db, owner.house.id, 'Вилла', owner.deps);
  await owner.push();
  await owner.setShare(member.id, 90);
  const repeat = () => member.team.submitReport(space, report);
  expect(await repeat()).toEqual(sent);
  const accepted = await owner.team.acceptReport(space, report.id);
  expect(accepted).toMatchObject({object_name: 'Вилла', total: 810_00});
  // He learns the status and the sum of the acceptance, 90% of 900_00 = 810_00, but the object
  // keeps the name he knew.
  expect(await repeat()).toMatchObject({object_name: 'Дом', status: 'accepted', total: 810_00});
});
