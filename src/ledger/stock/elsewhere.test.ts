/*
 * Tests the advice given when a write-off needs more of a material than there is: take it from
 * another place, use a like material, ask the customer, correct a purchase or enter a receipt.
 * Each test books purchases, handovers and write-offs, then reads the advice from `elsewhere`
 * itself or from the message of `issuesOnObject`. Later tests hold the insights, the audit, the
 * report checks and the list of what waits to the same advice. Cards are read after the bookings,
 * since they carry the stock. Prices are whole kopecks, so 62_00 is shown as 62 ₽.
 */
import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {brigadeLinks, teamDrafts, teamState} from '#/db/schema/team';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {localDay} from '#/domain';
import {addGiven} from '#/ledger/crews/reserve';
import {whatWaits} from '#/entry/object/what-waits';
import {addBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {consumeJob, enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {setObjectStatus} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {collectInsights} from '#/notify/insights';
import {reportChecks} from '#/reports/screen/data-checks';
import {noteOtherDevice} from '#/sync/capture/state';
import {openBooks} from '../../../tests/books/books';
import {openReportBooks} from '../../../tests/books/report-books';
import {handingOver} from '../../../tests/team/handing-over';
import {elsewhere} from './elsewhere';
import {createMaterial, listMaterials} from './materials';
import {issuesOnObject} from './object-issues';
import {moveCustomerStock} from './places';
import {createManualWriteoff} from './writeoff-booking';
import {USED_LESS} from './writeoff-warnings';

test('a crew member is led to what the owner has handed over, and to no purchase', async () => {
  const {db, deps, site, membersCable, sent, receive} = await handingOver();
  // The member's own card under the name of the owner's cable: advice has to lead from either card
  // to what was handed over.
  const own = createMaterial(db, {name: 'кабель', unit: 'м', is_consumable: false}, deps);
  /** Both in the form's warning and in the refusal to book. */
  function expectAdvice(material_id: string, qty: number, advice: string): void {
    const cards = new Map(listMaterials(db).map(material => [material.id, material]));
    const [issue] = issuesOnObject(db, site, cards, [{material_id, qty}]);
    // The messages put a no-break space between a number and its unit; it is replaced so that the
    // expected text can be typed with plain ones.
    expect(issue?.text.replaceAll('\u00a0', ' ')).toContain(advice);
    const used = {material_id, qty, object_id: site};
    // The thrown message keeps its no-break space, so the expected text gets one. `replace` with a
    // string changes only the first match, which is the one after the quantity in each text that
    // has any.
    expect(() => createManualWriteoff(db, used, deps)).toThrow(advice.replace(' м', '\u00a0м'));
  }
  // Sent but not yet received: the 40 m are on their way, and both cards lead to the button that
  // confirms them.
  const give = await sent(40);
  const onItsWay = 'Заказчик передал 40 м: отметьте «Получил», закупку не вносите';
  expectAdvice(own, 10, onItsWay);
  expectAdvice(membersCable, 10, onItsWay);
  await receive(give);
  expectAdvice(own, 10, 'На объекте лежит 40 м от заказчика: спишите его, закупку не вносите');
  // 50 is more than the 40 that were received, so what lies there can't be the whole answer and
  // the owner is asked for more.
  expectAdvice(membersCable, 50, 'Его выдаёт заказчик: попросите передать ещё');

  const [work] = listObjectPrice(db, site);
  const items = [{object_work_id: work!.object_work_id, qty: 1}];
  const writeoffs = [{material_id: membersCable, qty: 30}];
  // The output takes 30 of the 40 and leaves 10, too little for the 20 that are asked for below.
  createOutput(db, {object_id: site, work_date: '2026-03-10', items, writeoffs}, deps);
  // Without a `where` this rejects each draft in the books, the one of this output among them. The
  // advice then names the output that holds the 30 m instead of asking for more.
  db.update(teamDrafts).set({status: 'rejected'}).run();
  expectAdvice(membersCable, 20, '30 м держит выработка за 10.03.2026, которую заказчик отклонил');
});

// The first value is the terms of the object that lacks the material, the second overrides the
// link of the object where it lies, and null means that no advice is given. A revoked link still
// counts, another space doesn't. Material under the member's terms isn't offered to an object with
// the owner's; the other way round, the owner has to be asked.
test.each([
  ['compensate', {}, 'переместите его сюда'],
  ['compensate', {revoked_at: '2026-03-09'}, 'переместите его сюда'],
  ['compensate', {space: 'other'}, null],
  ['compensate', {material_terms: 'member'}, null],
  ['member', {material_terms: 'member'}, 'переместите его сюда'],
  ['member', {}, 'попросите заказчика переместить его сюда и передать вам'],
])(
  'what a crew has left on another object of the owner is not to be bought again: %s, %o',
  (terms, link, way) => {
    const {db, material, crewObject, buy} = openBooks();
    const [here, there] = [crewObject({material_terms: terms}), crewObject()];
    const [grout, namesake] = [material({name: 'Затирка'}), material({name: 'затирка'})];
    buy(grout, 2, 200_00, there);
    // Fixes the terms of the other object, so that each row changes only what it names.
    db.update(brigadeLinks)
      .set({material_terms: 'compensate', ...link})
      .where(eq(brigadeLinks.object_id, there))
      .run();
    // The stock is on `grout` alone, yet the card that differs only in the case of its name has to
    // get the same advice.
    for (const id of [grout, namesake]) {
      const found = elsewhere(db, here, {id, name: 'затирка', unit: 'м'});
      if (way) {
        expect(found).toContain(`На объекте «Объект бригады» лежит 2\u00a0м: ${way}`);
        expect(found).toContain('Если его дал заказчик, не списывайте');
      } else expect(found).toBeNull();
    }
  },
);

// What the crew holds is taken off the 20 kg: 12 leave 8 to move, and 20 leave nothing, so the
// advice turns to fetching it from the crew.
test.each([
  [0, 'На объекте «Дача» лежит 20\u00a0кг: переместите сюда, сколько взяли'],
  [12, 'На объекте «Дача» лежит 8\u00a0кг: переместите сюда, сколько взяли'],
  [20, 'На объекте «Дача» 20\u00a0кг у бригады: заберите на склад'],
])('of 20 kg on another object a crew holds %d', (qty, advice) => {
  const {db, deps, material, object, buy} = openBooks();
  const [here, there] = [object(), object('Дача')];
  const glue = {name: 'Клей', unit: 'кг'};
  const id = material(glue);
  buy(id, 20, 19_00, there);
  const given = {member_id: 'crew', object_id: there, material_id: id, part: 'own', qty} as const;
  // Booked even with a quantity of 0, so that the first case differs from the others in nothing
  // but the number.
  addGiven(db, {id: deps.newId(), ...given, source: 'handover', ref_id: 'give'}, deps.now());
  expect(elsewhere(db, here, {id, ...glue})).toContain(advice);
  setObjectStatus(db, here, 'done', deps);
  // An object that is done has to be put back to work before anything is moved to it. The advice
  // about the crew has no «переместите», so `replace` leaves it as it is and the same text is
  // expected again.
  const back = advice.replace('переместите', 'верните этот объект в работу и переместите');
  expect(elsewhere(db, here, {id, ...glue})).toContain(back);
});

// Under «compensate» what lies on the owner's object counts as the customer's, and no purchase is
// to be entered for it. Under «member» it is the crew's own and can be moved.
test.each([
  ['compensate', 'лежит 10\u00a0л (материал заказчика): если взяли там, закупку не вносите'],
  ['member', 'лежит 10\u00a0л: если взяли там, переместите'],
])('what lies on an owner’s object is named on his own one: %s', (material_terms, said) => {
  const {db, deps, material, object, crewObject, handedOver, buy} = openBooks();
  const [bath, flat] = [object('Ванная'), crewObject({material_terms})];
  const primer = {name: 'Грунтовка', unit: 'л'};
  const id = material(primer);
  buy(id, 10, 95_00, flat);
  const glue = {name: 'Клей плиточный', unit: 'кг'};
  const own = material(glue);
  // The 100 kg are on the card that was handed over, while the question below is about `own`: the
  // two are matched by name and unit.
  moveCustomerStock(db, handedOver(glue), flat, 100, deps);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const issues = [id, own].map(material_id => {
    return issuesOnObject(db, bath, cards, [{material_id, qty: 5}])[0]?.text;
  });
  // The crew can't be sure to have taken it there, so the receipt stays as the second choice.
  expect(issues[0]).toContain(`На объекте «Объект бригады» ${said}, а если нет, внесите чек`);
  expect(issues[1]).toContain('лежит 100\u00a0кг (материал заказчика)');
});

test('a crew that has bought the same itself is led to that before it asks the owner for more', () => {
  const {db, deps, material, crewObject, handedOver, buy} = openBooks();
  const site = crewObject();
  const putty = {name: 'Шпаклёвка финишная', unit: 'кг'};
  // This card has no stock of its own; the 50 kg are on a second card of the same name, which the
  // crew has bought for this site.
  const material_id = handedOver(putty);
  buy(material(putty), 50, 30_00, site);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const [issue] = issuesOnObject(db, site, cards, [{material_id, qty: 20}]);
  const advice =
    'На объекте лежит «Шпаклёвка финишная», 50\u00a0кг: если взяли его, спишите его вместо этого';
  expect(issue?.text).toContain(advice);
  const used = {material_id, object_id: site, qty: 20};
  // The refusal to book has to give the same way out as the warning in the form.
  expect(() => createManualWriteoff(db, used, deps)).toThrow(advice);
});

test('what a crew was given on another object of the owner is asked of him, and not bought', () => {
  const {db, deps, material, crewObject, handedOver} = openBooks();
  const [here, there] = [crewObject(), crewObject()];
  const plaster = {name: 'Штукатурка гипсовая', unit: 'кг'};
  // All 50 kg of the owner's plaster go to the other object, so that nothing lies where it is to
  // be used.
  moveCustomerStock(db, handedOver(plaster), there, 50, deps);
  const used = {material_id: material(plaster), object_id: here, qty: 50};
  expect(() => createManualWriteoff(db, used, deps)).toThrow(
    'На объекте «Объект бригады» у вас 50\u00a0кг от заказчика: попросите его передать их сюда, закупку не вносите',
  );
});

// Here the write-off is from the warehouse, so the advice is to choose the object as its place and
// not to move anything. With all 4 in the hands of a crew there is nothing on the object to
// choose.
test.each([
  ['an object', false, 0, 'лежит 4\u00a0шт: если взяли там, выберите его в «Куда»'],
  ['a crew’s object', true, 0, 'лежит 4\u00a0шт: если взяли там, выберите его в «Куда»'],
  ['an object, in a crew’s hands', false, 4, '4\u00a0шт у бригады: заберите на склад'],
])('what the warehouse lacks lies on %s', (_, isCrews, qty, advice) => {
  const {db, deps, material, object, crewObject, buy} = openBooks();
  const [id, there] = [material({name: 'Автомат', unit: 'шт'}), isCrews ? crewObject() : object()];
  buy(id, 4, 190_00, there);
  const given = {member_id: 'crew', object_id: there, material_id: id, part: 'own', qty} as const;
  addGiven(db, {id: deps.newId(), ...given, source: 'handover', ref_id: 'give'}, deps.now());
  const said = (used = 4) => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    // The place null stands for the warehouse.
    return issuesOnObject(db, null, cards, [{material_id: id, qty: used}])[0]?.text;
  };
  expect(said()).toContain(advice);
  // Books that are shared with another device get the same advice: a place that is known comes
  // before a guess about a purchase entered there.
  noteOtherDevice(db, deps.now(), deps.now());
  expect(said()).toContain(advice);
  // 5 are more than the 4 that lie there, so the receipt is named too.
  if (qty === 0) expect(said(5)).toContain(`${advice}, а если нет, внесите чек`);
});

test('what lies on this very object under the name of a receipt comes before another object', () => {
  const {db, material, object, buy} = openBooks();
  const [here, there] = [object(), object('Дача')];
  const cable = {name: 'Кабель 3×1,5', unit: 'м'};
  const id = material(cable);
  buy(id, 121, 64_00, there);
  // The name on this card differs from the one that is asked for, but it counts as the same
  // material. Its 100 m lie here and so win over the 121 m on the exact card elsewhere.
  buy(material({name: 'Провод ВВГ-Пнг(А)-LS 3*1.5'}), 100, 64_00, here);
  expect(elsewhere(db, here, {id, ...cable})).toMatch(/«Провод .* один материал.* есть 100\sм/);
  // On a third object neither of the two is at hand, and the exact card on another object is named
  // first.
  expect(elsewhere(db, object('Баня'), {id, ...cable})).toContain('На объекте «Дача» лежит 121');
});

test.each<[name: string, lying: string, said: RegExp, isCustomers?: boolean]>([
  [
    'Лист ГКЛ 12,5 мм',
    'Гипрок',
    /«Гипрок» - один материал.* есть 24\sм.* новую закупку не вносите/,
  ],
  [
    'Кабель ВВГнг-LS 3×1,5',
    'Кабель 3×2,5',
    /лежит «Кабель 3×2,5», 24\sм: если взяли его, спишите его вместо этого/,
  ],
  ['Кабель ВВГнг-LS 3×1,5', 'Плинтус', /не было прихода/],
  ['Кабель ВВГнг-LS 3×1,5', 'Кабель UTP cat.5e 4×2×0,52', /не было прихода/],
  ['Труба ППР 20 мм', 'Труба канализационная 110 мм', /не было прихода/],
  ['Ламинат Кроностар', 'Ламинат Эггер', /лежит «Ламинат Эггер».* спишите его вместо/, true],
])('before a purchase of «%s» is asked for, «%s» on the object is named', (...words) => {
  const [name, lying, said, is_customer_supplied] = words;
  const {db, material, object, buy} = openBooks();
  // Both cards get the same unit, so that only their names decide whether they are alike.
  const unit = name.startsWith('Ламинат') ? 'м²' : 'м';
  const [site, material_id] = [object(), material({name, unit})];
  buy(material({name: lying, unit}), 24, 180_00, site, {is_customer_supplied});
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const [issue] = issuesOnObject(db, site, cards, [{material_id, qty: 10}]);
  expect(issue?.text).toMatch(said);
});

test('what lies on the object, be it of another size, comes before what lies on others', () => {
  const {db, deps, material, object, buy} = openBooks();
  const [here, there] = [object(), object('Дача')];
  // Two sizes of one cable: like enough to be used in place of each other, but not one material.
  const [thin, thick] = ['1,5', '2,5'].map(size => material({name: `Кабель ВВГнг-LS 3×${size}`}));
  buy(thin!, 47, 70_00, there);
  buy(thick!, 100, 95_00, here);
  const said = (qty = 60) => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    const [issue] = issuesOnObject(db, here, cards, [{material_id: thin!, qty}]);
    return issue?.text.replaceAll('\u00a0', ' ');
  };
  // The whole text in its order: first what lies here, then the other object, then a receipt for
  // the rest, since 47 m don't cover the 60.
  const both = (qty: number) =>
    `На объекте лежит «Кабель ВВГнг-LS 3×2,5», ${qty} м: если взяли его, спишите его вместо этого, ` +
    'а если нет, на объекте «Дача» лежит 47 м: переместите сюда, сколько взяли, остальное внесите чеком.';
  expect(said()).toContain(both(100));
  // 60 of the 100 are used up, so the advice has to name the 40 that are left and not what was
  // bought.
  createManualWriteoff(db, {material_id: thick!, qty: 60, object_id: here}, deps);
  expect(said()).toContain(both(40));
  // Who has brought some of it here knows which he uses.
  buy(thin!, 50, 70_00, here);
  // With 50 m of the thin cable here only 10 of the 60 are lacking, and the thick one is no longer
  // mentioned.
  expect(said()).toMatch(/списываете 60\. На объекте «Дача» лежит 47 м/);
  // 50 is exactly what lies here, and a write-off that empties the stock raises no issue.
  expect(said(50)).toBeUndefined();
  // Now the purchase may have been entered on the other device, so that replaces the receipt as
  // the last resort.
  noteOtherDevice(db, deps.now(), deps.now());
  expect(said()).toMatch(/сколько взяли.*, а если нет, возможно, закупка внесена на другом вашем/);
  db.update(teamState).set({other_device_until: null}).run();
  // Unless the other one suffices for all of it.
  buy(thick!, 200, 95_00, here);
  // The thick cable has 100 - 60 + 200 = 240 m, enough for all 60, so it is named again. Only 10 m
  // of the thin one are lacking and the 47 m elsewhere cover them, so the part about a receipt for
  // the rest falls away.
  expect(said()).toContain(both(240).replace(', остальное внесите чеком.', '.'));
});

// 200 kg lie here and 90 elsewhere. For 300 kg a receipt of 10 more would do, while 2400 is twelve
// times what is here, so the quantity itself is doubted too and the text ends in `USED_LESS`.
test.each([
  [300, false],
  [2400, true],
])('a write-off of %d kg is sent for a receipt, and to the norm: %s', (qty, isDoubted) => {
  const {db, material, object, buy} = openBooks();
  const [here, there] = [object(), object('Дача')];
  const material_id = material({name: 'Штукатурка гипсовая', unit: 'кг'});
  buy(material_id, 200, 15_00, here);
  buy(material_id, 90, 15_00, there);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const [issue] = issuesOnObject(db, here, cards, [{material_id, qty}]);
  expect(issue?.text).toMatch(/На объекте «Дача» лежит 90.*остальное внесите чеком/);
  expect(issue?.text.endsWith(`${USED_LESS}.`)).toBe(isDoubted);
});

test('what may be meant in the warehouse comes before another customer’s, but a scrap is no reason to join cards', () => {
  const {db, material, object, buy} = openBooks();
  const [here, there] = [object(), object('Дача')];
  const said = (material_id: string, qty: number, ...others: string[]) => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    // The other materials are lines of the same write-off with the same quantity; only the issue
    // of the first line is read.
    const lines = [material_id, ...others].map(id => ({material_id: id, qty}));
    return issuesOnObject(db, here, cards, lines)[0]?.text.replaceAll('\u00a0', ' ');
  };
  const paint = material({name: 'Краска интерьерная', unit: 'л'});
  buy(paint, 10, 577_00, there);
  // 11.5 l cover the 11 that are needed and 10 l on the other object don't, but both are named,
  // the warehouse first.
  buy(material({name: 'Краска Dulux Easy белая 5л', unit: 'л'}), 11.5, 840_00);
  expect(said(paint, 11)).toMatch(/На складе лежит «Краска Dulux.* а если нет, на объекте «Дача»/);

  const underlay = material({name: 'Подложка хвойная 3мм 7м2', unit: 'м²'});
  // 0.325 m² is a scrap beside 16 m² and gives no reason to join the cards, but beside 0.5 m² it
  // is the greater part.
  buy(material({name: 'Подложка Tuplex 3мм', unit: 'м²'}), 0.325, 164_00, here);
  expect(said(underlay, 16)).not.toContain('один материал');
  expect(said(underlay, 0.5)).toContain('один материал');

  const [pipe, thick] = ['20', '25'].map(size => material({name: `Труба ППР ${size} мм`}));
  buy(thick!, 1, 90_00, here);
  buy(material({name: 'Труба PPR 20 армир.'}), 50, 103_00);
  // 1 m of the thicker pipe can't have served for 16, so the 50 m in the warehouse are named,
  // though they lie farther away.
  expect(said(pipe!, 16)).toContain('На складе лежит «Труба PPR 20 армир.», 50 м');
  // What he writes off himself wasn't taken in place of another.
  expect(said(pipe!, 1)).toContain('На объекте лежит «Труба ППР 25 мм»');
  // The thicker pipe is now a line of its own in this write-off, so it can't also be what was used
  // in place of the thin one.
  expect(said(pipe!, 1, thick!)).not.toContain('Труба ППР 25 мм');
});

test('advice that ends in a choice of its own begins a new sentence after another one', () => {
  const {db, material, object, buy} = openBooks();
  const [thin, thick] = ['1,5', '2,5'].map(size => material({name: `Кабель ВВГнг-LS 3×${size}`}));
  // 150 is more than twice the 10 m of the only purchase, so `perhapsRolls` takes part in the
  // advice. Its text has an «Если» and an «а если нет» of its own, which could not be read inside
  // another such sentence: hence the full stop and «Если нет:».
  buy(thin!, 10, 62_00);
  buy(thick!, 200, 95_00);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const [issue] = issuesOnObject(db, object(), cards, [{material_id: thin!, qty: 150}]);
  expect(issue?.text.replaceAll('\u00a0', ' ')).toMatch(
    /спишите его вместо этого\. Если нет: куплено 10 м по 62 ₽ за м\. Если это рулоны.* а если нет, внесите чек или приход\.$/,
  );
});

test('the customer’s tile that runs short isn’t joined with what was bought for another object', () => {
  const {db, deps, material, object, buy} = openBooks();
  const [cafe, studio] = [object(), object()];
  const tile = material({name: 'Плитка кабанчик', unit: 'м²'});
  const own = material({name: 'Плитка белая глянцевая', unit: 'м²'});
  // 1 m² against 9.5 isn't taken for packs: `perhapsRolls` skips the customer's purchases of
  // anything in m², and the user has bought none of this tile.
  buy(tile, 1, 0, cafe, {is_customer_supplied: true});
  // It has a like name and 18 m², enough for the 9.5, but was bought for the studio; the cafe's
  // cards are not to be joined with it.
  buy(material({name: 'Плитка настенная 30х60 белая', unit: 'м²'}), 18, 890_00, studio);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const said = (material_id: string) =>
    issuesOnObject(db, cafe, cards, [{material_id, qty: 9.5}])[0]?.text;
  const his = 'Раньше его привозил заказчик: если привёз ещё, внесите приходом с отметкой';
  expect(said(tile)).toContain(his);
  expect(said(own)).not.toContain('один материал');
  // Books the overdraft, 1 - 9.5 = -8.5 m², so that the audit finds a negative stock and has to
  // give the advice of the form.
  createManualWriteoff(db, {material_id: tile, qty: 9.5, object_id: cafe}, deps);
  const [minus] = auditFindings(db).filter(({kind}) => kind === 'negative_stock');
  expect(minus?.detail).toContain(his);
});

test.each([
  ['once his is used up', true],
  ['once the user has bought his own there', false],
])('the customer’s material that was ticked off is asked for, and not %s', (_, isHis) => {
  const {db, deps, material, object, buy} = openBooks();
  // Moves the clock on by an hour, so that the next purchase is later than the tick in the buy
  // list and not of the same moment.
  const later = () => deps.at(new Date(Date.parse(deps.now()) + 3_600_000).toISOString());
  const [glue, site] = [material({name: 'Клей'}), object()];
  const said = () => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    return issuesOnObject(db, site, cards, [{material_id: glue, qty: 5}])[0]?.text;
  };
  // The warehouse has plenty of glue, so a shortage can't be what raises the issue below: it comes
  // from the wish that the customer was to fulfil.
  buy(glue, 100, 500_00);
  const wish = {name: 'Клей', who: 'customer', qty: 5, object_id: site} as const;
  setBuyDone(db, addBuyItem(db, wish, deps), true, deps);
  expect(said()).toMatch(/привозит заказчик/);
  later();
  buy(glue, 5, isHis ? 0 : 500_00, site, {is_customer_supplied: isHis});
  // His 5 kg come in and are used up. The next 5 are then taken from the warehouse without a
  // question, just as after a purchase of the user's own for the site.
  if (isHis) createManualWriteoff(db, {material_id: glue, object_id: site, qty: 5}, deps);
  expect(said()).toBeUndefined();
});

test('what a crew holds on the object isn’t what the owner has used in place of another material', () => {
  const {db, deps, material, object, buy} = openBooks();
  const [site, laminate] = [object(), material({name: 'Ламинат Кроностар', unit: 'м²'})];
  const handed = material({name: 'Ламинат Эггер', unit: 'м²'});
  buy(handed, 10, 840_00, site);
  const said = () => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    const [issue] = issuesOnObject(db, site, cards, [{material_id: laminate, qty: 4}]);
    return issue!.text.replaceAll('\u00a0', ' ');
  };
  const give = (qty: number) => {
    // New ids at each call make two handovers of their own, 7 and then 3, which add up to all 10.
    const given = {id: deps.newId(), ref_id: deps.newId(), member_id: 'ivan', part: 'own'} as const;
    const where = {material_id: handed, object_id: site, source: 'handover'} as const;
    addGiven(db, {...given, ...where, qty}, deps.now());
  };
  give(7);
  // 10 - 7 = 3 are still the owner's to use, and these are named although 4 are needed. Once the
  // crew holds the rest, nothing is left to suggest.
  expect(said()).toMatch(/На объекте лежит «Ламинат Эггер», 3 м/);
  give(3);
  expect(said()).not.toMatch(/спишите его/);
});

/**
 * Any of the wordings with which the screens ask for a purchase, an arrival or a receipt. A new
 * wording has to be added here, or the tests below take it for no request at all.
 */
const TO_ENTER =
  /не было прихода|оприходуйте|не внесён чек|[Вв]несите (приход|закупку|чек)|Заведите приход/;
const PERHAPS_THERE = /на другом вашем устройстве|на другом устройстве/;

/** Three of a material were used that never came. */
function openOverdrawn(name: string) {
  // The write-off is booked with nothing in stock and leaves it at minus 3, which each of the
  // lists in `read` then has to explain.
  const books = openReportBooks();
  const {db, deps, site, material} = books;
  const today = localDay(deps.now());
  const used = {material_id: material({name}), object_id: site, qty: 3};
  createManualWriteoff(db, used, deps);
  /** All that is said of it, wherever that is. */
  const read = () => {
    // Of what was never bought a form warns only the first time.
    const cards = new Map(listMaterials(db).map(card => [card.id, {...card, stock_qty: 0}]));
    // The order of the five lists matters to the tests: the form comes first and is left out by
    // some, and the work without a price comes last and is left out by others. Each list is
    // narrowed to what concerns the shortage.
    return [
      issuesOnObject(db, site, cards, [used]).map(issue => issue.text),
      collectInsights(db, new Date(deps.now())).map(({title, hint}) => `${title}. ${hint}`),
      auditFindings(db).flatMap(({kind, detail}) => (kind === 'negative_stock' ? detail : [])),
      reportChecks(db, site, {from: today, to: today}, today),
      whatWaits(db, site, today).flatMap(({text}) => (text.includes('без цены') ? text : [])),
    ];
  };
  return {...books, used, read};
}

test('what was bought under another name is named, and no purchase is asked for', () => {
  const {db, deps, material, used, read} = openOverdrawn('Кабель ВВГнг-LS 3×1,5');
  const buy = (name: string) => {
    const items = [{material_id: material({name}), qty: 100, price: 60_00}];
    createManualPurchase(db, {doc_date: localDay(deps.now()), items}, deps);
    return items[0]!.material_id;
  };
  // Another size first: it must not be taken for the cable that is lacking, so each of the lists
  // still asks for a purchase.
  buy('Кабель ВВГнг(А)-LS 3х2,5');
  for (const texts of read()) expect(texts).toEqual([expect.stringMatching(TO_ENTER)]);
  const bought = buy('ВВГнг(А)-LS 3х1,5');
  const there: unknown = expect.stringMatching(
    /«ВВГнг\(А\)-LS 3х1,5» - один материал.* есть 100\sм/,
  );
  for (const texts of read()) {
    // One text in each list, and it names the other card; the next line makes sure that the
    // request for a purchase is gone and not just joined by this.
    expect(texts).toEqual([there]);
    expect(texts).not.toEqual([expect.stringMatching(TO_ENTER)]);
  }
  // With the cards joined, the 100 m that came cover the 3 that were used, and no list has
  // anything left to say.
  mergeMaterials(db, bought, used.material_id, deps);
  for (const texts of read()) expect(texts).toEqual([]);
});

test.each([
  ['in the warehouse', false],
  ['on the object', true],
  ['at both places', null],
])('of a like material that lies %s, all that is said names as much', (_, isOnObject) => {
  const {site, object, material, buy, read} = openOverdrawn('Труба PPR 20');
  const pipe = material({name: 'Труба ППР 20 мм'});
  const places = isOnObject === null ? [null, site] : [isOnObject ? site : null];
  for (const place of places) buy(pipe, 50, 80_00, place);
  // These 7 m lie on a third place, and the quantity that is named must not include them.
  buy(pipe, 7, 80_00, object('Дача'));
  // Leaves out the form, which speaks of one place, whereas the others report on what is already
  // recorded.
  const [, ...recorded] = read();
  // 50 m for each place: 50 where it lies at one of them and 100 where it lies at both.
  const said = new RegExp(
    `один материал.* есть ${places.length * 50}\\sм: тогда объедините карточки`,
  );
  for (const texts of recorded) expect(texts).toEqual([expect.stringMatching(said)]);
});

// `mayBeRolls` wants a whole number of metres and a use of more than twice as many. 3 used exceed
// 1 × 2 but not 2 × 2, and 0.5 isn't whole. A name that tells the size of a piece is ruled out by
// `packSize`, and a purchase at 0 that isn't the customer's by `perhapsRolls`.
test.each([
  ['one for three metres', 1, 1600_00, 'Обои', true],
  ['most of it', 2, 1600_00, 'Обои', false],
  ['what no rolls make', 0.5, 1600_00, 'Обои', false],
  ['a stick that tells its length', 1, 1600_00, 'Плинтус 2 м', false],
  ['what was free', 1, 0, 'Обои', false],
])('where more is lacking than came, it may be rolls: %s', (_, qty, price, name, isAsked) => {
  const {used, buy, read} = openOverdrawn(name);
  buy(used.material_id, qty, price);
  // What has a price waits for none.
  for (const texts of read().slice(0, -1)) {
    const said = texts.join().replaceAll('\u00a0', ' ');
    expect(said).toMatch(TO_ENTER);
    expect(said.includes('Куплено 1 м по 1 600 ₽ за м. Если это рулоны')).toBe(isAsked);
  }
});

/**
 * `\s` also matches the no-break spaces of the messages, so these texts are compared as they come.
 */
const ROLLS = /Куплено 6\sм² по 1\s600\s₽ за м²\. Если это .* от 10\.03\.2026, сколько в них м²/;

// For m² the limit is 1.15 times what was bought, 6 × 1.15 = 6.9: 7.2 is above it and 6.6 below.
// With a second purchase of the user's own, `perhapsRolls` can't tell which one to correct and
// gives no advice.
test.each([
  [28.6, [6], 0, ROLLS],
  [7.2, [6], 0, ROLLS],
  [6.6, [6], 0, /внесите чек или приход/],
  [28.6, [6, 5], 0, /внесите чек или приход/],
  [28.6, [6], 20, /внесите чек или приход/],
])('%d m² are to be used of purchases of %j, and %d of the customer', (qty, own, brought, said) => {
  const {db, material, object, buy} = openBooks();
  const [site, paper] = [object(), material({name: 'Обои', unit: 'м²'})];
  for (const bought of own) buy(paper, bought, 1600_00);
  if (brought > 0) buy(paper, brought, 0, site, {is_customer_supplied: true});
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const [issue] = issuesOnObject(db, site, cards, [{material_id: paper, qty}]);
  expect(issue?.text).toMatch(said);
});

// The 20 m were bought for the office, so only its own use measures them: 60 is more than 20 × 2,
// while 18.9 and 20 are not. The 57 and the 3 on the other object don't count, or each row would
// be asked about.
test.each([
  ['most of it', 18.9, false],
  ['all of it', 20, false],
  ['several times as much', 60, true],
])(
  'what was bought for one object may be rolls if that has used %s, whatever others use',
  (_, used, isAsked) => {
    const {site: here, used: lacking, db, deps, object, buy, read} = openOverdrawn('Плинтус');
    const office = object('Офис');
    const {material_id} = lacking;
    buy(material_id, 20, 180_00, office);
    createManualWriteoff(db, {material_id, qty: used, object_id: office}, deps);
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    // Asked before the same 57 are booked, so that the form and the records are both checked on
    // one shortage.
    const asked = issuesOnObject(db, here, cards, [{material_id, qty: 57}]).map(({text}) => text);
    createManualWriteoff(db, {material_id, qty: 57, object_id: here}, deps);
    for (const texts of [asked, ...read().slice(0, -1)]) {
      expect(texts.join()).toMatch(TO_ENTER);
      expect(texts.join().includes('Если это рулоны')).toBe(isAsked);
    }
  },
);

test('a shortage names the customer’s bags that were typed as kilos, though the own came in kilos', () => {
  const {db, deps, material, object, buy} = openBooks();
  const [site, other, glue] = [object(), object(), material({name: 'Клей', unit: 'кг'})];
  const said = () => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    return issuesOnObject(db, site, cards, [{material_id: glue, qty: 50}])[0]?.text;
  };
  // Two purchases of the user's own would end the search for rolls, but `perhapsRolls` looks at
  // the customer's for this object first and goes by those alone.
  for (const qty of [25, 50]) buy(glue, qty, 18_52, other);
  const brought = buy(glue, 4, 0, site, {is_customer_supplied: true});
  expect(said()).toMatch(/Заказчик привёз 4\sкг\. Если это .* от 10\.03\.2026, сколько в них кг/);
  // The correction comes on a later day, so that it isn't matched with its first version merely
  // for being made at the same moment.
  deps.at('2026-03-11T09:00:00.000Z');
  const purchase = {doc_date: '2026-03-10', object_id: site, is_customer_supplied: true};
  const items = [{material_id: glue, qty: 40, price: 0}];
  // `IS_COUNTED` finds the deleted first version by its time of creation, sees 4 against 40 and
  // takes the new quantity for one that was counted on purpose.
  updatePurchase(db, brought, {...purchase, items}, deps);
  expect(said()).not.toContain('Если это');
});

// Of pieces more than ten times as many have to be used: 2 × 10 = 20 is just not enough, and 120
// is.
test.each([
  [20, false],
  [120, true],
])('two pieces may be packs where %d are to be used: %s', (qty, isAsked) => {
  const {db, material, object, buy} = openBooks();
  const dowel = material({name: 'Дюбель-хомут', unit: 'шт'});
  buy(dowel, 2, 350_00);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const [issue] = issuesOnObject(db, object(), cards, [{material_id: dowel, qty}]);
  expect(issue?.text.includes('упаковки, впишите в закупку')).toBe(isAsked);
});

test('a purchase that was counted from its packs, or read with its units, is not taken for rolls', () => {
  const {db, deps, material, object, buy} = openBooks();
  const site = object();
  const said = (material_id: string) => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    return issuesOnObject(db, site, cards, [{material_id, qty: 28.6}])[0]?.text;
  };
  const [paper, read] = ['Обои', 'Плинтус'].map(name => material({name, unit: 'м²'}));
  const typed = buy(paper!, 2, 4800_00);
  // 28.6 is far above 2 × 1.15 = 2.3, so the purchase as it was typed is asked about.
  expect(said(paper!)).toContain('Если это рулоны');
  deps.at('2026-03-11T09:00:00.000Z');
  const items = [{material_id: paper!, qty: 6, price: 1600_00}];
  // 6 × 1.15 = 6.9 is still below 28.6: only the correction itself stops the question.
  updatePurchase(db, typed, {doc_date: '2026-03-10', items}, deps);
  // The same 6 m² without any correction; here the source `receipt_llm` alone makes the quantity
  // count as read with its unit.
  buy(read!, 6, 1600_00, null, {source: 'receipt_llm'});
  for (const id of [paper!, read!]) expect(said(id)).not.toContain('рулоны');
});

// The second value is what was read from the receipt: null for nothing yet, `socket` for a match
// with the very card, and otherwise a name that matched no card. The third is how many lie with
// another customer. A receipt that isn't read may still hold the material, so it is named as well.
test.each([
  ['isn’t read yet', null, 0, true],
  ['has it', 'socket', 0, true],
  ['has something else', 'Краска', 0, false],
  ['has another make', 'Розетка Legrand', 0, true],
  ['has another make, though such lie with another customer', 'Розетка Legrand', 10, true],
  ['has something else, while such lie with another customer', 'Краска', 10, false],
])('what is lacking comes with a receipt that waits and %s', (_, read, there, isIt) => {
  const {db, deps, material, object, buy} = openBooks();
  const [site, socket] = [object(), material({name: 'Розетка Schneider', unit: 'шт'})];
  if (there) buy(socket, there, 320_00, object('Дача'));
  const context = {kind: 'receipt', object_id: site, ctx: {}} as const;
  const id = enqueueJob(db, {payload_uri: null, context}, deps);
  const said = () => {
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    return issuesOnObject(db, site, cards, [{material_id: socket, qty: 5}])[0]?.text;
  };
  if (read) {
    // The job is taken before it is settled, and its result is stored as the JSON in which the
    // advice looks for the names.
    takeJob(db, id, 0);
    const items = [{name: read, material_match: read === 'socket' ? socket : null}];
    settleJob(db, id, {status: 'done', result_json: JSON.stringify({items})});
  }
  expect(said()?.includes('проведите чек, закупку не вносите')).toBe(isIt);
  // Once the receipt is dealt with it can bring nothing more, and the advice falls back to what
  // lies on the other object, if there is any.
  consumeJob(db, id, deps);
  expect(said()).not.toContain('проведите чек, закупку не вносите');
  expect(said()!.includes('На объекте «Дача» лежит')).toBe(there > 0);
});

test('books with another device ask first after a purchase that was entered there', () => {
  const {db, deps, read} = openOverdrawn('Клей');
  for (const texts of read()) expect(texts).toEqual([expect.stringMatching(TO_ENTER)]);
  noteOtherDevice(db, deps.now(), deps.now());
  for (const texts of read()) {
    expect(texts).toEqual([expect.stringMatching(PERHAPS_THERE)]);
    // `input` is the whole text, and only if `TO_ENTER` matches: the receipt still has to be asked
    // for, but after the look at the other device.
    expect(texts.join().match(TO_ENTER)?.input).toContain('Если её нет и там, внесите чек');
  }
});

test('advice on one of several materials leads to that one, and to a receipt where none is found', () => {
  const {db, deps, site, material, buy, used} = openOverdrawn('Клей');
  const cable = material({name: 'Кабель ВВГнг-LS 3×1,5'});
  // A second material that never came, so that the advice covers two and can't lead to a single
  // card.
  createManualWriteoff(db, {...used, material_id: cable}, deps);
  // The way out of the insights, then that of the list of what waits. A route `record` is replaced
  // by its target, since the route alone doesn't tell which card is opened.
  const ways = () => [
    collectInsights(db, new Date(deps.now())).map(({action}) =>
      action?.route === 'record' ? action.target : action?.route,
    ),
    whatWaits(db, site, localDay(deps.now())).flatMap(({text, way}) =>
      text.includes('без цены') ? way?.route : [],
    ),
  ];
  expect(ways()).toEqual([['receipt'], ['/receipt']]);
  noteOtherDevice(db, deps.now(), deps.now());
  expect(ways()).toEqual([['receipt'], ['/receipt']]);
  buy(material({name: 'ВВГнг(А)-LS 3х1,5'}), 100, 60_00);
  // Now the cable has a likely match under another name and can be put right on its card, which
  // goes before the receipt for the glue.
  expect(ways()).toEqual([
    [{screen: 'material', id: cable}],
    [{pathname: '/material/[id]', params: {id: cable}}],
  ]);
});
