/*
 * Runs gives, returns, cancels and take-backs through the owner's books, the server and the crew's
 * books, and compares where the material ends up. Each test gets its own world from handingOver,
 * acts on it with helpers such as give, received and giveBack, and lets passes carry the news
 * between the sides. The four numbers of metres() read as warehouse, object, own reserve in the
 * owner's books, and what the crew's books hold. Faults on the server's side lose, delay or refuse
 * answers, to show that a later pass settles both books.
 */
import {eq} from 'drizzle-orm';
import {expect, test, vi} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {cancelTitle} from '#/crews/material/crew-material';
import {materials, stockMoves} from '#/db/schema/ledger';
import {brigadeGiven, teamHandovers} from '#/db/schema/team';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {memberHandovers, memberReturns} from '#/ledger/crews/member-handovers';
import {addGiven, dropWriteoffGiven, reserveOf} from '#/ledger/crews/reserve';
import {createMaterial, listMaterials} from '#/ledger/stock/materials';
import {issuesOnObject} from '#/ledger/stock/object-issues';
import {placeQty} from '#/ledger/stock/places';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {lyingMaterial} from '#/reports/lines/lying-material';
import {noteOtherDevice} from '#/sync/capture/state';
import {OwnerTail} from '#/team/passes/owner-tail';
import {teamSteps} from '#/team/passes/steps';
import type {TeamPhone} from '#/team/passes/team-phone';
import {expectPlacesMatchCards, expectRefused} from '../../../../tests/books/books';
import {uuid} from '../../../../tests/server/team-replies';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import type {HandingOver} from '../../../../tests/team/handing-over';
import {handingOver} from '../../../../tests/team/handing-over';
import {handoverMoveId} from './booking';
import type {GiveInput} from './gives';
import {cancelHandover, lackingToGive, likelySource, transferable} from './gives';
import {findHandover, handoversEnabled, handoverText, listHandovers} from './handover-rows';
import {decideReturn, takeBackRemainder} from './returns';

/**
 * Tied to the owner's path, since a crew posts its returns to a path that also ends in
 * `handovers`. A fault set for one must not catch the other.
 */
const CREATE = /^POST \/razu\/spaces\/.*\/handovers$/;
const CANCEL = /handovers\/.*\/cancel$/;

const cancel = ({owner}: HandingOver, id: string) => cancelHandover(owner.db, id, owner.deps);
const accept = ({owner, space}: HandingOver, id: string) =>
  decideReturn(owner.db, owner.team, space, id, true, owner.deps);
const takeBack = ({owner, member, space, house}: HandingOver) =>
  takeBackRemainder(owner.db, owner.team, space, member.id, house, owner.deps);

// Each case breaks one rule and keeps those checked before it, so the message shows which rule
// spoke. Changing the order of the checks in gives can change the messages expected here.
test('a give is refused for the first rule that it breaks', async () => {
  const {owner, give, cable, house} = await handingOver();
  const {box} = owner.materials;
  owner.db.update(materials).set({is_reusable: true}).where(eq(materials.id, box)).run();
  const line = {material_id: cable, qty: 1, part: 'own' as const};
  const cases: [Partial<GiveInput>, string][] = [
    [{object_id: uuid(1)}, 'Передать можно только на объект, открытый бригадам'],
    [{source_object_id: owner.garage.id}, 'Передать можно со склада или с самого объекта бригады'],
    [{lines: []}, 'Передача: от 1 до 30 позиций'],
    [{lines: Array.from({length: 31}, () => line)}, 'Передача: от 1 до 30 позиций'],
    [{lines: [{...line, qty: 0.0004}]}, 'Количество передачи должно быть больше нуля'],
    [{lines: [{...line, qty: NaN}]}, 'Количество передачи должно быть больше нуля'],
    [{lines: [line, line]}, 'Материал повторяется в передаче'],
    [{lines: [{...line, part: 'customer'}]}, 'Со склада передаётся только свой материал'],
    [{lines: [{...line, material_id: uuid(1)}]}, 'Материал не найден'],
    [{lines: [{...line, material_id: box}]}, 'Многоразовое не передаётся бригаде'],
    [
      {lines: [{...line, qty: 60}]},
      'Передать «Кабель» можно не больше 59,5\u00a0м - столько на складе',
    ],
    [
      {source_object_id: house},
      'Передать «Кабель» можно не больше 0\u00a0м - столько на объекте без уже выданного',
    ],
    [{space: 'space'}, 'Некорректный идентификатор бригады'],
  ];
  // Leaves 100 - 40.5 = 59.5 m in the warehouse, the limit that the case of 60 runs into. On the
  // object all 40.5 m are held by the crew, so the limit there is 0.
  give(40.5);
  for (const [changes, message] of cases) expectRefused(owner.db, () => give(1, changes), message);
});

test.each([false, true])(
  'who gives the customer’s material as his own is told whose it is; from the object: %s',
  async fromObject => {
    const {owner, give, house} = await handingOver();
    const {db, deps} = owner;
    const card = {name: 'Ламинат', unit: 'м²', is_consumable: false};
    const laminate = createMaterial(db, card, deps);
    const items = [{material_id: laminate, qty: 46, price: 0}];
    const bought = {doc_date: '2026-03-10', object_id: house, items, is_customer_supplied: true};
    createManualPurchase(db, bought, deps);
    const source_object_id = fromObject ? house : null;
    const lines = (part: 'own' | 'customer') => [{material_id: laminate, qty: 46, part}];
    // Both sources must lead to the same hint: from the object because it is the source, from the
    // warehouse because no own laminate lies on the object.
    expect(() => give(1, {source_object_id, lines: lines('own')})).toThrow(
      'На объекте 46\u00a0м² от заказчика: выберите «С этого объекта» и «Заказчика (давальческий)»',
    );
    // Following the hint works, as all 46 m² are free as the customer's.
    give(1, {source_object_id: house, lines: lines('customer')});
  },
);

test('what was delivered to the object is given from there, and no device is blamed for it', async () => {
  const {owner, give, cable, house} = await handingOver();
  const {db, deps} = owner;
  // Another device has to be known, or the hint about a purchase entered elsewhere would have no
  // reason to appear and its absence would prove nothing.
  noteOtherDevice(db, '2026-03-10', '2026-03-10');
  const card = {name: 'Плинтус', unit: 'м', is_consumable: false};
  const skirting = createMaterial(db, card, deps);
  const likely = () => likelySource(db, skirting, house);
  expect(likely()).toEqual({source: null, part: 'own'});
  const buy = (qty: number, is_customer_supplied = false) => {
    const items = [{material_id: skirting, qty, price: is_customer_supplied ? 0 : 100}];
    const bought = {doc_date: '2026-03-10', object_id: house, items, is_customer_supplied};
    createManualPurchase(db, bought, deps);
  };
  // With only the customer's 5 m there, the last choice wins. Once 22.2 m of own material arrive,
  // own on the object comes before it, while the cable is still found in the warehouse.
  buy(5, true);
  expect(likely()).toEqual({source: house, part: 'customer'});
  buy(22.2);
  expect(likely()).toEqual({source: house, part: 'own'});
  expect(likelySource(db, cable, house)).toEqual({source: null, part: 'own'});

  const lines = (qty: number) => [{material_id: skirting, qty, part: 'own' as const}];
  const there =
    'Передать «Плинтус» можно не больше 0\u00a0м - столько на складе. На объекте уже лежит 22,2\u00a0м: выберите «С этого объекта»';
  // The 22.2 m on the object cover 8.4, so the message ends with the advice to choose that source.
  // For 30 they don't, and the possible purchase on another device is added.
  expectRefused(db, () => give(1, {lines: lines(8.4)}), there);
  expect(() => give(1, {lines: lines(30)})).toThrow(
    `${there}. Возможно, закупка внесена на другом`,
  );
  // A plain move from the warehouse is refused with the same pointer to the object, so both ways
  // of handing out agree.
  const move = {material_id: skirting, from_object_id: null, to_object_id: house, qty: 8.4};
  expectRefused(
    db,
    () => createMove(db, {...move, move_date: '2026-03-10'}, deps),
    'Переместить можно не больше 0. На объекте уже лежит 22,2\u00a0м',
  );
  give(1, {lines: lines(8.4), source_object_id: likely().source});
});

test('who gives what lies on another object is told where, and no device is blamed for it', async () => {
  const {owner, give} = await handingOver();
  const {db, deps, garage} = owner;
  noteOtherDevice(db, '2026-03-10', '2026-03-10');
  const card = {name: 'Штукатурка', unit: 'кг', is_consumable: false};
  const material_id = createMaterial(db, card, deps);
  const items = [{material_id, qty: 600, price: 100}];
  createManualPurchase(db, {doc_date: '2026-03-10', object_id: garage.id, items}, deps);
  // The pattern is closed with `$`, so a further sentence about another device would fail it. The
  // garage's 600 kg cover the 300 asked for.
  expect(() => give(1, {lines: [{material_id, qty: 300, part: 'own'}]})).toThrow(
    /столько на складе\. На объекте «Гараж» лежит 600\sкг: переместите сюда, сколько взяли$/,
  );
});

// The places are not added up. In the third case 310 - 300 = 10 have to come, and the 5 in the
// warehouse don't lower that. In the last case nothing is needed, yet the answer is 0 and not
// null, because there is no stock at all.
test.each<[string, stored: number, lying: number, needed: number, lacking: number | null]>([
  ['the object holds enough', 5, 300, 20, null],
  ['the warehouse holds enough', 300, 5, 20, null],
  ['neither does', 5, 300, 310, 10],
  ['there is none', 0, 0, 0, 0],
])(
  'more has to come for a crew only if both places lack it: %s',
  async (_, stored, lying, needed, lacking) => {
    const {owner, house} = await handingOver();
    const {db, deps} = owner;
    const material_id = createMaterial(db, {name: 'Лоток', unit: 'м', is_consumable: false}, deps);
    for (const [object_id, qty] of [[null, stored] as const, [house, lying] as const]) {
      const items = [{material_id, qty, price: 100}];
      if (qty > 0) createManualPurchase(db, {doc_date: '2026-03-10', object_id, items}, deps);
    }
    expect(lackingToGive(db, material_id, house, needed)).toBe(lacking);
  },
);

test('the owner is led to what a crew has used without a word, and can then write it off', async () => {
  const world = await handingOver();
  const {owner, received, cable, house} = world;
  const {db, deps} = owner;
  const told = () => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    const issues = issuesOnObject(db, house, cards, [{material_id: cable, qty: 18}]);
    const asked = lyingMaterial(db, house, {from: '2026-03-01', to: '2026-03-31'});
    return [...issues, ...asked].map(({text}) => text.replaceAll('\u00a0', ' '));
  };
  // The crew gets all 100 m, so the warehouse is empty and what lies on the object is reserved.
  // Writing off 18 m then finds 0 m free, and the advice has to be a take-back and not a new
  // purchase.
  await received(100);
  noteOtherDevice(db, deps.now(), deps.now());
  expect(told()).toEqual([
    '«Кабель»: на объекте и складе 0 м, списываете 18. На этом объекте 100 м у бригады: пусть спишет сама или заберите остаток («Материал у бригады» → «Забрать остаток»), закупку не вносите.',
    expect.stringMatching(
      /^У бригады на объекте материал на 4 700 ₽: .* заберите остаток и спишите сами/,
    ),
  ]);
  await takeBack(world);
  // After the take-back the cable is in the warehouse and the reserve is gone, so neither report
  // has anything left to say.
  expect(told()).toEqual([]);
});

test('what a crew has used without a word stays on the object for the owner to write off', async () => {
  const world = await handingOver();
  const {owner, received, member, space, cable, house} = world;
  const {db, deps} = owner;
  await received(30);
  // The warehouse has 100 - 30 = 70 m, so 75 written off is 5 more than it holds. Those 5 come out
  // of the crew's 30 on the object once they are released.
  createManualWriteoff(db, {material_id: cable, qty: 75, object_id: house}, deps);
  deps.at('2026-03-11T09:00:00.000Z');
  await takeBackRemainder(db, owner.team, space, member.id, house, deps, {isUsed: true});
  // With `isUsed` the material is released but not carried: 25 m stay on the object and the
  // reserve is 0. The crew's books still show 30 until the passes below bring them the news.
  expect(world.metres()).toEqual([0, 25, 0, 30]);
  const [asked, ...others] = lyingMaterial(db, house, {from: '2026-03-01', to: '2026-03-31'});
  expect(asked).toMatchObject({way: {label: 'Списать израсходованное'}});
  expect(others).toEqual([]);
  await world.bothPass();
  expect(world.metres()).toEqual([0, 25, 0, 0]);
  expectPlacesMatchCards(db);
});

// The write-off of 18 finds the whole 100 held by the crew and drives the warehouse to -18. Own
// material taken back is carried there, and -18 + 100 = 82. A cancelled give from the object, or
// the customer's material, stays where it lies, so the 18 are taken from the object and 82 remain
// on it.
test.each<['own' | 'customer', string, (world: HandingOver, id: string) => unknown, object[]]>([
  ['own', 'taken back', takeBack, [{own: 82}, {own: 0}]],
  ['own', 'never sent', cancel, [{own: 0}, {own: 82}]],
  ['customer', 'taken back', takeBack, [{own: 0}, {customer: 82}]],
])(
  'what was used while a crew held it is missing nowhere once it lets go: %s, %s',
  async (part, _, letGo, places) => {
    const world = await handingOver();
    const {owner, house: object_id, received} = world;
    const {db, deps} = owner;
    const card = {name: 'Плитка', unit: 'м²', is_consumable: false};
    const material_id = createMaterial(db, card, deps);
    const is_customer_supplied = part === 'customer';
    const items = [{material_id, qty: 100, price: is_customer_supplied ? 0 : 900}];
    const bought = {doc_date: '2026-03-10', object_id, items, is_customer_supplied};
    createManualPurchase(db, bought, deps);
    // A received give can't be cancelled, so the cancel case uses one that was only made.
    const give = letGo === cancel ? world.give : received;
    const lines = [{material_id, qty: 100, part}];
    const id = await give(100, {source_object_id: object_id, lines});
    createManualWriteoff(db, {material_id, qty: 18, object_id}, deps);
    expect(placeQty(db, material_id, null).own).toBe(-18);
    deps.at('2026-03-11T09:00:00.000Z');
    await letGo(world, id);
    expect([null, object_id].map(place => placeQty(db, material_id, place))).toMatchObject(places);
    expectPlacesMatchCards(db);
  },
);

test('a give that never left is reversed at once, and once', async () => {
  const world = await handingOver();
  const {owner, space, give, metres, bothPass} = world;
  const id = give(100);
  expect(metres()).toEqual([0, 100, 100, 0]);
  // The id of the move follows from the space, the give and the line number, which is how a
  // repeated booking finds that the move exists.
  expect(owner.db.select().from(stockMoves).all()[1]?.id).toBe(handoverMoveId(space, id, 0));
  // The second cancel finds the status already set and returns it. The 100 m below show that the
  // reversal was booked once.
  expect([cancel(world, id), cancel(world, id)]).toEqual(['cancelled', 'cancelled']);
  await bothPass();
  expect(metres()).toEqual([100, 0, 0, 0]);
  expect(memberHandovers(world.db)).toEqual([]);
});

interface LostAnswer {
  call: string;
  path: RegExp;
  /** Gives the step that makes the call. */
  before: (world: HandingOver) => Promise<() => Promise<unknown>>;
  metres: number[];
  /**
   * Sorted before they are compared, so their order here doesn't matter. The owner's and the
   * crew's lists must both match.
   */
  statuses: string[];
}

test.each<LostAnswer>([
  {
    call: 'give',
    path: CREATE,
    // The call is wrapped in a function so that it starts only after the fault has been set.
    before: ({sent}) => Promise.resolve(() => sent(40)),
    metres: [60, 40, 40, 0],
    statuses: ['sent'],
  },
  {
    call: 'cancel',
    path: CANCEL,
    async before(world) {
      // The server knows this give, so the cancel is merely queued here. The owner's pass is the
      // step that posts it.
      cancel(world, await world.sent(40));
      return world.ownerPass;
    },
    metres: [100, 0, 0, 0],
    statuses: ['cancelled'],
  },
  {
    call: 'receipt',
    path: /receive$/,
    async before({sent, receive}) {
      const id = await sent(40);
      return () => receive(id);
    },
    metres: [60, 40, 40, 40],
    statuses: ['received'],
  },
  {
    call: 'return',
    path: /^POST \/razu\/shared\/.*\/handovers$/,
    async before({received, giveBack, pass}) {
      // The crew's own books drop to 0 as soon as it gives back, while the owner's stay at 60, 40
      // and 40 until he accepts.
      await received(40);
      giveBack(40);
      return pass;
    },
    metres: [60, 40, 40, 0],
    statuses: ['sent', 'received'],
  },
  {
    call: 'acceptance of a return',
    path: /accept$/,
    async before(world) {
      await world.received(40);
      // Of the 40 m held 15 come back: the warehouse goes from 60 to 75, and 25 are left in each
      // of the other three numbers.
      const id = world.giveBack(15);
      await world.bothPass();
      return () => accept(world, id);
    },
    metres: [75, 25, 25, 25],
    statuses: ['accepted', 'received'],
  },
  {
    call: 'take-back',
    path: /take-back$/,
    async before(world) {
      await world.received(40);
      return () => takeBack(world);
    },
    metres: [100, 0, 0, 0],
    statuses: ['accepted', 'received'],
  },
])('both books end right when the answer to a $call is lost', async ({path, before, ...end}) => {
  const world = await handingOver();
  const {standIn, owner, db, bothPass} = world;
  const step = await before(world);
  // Set after the preparation, or a call made there could use up the fault. The server has acted
  // by the time the answer is lost, so the step fails although its work is done.
  standIn.faults.loseAnswer(path);
  await expect(step()).rejects.toMatchObject({kind: 'network'});
  await bothPass();

  expect(world.metres()).toEqual(end.metres);
  for (const rows of [listHandovers(owner.db), [...memberReturns(db), ...memberHandovers(db)]]) {
    expect(rows.map(row => row.status).sort()).toEqual([...end.statuses].sort());
  }
  [owner.db, db].forEach(expectPlacesMatchCards);
  // Once both sides agree, another round of passes may write no table. A write here would mean
  // that something is booked or confirmed again each time.
  expect(await tablesWrittenBy(owner.db, bothPass)).toEqual([]);
  expect(world.metres()).toEqual(end.metres);
});

test('a give that is cancelled while its post is on the way never arrives', async () => {
  const world = await handingOver();
  // Holds the post back, so the owner's pass fails with the give marked as attempted. The cancel
  // therefore has to wait for the server.
  const deliver = world.standIn.faults.deliverLate(CREATE);
  const id = world.give(40);
  await expect(world.ownerPass()).rejects.toThrow();
  expect(cancel(world, id)).toBe('cancel_queued');
  await world.ownerPass();
  // The server has the cancel before the give, so the late post meets a conflict and creates
  // nothing.
  expect((await deliver())[0]?.status).toBe(409);
  await world.bothPass();
  expect(world.metres()).toEqual([100, 0, 0, 0]);
});

test.each([
  ['is cancelled there too', false, 'cancelled', [100, 0, 0, 0]],
  ['is booked again if the crew has received it', true, 'received', [60, 40, 40, 40]],
])('a refused and reversed give that the server has %s', async (_, received, status, metres) => {
  const world = await handingOver();
  const {standIn, owner, ownerPass} = world;
  const deliver = standIn.faults.deliverLate(CREATE);
  const id = world.give(40);
  await expect(ownerPass()).rejects.toThrow();
  // The repeated post is refused, which makes the give failed. A failed give is reversed at once
  // even though it was attempted, and this is why the cancel below answers `cancelled`.
  standIn.faults.answer(CREATE, 409);
  await ownerPass();
  expect(cancel(world, id)).toBe('cancelled');
  // Now the first post arrives after all, and the server has a give that the owner's books have
  // reversed. Unreceived, it is cancelled there and 100 m stay in the warehouse. Received, it is
  // booked a second time under ids of its own, back to 60 and 40.
  await deliver();
  if (received) await world.pass().then(() => world.receive(id));

  await world.bothPass();
  expect([findHandover(owner.db, id)?.status, world.metres()]).toEqual([status, metres]);
  expect(await tablesWrittenBy(owner.db, world.bothPass)).toEqual([]);
});

test('a cancel that comes after the receipt leaves the material with the crew', async () => {
  const world = await handingOver();
  const id = await world.sent(40);
  await world.receive(id);
  // The owner's row still says `sent`, so the cancel is queued although the crew has confirmed.
  // The pass learns of the receipt, and from then on the refusal comes from the local row.
  expect(cancel(world, id)).toBe('cancel_queued');
  await world.ownerPass();
  expect(world.metres()).toEqual([60, 40, 40, 40]);
  expect(() => cancel(world, id)).toThrow('Бригада уже получила материал - отменить нельзя.');
});

test('what an accepted record has used of a give can no longer be cancelled', async () => {
  const world = await handingOver();
  const {owner, member, house: object_id, cable: material_id} = world;
  await world.received(20);
  await takeBack(world);
  const id = await world.sent(8);
  const used = {member_id: member.id, object_id, material_id, part: 'own', qty: -8} as const;
  // Puts the write-off of an accepted record straight into the reserve. The crew then holds 20 -
  // 20 + 8 - 8 = 0 m, less than the 8 of this give.
  addGiven(owner.db, {...used, id: uuid(1), source: 'writeoff', ref_id: uuid(2)}, owner.deps.now());
  expect(() => cancel(world, id)).toThrow('Бригада уже списала «Кабель» из этой передачи');
});

test('a refused give stops no other, and stays booked until it is cancelled', async () => {
  const world = await handingOver();
  const {owner, give} = world;
  // The refused give is queued first, so the good one proves that the pass goes on after a
  // refusal.
  const [refused, good] = [give(1.5, {object_id: owner.garage.id}), give(40)];
  await world.ownerPass();
  const row = findHandover(owner.db, refused)!;
  expect([handoverText(row), cancelTitle(row)]).toEqual([
    'Передано: Кабель 1,5\u00a0м · не отправлено · Этот объект бригаде не открыт - отмените передачу',
    'Отменить (не отправлено - материал вернётся)',
  ]);
  expect(findHandover(owner.db, good)?.status).toBe('sent');
  // Both gives are still booked at first: 100 - 1.5 - 40 = 58.5. Cancelling the refused one brings
  // its 1.5 m back, which makes 60.
  expect([world.metres()[0], cancel(world, refused), world.metres()[0]]).toEqual([
    58.5,
    'cancelled',
    60,
  ]);
});

test('a return takes own material to the warehouse first, then releases the customer’s', async () => {
  const world = await handingOver();
  const {owner, cable, house} = world;
  const items = [{material_id: cable, qty: 10, price: 0}];
  const brought = {doc_date: '2026-03-09', object_id: house, items, is_customer_supplied: true};
  createManualPurchase(owner.db, brought, owner.deps);
  await world.received(3);
  const lines = [{material_id: cable, qty: 4, part: 'customer' as const}];
  await world.received(4, {source_object_id: house, lines});
  // Of the customer's 10 m on the object 4 are held by the crew, so 6 can still be given.
  expect(transferable(owner.db, cable, house, house, 'customer')).toBe(6);

  // The crew holds 3 m of own material and 4 of the customer's. A return of 5 takes the 3 own,
  // which bring the warehouse from 97 back to 100, and then 2 of the customer's.
  const id = world.giveBack(5);
  await world.bothPass();
  await accept(world, id);
  expect(placeQty(owner.db, cable, house)).toEqual({own: 0, customer: 10});
  // The customer's 10 m didn't move; only the reserve fell, from 4 to 2.
  expect(reserveOf(owner.db, house, cable)).toEqual({own: 0, customer: 2});
  expect(world.metres()).toEqual([100, 0, 0, 2]);
});

/** Each changes the card of the 40 m that the crew holds, and gives the card that they are on then. */
const CARD_CHANGES = {
  'merged while it was written off'({owner: {db, deps}, member, house, cable}: HandingOver) {
    const used = {member_id: member.id, object_id: house, material_id: cable, ref_id: uuid(2)};
    // Uses up the whole 40 m, so the merge happens while the crew's reserve is 0. Dropping the
    // write-off afterwards has to bring the 40 back on the card that survived.
    addGiven(db, {...used, id: uuid(1), part: 'own', qty: -40, source: 'writeoff'}, deps.now());
    const wire = createMaterial(db, {name: 'Кабель ВВГ', unit: 'м', is_consumable: false}, deps);
    mergeMaterials(db, wire, cable, deps);
    dropWriteoffGiven(db, used.ref_id);
    return wire;
  },
  'marked reusable'({owner, cable}: HandingOver) {
    // A give of a reusable card is refused, but material that the crew already holds must still
    // find its way back.
    owner.db.update(materials).set({is_reusable: true}).where(eq(materials.id, cable)).run();
    return cable;
  },
};

test.each(Object.entries(CARD_CHANGES))('material that was %s comes back', async (_, change) => {
  const world = await handingOver();
  const {owner, house} = world;
  await world.received(40);
  const card = change(world);
  const metres = () => [
    ...[null, house].map(place => placeQty(owner.db, card, place).own),
    reserveOf(owner.db, house, card).own,
  ];
  // The crew's return may still name the card as it was at the give, so the booking has to find
  // the present one through the rows of that give.
  const id = world.giveBack(15);
  await world.bothPass();
  await accept(world, id);
  // After 15 of the 40 m the warehouse has 60 + 15 = 75 and 25 are still held. The take-back of
  // the rest then restores 100.
  expect(metres()).toEqual([75, 25, 25]);
  await takeBack(world);
  expect(metres()).toEqual([100, 0, 0]);
  expectPlacesMatchCards(owner.db);
});

test('a take-back that the books refuse is booked by a later pass', async () => {
  const world = await handingOver();
  const {owner} = world;
  // With nothing held there is nothing to take back, and the answer is 0 without an error.
  expect(await takeBack(world)).toBe(0);
  await world.received(40);
  // Sets the quantity of all given rows at once, which fits only while the give has the single
  // row. After the return is booked it would overwrite that row as well.
  const reserve = (qty: number) => owner.db.update(brigadeGiven).set({qty}).run();
  reserve(30);
  // The server takes back 40 while the books know of 30, so the return is stored with its error
  // but not booked.
  await expect(takeBack(world)).rejects.toThrow(
    'Принят сервером, будет проведён при сверке: Возврат «Кабель» 40 больше выданного этой бригаде (30) - проверьте передачи',
  );
  await world.ownerPass();
  // A return that still can't be booked must not write its error anew on each pass.
  expect(await tablesWrittenBy(owner.db, world.ownerPass)).toEqual([]);
  reserve(40);
  await world.bothPass();
  expect(world.metres()).toEqual([100, 0, 0, 0]);
  expect(listHandovers(owner.db).map(row => row.error)).toEqual([null, null]);
});

test('handovers made elsewhere are booked, whatever their order and a bad one among them', async () => {
  const world = await handingOver();
  const {owner, member, space, cable, house} = world;
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Called on the server directly, past the owner's books, as another device would do. The books
  // first hear of the give, its receipt and the take-back in the pass below.
  await owner.give(member.id, {id: uuid(1)});
  await member.team.receiveHandover(space, uuid(1));
  const lines = [{material_id: cable, qty: 15}];
  await owner.team.takeBack(space, member.id, {id: uuid(2), object_id: house, note: '', lines});
  // No card here has this id, so the booking fails. It may cost a warning but must not keep the
  // other two from being booked.
  const unknown = {material_id: uuid(9), name: 'Лоток', unit: 'м', qty: 1, part: 'own' as const};
  await owner.give(member.id, {id: uuid(3), lines: [unknown]});

  await world.bothPass();
  // The 40 m given less the 15 taken back leave 25 with the crew and 75 in the warehouse.
  expect(world.metres()).toEqual([75, 25, 25, 25]);
  expect(warn).toHaveBeenCalledWith('team handover', uuid(3), 'Материал не найден');
  warn.mockRestore();
});

test('a cancel at night is booked on the local day', async () => {
  const world = await handingOver();
  const id = world.give(40);
  // By UTC it is still 31 March, but the local day is already 1 April. The reversal's move has to
  // bear the local date, or it would fall into the wrong month.
  world.owner.deps.at('2026-03-31T22:30:00.000Z');
  cancel(world, id);
  expect(world.owner.db.select().from(stockMoves).all().at(-1)?.move_date).toBe('2026-04-01');
});

test('a server without handovers ends the step quietly, and one that has them says so', async () => {
  const {standIn, owner, ownerPass} = await handingOver();
  // A 404 on the list means that the server has no handovers. The pass must not fail on it, and
  // the flag turns back on with the next ordinary answer.
  standIn.faults.answer(/^GET .*handovers$/, 404);
  await ownerPass();
  expect(handoversEnabled(owner.db)).toBe(false);
  await ownerPass();
  expect(handoversEnabled(owner.db)).toBe(true);
});

test('a waiting give goes out with the next pass, however lately the last one ran', async () => {
  const {owner, give} = await handingOver();
  const phone = {...owner, scopedClient: () => owner.client} as unknown as TeamPhone;
  const steps = teamSteps().tail.filter(step => step.name === 'team handovers');
  // One tail makes both runs, so whatever it remembers of the first is in force for the second.
  // The give is made in between and must go out all the same.
  const tail = new OwnerTail(phone, steps);
  await tail.run(1);
  give(40);
  await tail.run(1);
  expect(owner.db.select().from(teamHandovers).get()?.status).toBe('sent');
});
