import {eq, sql} from 'drizzle-orm';
import {expect, test, vi} from 'vitest';
import {finishedLine, returnStatusLine, stockLine} from '#/crews/material/given-texts';
import {brigadeLinks} from '#/db/schema/team';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {handedOver} from '#/ledger/stock/elsewhere';
import {memberHandovers, memberReturns, pendingHandovers} from '#/ledger/crews/member-handovers';
import {handoverEvents} from '#/ledger/feeds/crew-events';
import {createMaterial, getMaterialOrThrow} from '#/ledger/stock/materials';
import {deleteMaterial} from '#/ledger/trash/deletion';
import type {MemberHandover as HandoverView} from '#/server/formats/team/handovers';
import {handoverNotices} from '#/team/member/notices';
import {takeBackRemainder} from '#/team/owner/handovers/returns';
import {expectRefused} from '../../../../tests/books/books';
import {uuid} from '../../../../tests/server/team-replies';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import type {HandingOver} from '../../../../tests/team/handing-over';
import {handingOver} from '../../../../tests/team/handing-over';
import {memberGiven} from './given';
import {createReturn} from './returns';
import {disputeHandover, syncMemberHandovers} from './sync-handovers';
import {applyMemberHandover} from './views';

const RETURN = /^POST \/razu\/shared\/.*\/handovers$/;

const notices = ({db}: HandingOver) => handoverNotices(db).map(notice => notice.text);
const sync = ({db, member, deps}: HandingOver) => syncMemberHandovers(db, member.team, deps);

test('a give that he reports missing waits for the owner’s cancel', async () => {
  const world = await handingOver();
  const {db, deps, owner, member} = world;
  const id = await world.sent(1.5);
  expect(notices(world)).toEqual([
    'Заказчик передал материал: Кабель 1,5\u00a0м - отметьте «Получил»',
  ]);
  await disputeHandover(db, member.team, id, ' ', deps);
  expect(pendingHandovers(db)).toMatchObject([{member_note: 'Не получил'}]);

  await owner.team.cancelHandover(world.space, id, 'Не довезли');
  await world.bothPass();
  expect(notices(world)).toEqual(['Заказчик отменил передачу: Кабель 1,5\u00a0м (Не довезли)']);
  expect(finishedLine(memberHandovers(db)[0]!)).toMatch(
    /^\d\d\.\d\d\.\d{4}: Кабель 1,5\u00a0м - отменено заказчиком \(Не довезли\)$/,
  );
  await expect(world.receive(id)).rejects.toThrow('Заказчик отменил эту передачу');
  await expect(disputeHandover(db, member.team, id, '', deps)).rejects.toThrow(
    'Передача уже получена или отменена',
  );
});

test('a receipt enters the stock once, and then nothing is asked or written', async () => {
  const world = await handingOver();
  const id = await world.received(40);
  world.standIn.faults.dropRequest(/receive$/);
  const again = () => world.receive(id).then(() => sync(world));
  expect(await tablesWrittenBy(world.db, again)).toEqual([]);
  expect([world.metres()[3], notices(world)]).toEqual([40, []]);
});

test('what he has received is no longer awaited from the owner on «Купить», and the rest still is', async () => {
  const world = await handingOver();
  const {db, deps, site, owner, space} = world;
  const own = createMaterial(db, {name: 'Кабель', unit: 'м', is_consumable: false}, deps);
  const wish = {object_id: site, who: 'customer'} as const;
  addBuyItem(db, {...wish, name: 'кабель', unit: 'м', qty: 40, due_date: '2026-03-11'}, deps);
  addBuyItem(db, {...wish, name: '', material_id: own, qty: 50, due_date: '2026-03-12'}, deps);
  addBuyItem(db, {...wish, name: 'Гофра', unit: 'м', qty: 40}, deps);
  addBuyItem(db, {...wish, who: 'self', name: '', material_id: own, qty: 5}, deps);
  const wanted = () => listOpenBuy(db).map(({name, qty}) => `${name} ${qty}`);
  const others = ['Гофра 40', 'Кабель 5'];

  const withdrawn = await world.sent(40);
  await owner.team.cancelHandover(space, withdrawn, '');
  await world.bothPass();
  expect(wanted()).toEqual(['кабель 40', 'Кабель 50', ...others]);
  await world.received(40);
  expect(wanted()).toEqual(['Кабель 50', ...others]);
  await world.received(20);
  expect(wanted()).toEqual(['Кабель 30', ...others]);
  await world.received(30);
  expect(wanted()).toEqual(others);
});

test('a view makes its own cards, on the local day, and only on an object of this phone', async () => {
  const {db, deps, space, house, site} = await handingOver();
  const night = '2026-03-31T22:30:00.000Z';
  const view = {
    ...{id: uuid(1), space_id: space, object_id: house, kind: 'give' as const, status: 'received'},
    ...{rev: 2, lines: [{material_id: uuid(2), qty: 3}], created_at: night, received_at: night},
  };
  const views = [{...view, object_id: uuid(3)}, view, view, {...view, rev: 1, status: 'sent'}];
  expect(views.map(next => applyMemberHandover(db, next, deps))).toEqual([
    false,
    true,
    false,
    false,
  ]);
  const card = getMaterialOrThrow(db, memberGiven(db, site)[0]!.material_id);
  expect(card).toMatchObject({name: 'Материал', unit: 'шт', stock_qty: 3, customer_qty: 3});
  expect(handoverEvents(db, site)[0]?.event.date).toBe('2026-04-01');
});

test('what he was handed is known by its open object for as long as any lies there', async () => {
  const {db, deps, site, membersCable, received, giveBack} = await handingOver();
  const lying = () => [...handedOver(db)];
  expect(lying()).toEqual([]);
  await received(5);
  expect(lying()).toEqual([[membersCable, [site]]]);
  const closed = {revoked_at: deps.now()};
  db.update(brigadeLinks).set(closed).where(eq(brigadeLinks.object_id, site)).run();
  expect(lying()).toEqual([]);
  db.update(brigadeLinks).set({revoked_at: null}).where(eq(brigadeLinks.object_id, site)).run();
  giveBack(5);
  expect(lying()).toEqual([]);
});

test('a return is refused for the first rule that it breaks', async () => {
  const {db, deps, site, received, giveBack} = await handingOver();
  await received(5);
  const own = createMaterial(db, {name: 'Гофра', unit: 'м', is_consumable: false}, deps);
  const returning = (...ids: string[]) =>
    createReturn(db, {object_id: site, lines: ids.map(id => ({material_id: id, qty: 1}))}, deps);
  const cases: [() => unknown, string][] = [
    [() => returning(), 'Возврат: от 1 до 30 позиций'],
    [() => returning(own), 'Вернуть можно только материал от заказчика'],
    [() => giveBack(0.0004), 'Количество возврата должно быть больше нуля'],
    [() => giveBack(5.001), 'Вернуть «Кабель» можно не больше 5\u00a0м - столько на объекте'],
  ];
  for (const [call, message] of cases) expectRefused(db, call, message);
  db.update(brigadeLinks)
    .set({revoked_at: deps.now()})
    .where(eq(brigadeLinks.object_id, site))
    .run();
  expectRefused(db, () => giveBack(5), 'Вернуть можно с объекта бригады, пока доступ открыт');
});

test('a refused return comes back once, also to a card that he has deleted', async () => {
  const world = await handingOver();
  const {db, deps, owner, space, site} = world;
  await world.received(40);
  const id = world.giveBack(40);
  await world.pass();
  expect(stockLine(memberGiven(db, site)[0]!)).toBe(
    'получено 40\u00a0м · лежит 0\u00a0м · в возврате 40',
  );
  deleteMaterial(db, world.membersCable, deps);

  await owner.team.rejectReturn(space, id, 'Не привезли');
  expect([await sync(world), await sync(world), world.metres()[3]]).toEqual([1, 0, 40]);
  expect(notices(world)).toEqual([
    'Заказчик не получил возврат (Не привезли) - материал снова на объекте',
  ]);
  expect(returnStatusLine(memberReturns(db)[0]!)).toBe('заказчик не получил - Не привезли');
});

test('a return waits out a passing failure, and is put back after a refusal', async () => {
  const world = await handingOver();
  const {standIn, db} = world;
  await world.received(40);
  world.giveBack(15);
  standIn.faults.answer(RETURN, 503);
  await expect(sync(world)).rejects.toThrow();
  expect([memberReturns(db)[0]?.status, world.metres()[3]]).toEqual(['queued', 25]);

  await world.owner.team.revoke(world.space, world.member.id);
  await sync(world);
  expect([memberReturns(db)[0]?.status, world.metres()[3]]).toEqual(['rejected', 40]);
  expect(notices(world)).toEqual([
    'Возврат не принят: Нет доступа к бригаде - материал снова на объекте',
  ]);
});

test('a return waits while the owner has too many to decide on', async () => {
  const world = await handingOver();
  const {standIn, db} = world;
  await world.received(40);
  world.giveBack(15);
  standIn.faults.answer(RETURN, 409, {detail: {code: 'too_many_waiting', message: 'Полно'}}, 2);
  await sync(world);
  expect(returnStatusLine(memberReturns(db)[0]!)).toMatch(/^не отправлено: .* уйдёт сама/);
  expect([await tablesWrittenBy(db, () => sync(world)), world.metres()[3]]).toEqual([[], 25]);
  await sync(world);
  expect(memberReturns(db)).toMatchObject([{status: 'sent', error: null}]);
});

test.each([
  ['accepts', 25, 'Заказчик принял возврат'],
  ['refuses', 40, 'Заказчик не получил возврат (Пусто) - материал снова на объекте'],
])('a return that was put back reaches the owner, who %s it', async (decision, left, notice) => {
  const world = await handingOver();
  const {standIn, owner, space} = world;
  await world.received(40);
  const id = world.giveBack(15);
  const deliver = standIn.faults.deliverLate(RETURN);
  await expect(sync(world)).rejects.toThrow();
  standIn.faults.answer(RETURN, 409);
  await sync(world);
  await deliver();
  await sync(world);
  expect([world.metres()[3], notices(world)]).toEqual([25, []]);

  if (decision === 'accepts') await owner.team.acceptReturn(space, id);
  else await owner.team.rejectReturn(space, id, 'Пусто');
  await world.bothPass();
  expect([world.metres().slice(2), notices(world)]).toEqual([[left, left], [notice]]);
});

test('an answer that can’t be applied is no refusal and stops no other row', async () => {
  const world = await handingOver();
  const {db} = world;
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await world.received(40);
  world.giveBack(15);
  world.give(7);
  await world.ownerPass();
  db.run(sql`CREATE TRIGGER broken BEFORE UPDATE ON brigade_returns WHEN new.rev > 0
    BEGIN SELECT raise(ABORT, 'broken'); END`);
  await sync(world);
  expect(memberReturns(db)).toMatchObject([{status: 'sent', rev: 0, restored_at: null}]);
  expect(pendingHandovers(db)).toHaveLength(1);

  db.run(sql`DROP TRIGGER broken`);
  await sync(world);
  expect([memberReturns(db)[0]?.rev, world.metres()[3]]).toEqual([1, 25]);
  warn.mockRestore();
});

test('a rejected write-off is pointed out until it is corrected, and the rest can be taken back', async () => {
  const world = await handingOver();
  const {db, owner, member, space, site, house} = world;
  await world.received(40);
  const using = (qty: number) => ({writeoffs: [{material_id: world.membersCable, qty}]});
  const output = world.work(10, using(12));
  await world.pass();
  await owner.team.reject(space, world.rows()[0]!.request_id, 'Много');
  await world.pass();
  expect(memberGiven(db, site)).toMatchObject([{here: 28, rejected_writeoffs: 12}]);
  world.edit(output, 10, using(10));
  await world.pass();
  expect(memberGiven(db, site)).toMatchObject([{here: 30, rejected_writeoffs: 0}]);

  await takeBackRemainder(owner.db, owner.team, space, member.id, house, owner.deps);
  await world.pass();
  expect(world.metres()).toEqual([90, 10, 10, 0]);
  expect(notices(world)).toEqual(['Заказчик забрал материал: Кабель 30\u00a0м']);
});

test('a give that no books can hold hides no other', async () => {
  const world = await handingOver();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  world.give(7);
  await world.ownerPass();
  world.standIn.faults.add(/^GET .*\/shared\/handovers$/, async (request, pass) => {
    const answer = (await (await pass(request)).json()) as {handovers: HandoverView[]};
    const give = answer.handovers[0]!;
    const lines = give.lines.map(line => ({...line, qty: 1e306}));
    return Response.json({...answer, handovers: [{...give, id: uuid(1), lines}, give]});
  });
  await sync(world);
  expect(memberHandovers(world.db)).toMatchObject([{parsed: [{qty: 7}]}]);
});

test('an owner can not decide on what went back to another', async () => {
  const world = await handingOver();
  const {db, deps} = world;
  await world.received(40);
  const id = world.giveBack(15);
  await world.pass();
  const {handovers} = await world.member.team.myHandovers();
  const returned = handovers.find(view => view.id === id)!;
  const refused = {...returned, space_id: uuid(1), status: 'rejected', rev: 9};
  expect([applyMemberHandover(db, refused, deps), world.metres()[3]]).toEqual([false, 25]);
});
