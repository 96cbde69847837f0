import {sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {cashOps, purchaseItems, purchasePhotos, purchases, stockMoves} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {teamApplied} from '#/db/schema/team';
import {recordOrigins} from '#/ledger/crews/origins';
import {addGiven, RESERVED_MATERIAL} from '#/ledger/crews/reserve';
import {deleteMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {expectPlacesMatchCards, expectRefused} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
  updatePurchases,
} from './purchase-edits';
import type {PurchaseInput} from './purchases';
import {createManualPurchase} from './purchases';

describe('a deleted purchase', () => {
  it('takes its material, its price and its payment with it', () => {
    const {db, cable, buy, deps, card, at, payments} = editBooks();
    buy(6, 100);
    const id = buy(4, 130, null, {photo_uris: ['file:1']});
    expect(card(cable)).toEqual([10, 0, 112]);
    deletePurchase(db, id, deps);
    expect(card(cable)).toEqual([6, 0, 100]);
    expect(at(cable, null)).toEqual([6, 0]);
    expect(payments()).toHaveLength(1);
    const deleted = [purchases, purchaseItems, purchasePhotos, cashOps].flatMap(table =>
      db.select({at: table.deleted_at}).from(table).all(),
    );
    expect(deleted.filter(row => row.at === deps.now())).toHaveLength(4);
    expect(db.select().from(trash).all()).toMatchObject([
      {kind: 'purchase', record_id: id, label: 'Закупка', amount: 520, record_date: '2026-03-10'},
    ]);
    expectRefused(db, () => deletePurchase(db, id, deps), 'Закупка уже удалена');
  });

  it('is fetched back from where its material has gone', () => {
    const {db, cable, deps, object, buy, move, at} = editBooks();
    const site = object();
    const id = buy(10, 100);
    buy(5, 100, site);
    move(8, null, site);
    deletePurchase(db, id, deps);
    expect([at(cable, null), at(cable, site)]).toEqual([
      [0, 0],
      [5, 0],
    ]);
  });

  it('that was entered twice goes also while a later receipt is still to come', () => {
    const {db, cable, deps, buy, writeOff, later, at} = editBooks();
    buy(350, 60);
    writeOff(357);
    later();
    const twice = buy(200, 70);
    deletePurchase(db, twice, deps);
    expect(at(cable, null)).toEqual([-7, 0]);

    const needed = buy(200, 70);
    later();
    writeOff(1);
    expectRefused(
      db,
      () => deletePurchase(db, needed, deps),
      '«Кабель» из этой закупки уже израсходован: на складе 192\u00a0м, в закупке 200. Сначала уменьшите списания. Если они верны, внесите закупку, которой не хватает.',
    );
  });

  it('leaves a warehouse that owed material owing', () => {
    const {db, cable, deps, object, buy, writeOff, at} = editBooks();
    const site = object();
    writeOff(3);
    buy(20, 100, site);
    deletePurchase(db, buy(10, 100), deps);
    expect([at(cable, null), at(cable, site)]).toEqual([
      [-3, 0],
      [20, 0],
    ]);
  });

  it('stays while its material is used up, or with a crew', () => {
    const {db, cable, deps, object, crewObject, buy, writeOff} = editBooks();
    const used = buy(10, 100);
    writeOff(7);
    expectRefused(
      db,
      () => deletePurchase(db, used, deps),
      '«Кабель» из этой закупки уже израсходован: на складе 3\u00a0м, в закупке 10. Сначала уменьшите списания. Если они верны, внесите закупку, которой не хватает.',
    );
    const lines = [4, 6].map(qty => ({material_id: cable, qty, price: 100 + qty}));
    const atTwoPrices = createManualPurchase(db, {doc_date: '2026-03-02', items: lines}, deps);
    writeOff(5);
    expectRefused(
      db,
      () => deletePurchase(db, atTwoPrices, deps),
      '«Кабель» из этой закупки уже израсходован: на складе 8\u00a0м, в закупке 10. Сначала уменьшите списания. Если они верны, внесите закупку, которой не хватает.',
    );
    const crew = crewObject();
    const onCrew = buy(2, 100, crew);
    writeOff(1.5, crew);
    expectRefused(
      db,
      () => deletePurchase(db, onCrew, deps),
      '«Кабель» из этой закупки уже израсходован: на объекте бригады 0,5\u00a0м, в закупке 2. Сначала уменьшите списания. Если они верны, внесите закупку, которой не хватает.',
    );
    const site = object();
    const handed = buy(5, 100, site);
    const given = {material_id: cable, object_id: site, part: 'own', qty: 2} as const;
    const event = {id: 'g', member_id: 'ivan', ref_id: 'h', source: 'handover'} as const;
    addGiven(db, {...given, ...event}, deps.now());
    const message = `${RESERVED_MATERIAL}. «Кабель»: на объекте свободно 3\u00a0м, у бригады 2, в закупке 5 - отмените передачу или дождитесь возврата. Забрать самому: «Материал у бригады» → «Забрать остаток».`;
    expectRefused(db, () => deletePurchase(db, handed, deps), message);
  });
});

describe('an edited purchase', () => {
  it('is a new record as old as the first, paid as the first was', () => {
    const {db, deps, object, buy, edit, payments} = editBooks();
    const first = buy(50, 100, null, {cash_out: false});
    const {created_at} = getPurchaseForEdit(db, first)!.purchase;
    const byOther = edit(first, {object_id: object()}, {price: 120});
    expect(getPurchaseForEdit(db, byOther)!.purchase).toMatchObject({created_at, total: 6000});
    expect(payments()).toEqual([]);
    expect(db.select().from(trash).all()).toEqual([]);
    expectRefused(
      db,
      () => updatePurchase(db, first, {items: [], doc_date: ''}, deps),
      'Закупка уже удалена',
    );

    edit(byOther, {cash_out: true});
    expect(payments()).toMatchObject([{amount: 6000}]);
  });

  it('that cost nothing is paid once it costs something', () => {
    const {object, buy, edit, payments} = editBooks();
    const site = object();
    const fromCustomer = buy(60, 0, site, {is_customer_supplied: true});
    edit(fromCustomer, {is_customer_supplied: false}, {price: 100});
    expect(payments()).toMatchObject([{amount: 6000}]);
  });

  it('leaves alone what it does not change', () => {
    const {db, deps, cable, object, buy, writeOff, move, edit, at, card, booked} = editBooks();
    const site = object();
    const old = buy(10, 130);
    writeOff(1, site);
    const moved = move(8, null, site);
    buy(5, 100, site, {is_customer_supplied: true});
    const before = [at(cable, null), at(cable, site), card(cable), booked()];
    edit(old, {supplier: 'Петрович', doc_date: '2026-03-01'});
    expect([at(cable, null), at(cable, site), card(cable), booked()]).toEqual(before);
    deleteMove(db, moved, deps);
  });

  it('leaves the average alone when all it brought was used long ago', () => {
    const {cable, buy, writeOff, edit, card} = editBooks();
    const old = buy(500, 13_000);
    writeOff(500);
    buy(10, 10_000);
    const named = edit(old, {supplier: 'Петрович'});
    expect(card(cable)).toEqual([10, 0, 10_000]);
    edit(named, {}, {qty: 501});
    // One of the dear ones is left over.
    expect(card(cable)).toEqual([11, 0, 10_273]);
  });

  it('of another quantity changes the average, and so the cost of what was used since', () => {
    const {cable, buy, writeOff, edit, card, booked} = editBooks();
    const id = buy(10, 100);
    buy(10, 200);
    writeOff(5);
    edit(id, {}, {qty: 30});
    expect(card(cable)).toEqual([35, 0, 125]);
    expect(booked()).toMatchObject([{qty: 5, cost: 625}]);
  });

  it('of another quantity changes its own place, the fullest others only when that one lacks', () => {
    const {cable, object, buy, writeOff, move, edit, at} = editBooks();
    const site = object();
    const id = buy(10, 100);
    writeOff(1, site);
    move(7, null, site);
    const more = edit(id, {}, {qty: 12});
    expect([at(cable, null), at(cable, site)]).toEqual([
      [4, 0],
      [7, 0],
    ]);
    edit(more, {}, {qty: 5});
    expect([at(cable, null), at(cable, site)]).toEqual([
      [0, 0],
      [4, 0],
    ]);
  });

  it('brought to an object covers what was written off there', () => {
    const {db, cable, object, buy, writeOff, edit, at, card, booked} = editBooks();
    const site = object();
    const id = buy(10, 100);
    writeOff(4, site);
    writeOff(3, site);
    const there = edit(id, {object_id: site});
    expect(booked()).toMatchObject([
      {object_own_qty: 4, cost: 400},
      {object_own_qty: 3, cost: 300},
    ]);
    expect([at(cable, null), at(cable, site)]).toEqual([
      [0, 0],
      [3, 0],
    ]);
    const fewer = edit(there, {}, {qty: 5});
    expect(booked()).toMatchObject([{object_own_qty: 4}, {object_own_qty: 1, cost: 300}]);
    expect([at(cable, null), at(cable, site)]).toEqual([
      [-2, 0],
      [0, 0],
    ]);
    edit(fewer, {is_customer_supplied: true});
    expect(booked()).toMatchObject([
      {customer_qty: 4, object_own_qty: 0, cost: 0},
      {customer_qty: 1, object_own_qty: 0, cost: 200},
    ]);
    expect(card(cable)).toEqual([-2, 0, 100]);
    expectPlacesMatchCards(db);
  });

  it('covers what was used there before it', () => {
    const {cable, object, buy, writeOff, edit, at, booked} = editBooks();
    const site = object();
    writeOff(7, site);
    edit(buy(10, 100, site), {}, {qty: 12});
    expect(booked()).toMatchObject([{object_own_qty: 7}]);
    expect([at(cable, null), at(cable, site)]).toEqual([
      [0, 0],
      [5, 0],
    ]);
  });

  it('on a crew object must still cover what was written off there', () => {
    const {db, crewObject, object, buy, writeOff, edit} = editBooks();
    const [crew, site] = [crewObject(), object()];
    buy(100, 100);
    const id = buy(10, 100, crew);
    writeOff(4, crew);
    writeOff(3, crew);
    const message =
      'Сначала уменьшите списания: уже списано 7\u00a0м «Кабель», после правки закупки на объекте бригады не хватит 2\u00a0м';
    expectRefused(db, () => edit(id, {}, {qty: 5}), message);
    expectRefused(
      db,
      () => edit(id, {object_id: site}),
      'Запись объекта бригады не переносится на другой объект',
    );
    edit(id, {}, {qty: 7});
  });

  it('goes from the warehouse to a crew object as long as all of it lies there', () => {
    const {db, cable, crewObject, object, buy, writeOff, move, edit, at, payments} = editBooks();
    const [crew, site] = [crewObject(), object()];
    edit(buy(10, 100), {object_id: crew});
    expect([at(cable, null), at(cable, crew)]).toEqual([
      [0, 0],
      [10, 0],
    ]);
    expect(payments()).toMatchObject([{object_id: crew, amount: 1000}]);
    writeOff(4, crew);
    expectPlacesMatchCards(db);

    const message = 'Запись объекта бригады не переносится на другой объект';
    const stays = (purchase: string) =>
      expectRefused(db, () => edit(purchase, {object_id: crew}), message);
    stays(buy(10, 100, site));
    const expense = {kind: 'out', amount: 500_00, op_date: '2026-03-10'} as const;
    stays(buy(10, 100, null, {expenses: [{...expense, category: 'other'}]}));
    const used = buy(10, 100);
    move(11, null, site);
    stays(used);
  });

  it('has nothing to do with what a crew object owes by the word of its owner', () => {
    const {db, deps, cable, crewObject, buy, edit, at} = editBooks();
    const crew = crewObject();
    const used = {material_id: cable, object_id: crew, qty: 2};
    createManualWriteoff(db, used, {...deps, byOwner: true});
    edit(buy(10, 100), {}, {qty: 5});
    expect([at(cable, null), at(cable, crew)]).toEqual([
      [5, 0],
      [-2, 0],
    ]);
  });

  it('on a crew object need not cover what once came from the warehouse', () => {
    const {db, crewObject, buy, writeOff, edit} = editBooks();
    const crew = crewObject();
    buy(5, 100);
    const id = buy(5, 100, crew);
    writeOff(5, crew);
    // Written before crew objects stood alone.
    db.run(sql`update writeoffs set object_own_qty = 3`);
    db.run(sql`update material_stock set own_qty = iif(object_id is null, 3, 2)`);
    const fewer = edit(id, {}, {qty: 3});
    expect(() => edit(fewer, {}, {qty: 2})).toThrow('не хватит 1\u00a0м');
  });

  it('on a crew object must still cover what another one had covered before it was deleted', () => {
    const {db, deps, at, cable, crewObject, buy, writeOff, edit} = editBooks();
    const crew = crewObject();
    const first = buy(10, 100, crew);
    writeOff(7, crew);
    const second = buy(20, 100, crew);
    deletePurchase(db, first, deps);
    expect(at(cable, crew)).toEqual([13, 0]);
    const message =
      'Сначала уменьшите списания: уже списано 7\u00a0м «Кабель», после правки закупки на объекте бригады не хватит 2\u00a0м';
    expectRefused(db, () => edit(second, {}, {qty: 5}), message);
    edit(second, {}, {qty: 7});
  });
});

test('a purchase that two others replace goes out of stock once', () => {
  const {db, deps, cable, object, buy, at, later} = editBooks();
  const [here, there] = [object(), object('Дача')];
  const told = buy(100, 62, here);
  const {purchase, items} = getPurchaseForEdit(db, told)!;
  const part = (object_id: string, qty: number) => ({
    ...{...purchase, object_id, replaces: told},
    items: [{...items[0]!, qty}],
  });
  later();
  updatePurchases(db, [part(here, 60), part(there, 40)], [], deps);
  expect([null, here, there].map(place => at(cable, place)[0])).toEqual([0, 60, 40]);
});

describe('a split purchase', () => {
  function twoLines(input: Partial<PurchaseInput> = {}) {
    const books = editBooks();
    const {db, deps, cable, material, later} = books;
    const pipe = material({name: 'Труба'});
    later();
    const items = [
      {material_id: cable, qty: 10, price: 60},
      {material_id: pipe, qty: 4, price: 100},
    ];
    const id = createManualPurchase(
      db,
      {doc_date: '2026-03-10', items, photo_uris: ['file:1'], ...input},
      deps,
    );
    const lines = getPurchaseForEdit(db, id)!.items.map(item => item.id);
    return {...books, pipe, id, lines};
  }

  it('becomes two, each with its payment and the same photos', () => {
    const {db, deps, cable, pipe, id, lines, object, at, payments, later} = twoLines();
    const site = object();
    later();
    const applied = [{entity: 'purchases', id}];
    db.insert(teamApplied)
      .values({request_id: 'request', records: JSON.stringify(applied), created_at: deps.now()})
      .run();
    const [kept, carried] = splitPurchase(db, id, [lines[1]!], site, deps);
    expect(payments()).toMatchObject([
      {purchase_id: kept, amount: 600, object_id: null},
      {purchase_id: carried, amount: 400, object_id: site},
    ]);
    expect([kept, carried].map(part => getPurchaseForEdit(db, part)?.photos)).toEqual([
      ['file:1'],
      ['file:1'],
    ]);
    expect([at(cable, null), at(pipe, null), at(pipe, site)]).toEqual([
      [10, 0],
      [0, 0],
      [4, 0],
    ]);
    expect(getPurchaseForEdit(db, id)).toBeNull();
    expect(db.select().from(trash).all()).toEqual([]);
    expect([...recordOrigins(db, [kept, carried]).keys()]).toEqual([kept, carried]);
  });

  it('changes no average, and pays for nobody else', () => {
    const {db, deps, cable, id, lines, object, buy, writeOff, card, payments} = twoLines({
      cash_out: false,
    });
    buy(10, 200, null, {cash_out: false});
    writeOff(5);
    expect(card(cable)).toEqual([15, 0, 130]);
    splitPurchase(db, id, [lines[1]!], object(), deps);
    expect(card(cable)).toEqual([15, 0, 130]);
    expect(payments()).toEqual([]);
  });

  it('has a second part that stays while its material is used up', () => {
    const {db, deps, pipe, id, lines, object, later} = twoLines();
    const site = object();
    later();
    const [, carried] = splitPurchase(db, id, [lines[1]!], site, deps);
    later();
    createManualWriteoff(db, {material_id: pipe, qty: 1, object_id: site}, deps);
    expectRefused(
      db,
      () => deletePurchase(db, carried, deps),
      '«Труба» из этой закупки уже израсходован: на объекте 3\u00a0м, в закупке 4. Сначала уменьшите списания. Если они верны, внесите закупку, которой не хватает.',
    );
  });

  it('has a second part that goes where its material was used before it came', () => {
    const {db, deps, cable, material, buy, writeOff, object, at, later} = editBooks();
    writeOff(5);
    const pipe = {material_id: material({name: 'Труба'}), qty: 1, price: 100};
    const id = buy(1, 1, null, {items: [pipe, {material_id: cable, qty: 4, price: 60}]});
    const line = getPurchaseForEdit(db, id)!.items[1]!.id;
    later();
    const [, carried] = splitPurchase(db, id, [line], object(), deps);
    later();
    deletePurchase(db, carried, deps);
    expect(at(cable, null)).toEqual([-5, 0]);
  });

  it('has a second part that leaves what was used before it came, until the user takes that back', () => {
    const {db, deps, cable, material, buy, writeOff, object, at, later} = editBooks();
    const [wrong, right] = [object(), object('Дача')];
    writeOff(4, wrong);
    const pipe = {material_id: material({name: 'Труба'}), qty: 1, price: 100};
    const id = buy(1, 1, wrong, {items: [pipe, {material_id: cable, qty: 10, price: 60}]});
    const line = getPurchaseForEdit(db, id)!.items[1]!.id;
    later();
    splitPurchase(db, id, [line], right, deps);
    const lies = () => [null, wrong, right].map(place => at(cable, place)[0]);
    expect(lies()).toEqual([0, 0, 6]);
    const [move] = db.select().from(stockMoves).all();
    later();
    deleteMove(db, move!.id, deps);
    expect(lies()).toEqual([-4, 0, 10]);
  });

  it('asks only for what leaves to be free', () => {
    const {db, deps, cable, pipe, lines, id, object, at, writeOff, card} = twoLines();
    const site = object();
    writeOff(7);
    splitPurchase(db, id, [lines[1]!], site, deps);
    expect([at(cable, null), at(pipe, null), at(pipe, site)]).toEqual([
      [3, 0],
      [0, 0],
      [4, 0],
    ]);
    expect(card(cable)).toEqual([3, 0, 60]);
  });

  it('is refused when it makes no sense', () => {
    const {db, deps, object, crewObject, id, lines, writeOff} = twoLines();
    const site = object();
    const split = (marked: string[], target: string | null) => () =>
      splitPurchase(db, id, marked, target, deps);
    const [first, second] = lines as [string, string];
    const some = 'Отметьте часть позиций - не все и не ни одной';
    expectRefused(db, split([], site), some);
    expectRefused(db, split([first, second], site), some);
    expectRefused(db, split([first], null), 'Выберите другое место для выделенных позиций');
    expectRefused(
      db,
      split([first], crewObject()),
      'Запись объекта бригады не переносится на другой объект',
    );
    const used = '«Кабель» из этой закупки уже израсходован: на складе';
    writeOff(1);
    expectRefused(
      db,
      split([first], site),
      `${used} 9\u00a0м, в закупке 10. Остаток перенесите плиткой «Переместить».`,
    );
    writeOff(9);
    expectRefused(
      db,
      split([first], site),
      `${used} 0\u00a0м, в закупке 10. Если списано по ошибке, исправьте списания.`,
    );
  });
});

test("customer material can't be split off to the warehouse", () => {
  const {db, deps, cable, object} = editBooks();
  const items = [1, 2].map(qty => ({material_id: cable, qty, price: 0}));
  const input = {doc_date: '2026-03-10', items, object_id: object(), is_customer_supplied: true};
  const id = createManualPurchase(db, input, deps);
  const [line] = getPurchaseForEdit(db, id)!.items;
  const message = 'Материал заказчика - только на объект';
  expectRefused(db, () => splitPurchase(db, id, [line!.id], null, deps), message);
});
