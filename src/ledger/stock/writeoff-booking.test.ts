/*
 * These tests check where a manual write-off takes its material from, what it costs and when it is
 * refused. Most start from the same stock of one cable, write some of it off, and then compare the
 * booked row, the quantities at each place and the material's card, which must all lose the same.
 * Ordinary objects fall back on the warehouse, even below zero, while crew objects need an
 * allowance or the owner's word for what they lack. Quantities at a place read as own, then
 * customer's.
 */
import {describe, expect, it, onTestFinished, test} from 'vitest';
import {DomainError} from '#/db/domain-error';
import {writeoffs} from '#/db/schema/ledger';
import {setCrewRecordHooks} from '#/ledger/crews/record-hooks';
import {addGiven} from '#/ledger/crews/reserve';
import {expectPlacesMatchCards, expectRefused, openBooks} from '../../../tests/books/books';
import {updateMaterial} from './materials';
import type {ManualWriteoffInput, Writeoff} from './writeoff-booking';
import {
  BrigadeShortError,
  createManualWriteoff,
  createManualWriteoffs,
  fromWarehouse,
  previewWriteoff,
} from './writeoff-booking';

/**
 * One metre lies on the crew object and three are asked for, hence 2. The space before the unit is
 * a non-breaking one, and the text is the advice given when there is nothing better to suggest.
 */
const SHORT =
  'Не хватает на объекте бригады: 2\u00a0м «Кабель». Внесите закупку на этот объект - со своего склада сюда не списывается';

/** Ten metres at the warehouse; two of the customer's and three own ones on the object, at 100. */
function cableBooks() {
  // The card starts with 13 own metres and 2 of the customer's. The customer's cost nothing and
  // leave the average price at 100.
  const books = openBooks();
  const {db, deps, object, material, buy} = books;
  const [cable, site] = [material(), object()];
  buy(cable, 10, 100);
  buy(cable, 3, 100, site);
  buy(cable, 2, 0, site, {is_customer_supplied: true});
  // The object is the default place, so a test that means the warehouse has to pass null for it.
  const writeOff = (qty: number, input: Partial<ManualWriteoffInput> = {}) =>
    createManualWriteoff(db, {material_id: cable, object_id: site, qty, ...input}, deps);
  const booked = () => db.select().from(writeoffs).all();
  return {...books, cable, site, writeOff, booked};
}

describe('a write-off on an object', () => {
  it('takes customer material, then own material there, then the warehouse', () => {
    const {db, cable, site, writeOff, booked, at, card} = cableBooks();
    expect(previewWriteoff(db, cable, site, 6)).toEqual({
      customer: 2,
      objectOwn: 3,
      warehouse: 1,
      short: 0,
    });
    const id = writeOff(6, {for_date: '2026-03-09'});
    // Only the 4 own metres cost anything: 3 from the object and 1 from the warehouse, at 100
    // each. The 2 of the customer's are free.
    expect(booked()).toMatchObject([
      {id, qty: 6, cost: 400, customer_qty: 2, object_own_qty: 3, output_id: null},
    ]);
    expect(at(cable, site)).toEqual([0, 0]);
    expect(at(cable, null)).toEqual([9, 0]);
    expect(card(cable)).toEqual([9, 0, 100]);

    // The object is empty by now, so all 10 come from the 9 at the warehouse. An ordinary object
    // is not refused for that; the balance goes to -1.
    writeOff(10);
    expect(at(cable, null)).toEqual([-1, 0]);
    expect(card(cable)).toEqual([-1, 0, 100]);
    expectPlacesMatchCards(db);
  });

  it('leaves alone what was handed to a crew', () => {
    const {db, deps, cable, site, writeOff, booked, at} = cableBooks();
    // Reserves both of the customer's metres and one own metre, which leaves 2 own ones free on
    // the object.
    for (const [part, qty] of [['customer', 2] as const, ['own', 1] as const]) {
      const given = {material_id: cable, object_id: site, part, qty, member_id: 'ivan'};
      const entry = {...given, id: part, source: 'handover' as const, ref_id: 'handover'};
      addGiven(db, entry, deps.now());
    }
    writeOff(6);
    // The 2 free metres go first and the other 4 come from the warehouse. With none of the
    // customer's taken, all 6 are paid for: 600.
    expect(booked()).toMatchObject([{cost: 600, customer_qty: 0, object_own_qty: 2}]);
    expect(at(cable, site)).toEqual([1, 2]);
  });
});

it('comes from the warehouse when no object is named', () => {
  const {cable, site, writeOff, booked, at} = cableBooks();
  writeOff(5, {object_id: null});
  expect(booked()).toMatchObject([{cost: 500, customer_qty: 0, object_own_qty: 0}]);
  expect([at(cable, null), at(cable, site)]).toEqual([
    [5, 0],
    [3, 2],
  ]);
});

test('worn-out reusable material goes at no cost', () => {
  const {db, deps, cable, writeOff, booked, card} = cableBooks();
  const drill = {name: 'Бур', unit: 'шт', is_consumable: false, is_reusable: true};
  updateMaterial(db, cable, drill, deps);
  writeOff(6);
  expect(booked()).toMatchObject([{cost: 0}]);
  // The quantity leaves the card as usual, 13 - 4 = 9; only the cost is dropped.
  expect(card(cable)).toEqual([9, 0, 100]);
});

test('a quantity is rounded once, so that places and card stay together', () => {
  const {db, cable, writeOff, booked, at, card} = cableBooks();
  writeOff(0.0625, {object_id: null});
  writeOff(2.0005);
  // 2.0005 becomes 2.001 before it is split: 2 of the customer's and 0.001 own. The card therefore
  // loses 0.063 + 0.001, and 13 comes to 12.936.
  expect(booked().map(row => row.qty)).toEqual([0.063, 2.001]);
  expect(at(cable, null)).toEqual([9.937, 0]);
  expect(card(cable)).toEqual([12.936, 0, 100]);
  expectPlacesMatchCards(db);
});

// 0.0004 is above zero but rounds to nothing. NaN fails every comparison, so the check has to ask
// for "greater than zero" and not reject "zero or less".
test.each([0, -1, 0.0004, NaN])('a quantity of %s is refused', qty => {
  const {db, writeOff} = cableBooks();
  expectRefused(db, () => writeOff(qty), 'Количество списания должно быть больше нуля');
});

test('several write-offs are booked together or not at all', () => {
  const {db, deps, cable, site, card} = cableBooks();
  const line = {material_id: cable, object_id: site, qty: 2};
  // The bad line comes second, so the first one is already booked when the error is thrown and has
  // to be rolled back.
  const lines = [line, {...line, material_id: 'gone'}];
  expectRefused(db, () => createManualWriteoffs(db, lines, deps), 'Материал не найден');
  expectRefused(db, () => createManualWriteoffs(db, [], deps), 'Нечего списывать');
  expect(createManualWriteoffs(db, [line, line], deps)).toHaveLength(2);
  // Each line sees what the one before it left: the first takes the customer's 2 metres, the
  // second 2 own ones, and the card goes from 13 to 11.
  expect(card(cable)[0]).toBe(11);
});

describe('on a crew object', () => {
  function crewBooks() {
    const books = cableBooks();
    const crew = books.crewObject();
    books.buy(books.cable, 1, 100, crew);
    return {...books, crew};
  }

  it('nothing comes from the warehouse', () => {
    const {db, crew, writeOff} = crewBooks();
    // Ten metres lie at the warehouse, yet they do not help here.
    expectRefused(db, () => writeOff(3, {object_id: crew}), SHORT);
    expect(() => writeOff(3, {object_id: crew})).toThrow(BrigadeShortError);
  });

  it("the owner's word takes it below zero", () => {
    const {db, deps, cable, crew, booked, at} = crewBooks();
    const used = {material_id: cable, object_id: crew, qty: 3};
    createManualWriteoff(db, used, {...deps, byOwner: true});
    // The lacking 2 metres are booked as the object's own, on top of the 1 that lies there, so the
    // warehouse is not touched.
    expect(booked()).toMatchObject([{customer_qty: 0, object_own_qty: 3}]);
    expect(at(cable, crew)).toEqual([-2, 0]);
    expectPlacesMatchCards(db);
  });

  it('what once came from the warehouse may come from there again, and no more', () => {
    const {db, deps, cable, crew, writeOff, at} = crewBooks();
    // Of these 2 metres 0.5 was the object's own, so the allowance for the warehouse is 1.5.
    const old = {material_id: cable, object_id: crew, qty: 2, customer_qty: 0, object_own_qty: 0.5};
    const again = (...quantities: number[]) => {
      // One map is shared by all lines of a call, so together they cannot draw more than the
      // allowance. Each call builds a new one.
      const line = {
        material_id: cable,
        object_id: crew,
        warehouse: fromWarehouse(db, [old as Writeoff]),
      };
      createManualWriteoffs(
        db,
        quantities.map(qty => ({...line, qty})),
        deps,
      );
    };
    // The first line uses up the metre on the object. The second lacks 2, gets 1.5 from the
    // allowance and is still 0.5 short, which undoes both.
    expect(() => again(1, 2)).toThrow(expect.objectContaining({short: 0.5}));
    expect(at(cable, null)).toEqual([10, 0]);
    again(1, 1.5);
    expect(at(cable, null)).toEqual([8.5, 0]);
    // Without an allowance the warehouse is closed again, although it has just been drawn on.
    expect(() => writeOff(1, {object_id: crew})).toThrow(BrigadeShortError);
    expectPlacesMatchCards(db);
  });

  it('the record is reported for the owner, and a refusal there undoes it', () => {
    const {db, crew, writeOff} = crewBooks();
    const reported: unknown[] = [];
    const refusal = 'Запись в отчёте заказчику';
    setCrewRecordHooks({
      saved(_tx, entity, id, _deps, replaces) {
        if (replaces === 'reported') throw new DomainError(refusal);
        reported.push([entity, id, replaces]);
      },
      deleting: () => undefined,
    });
    // The hooks are shared by the whole module and would otherwise stay set for later tests.
    onTestFinished(() => setCrewRecordHooks(null));
    // On the ordinary object, so it must not show up among the reported ones.
    writeOff(1);
    const id = writeOff(0.5, {object_id: crew, replaces: 'old'});
    expect(reported).toEqual([['writeoffs', id, 'old']]);
    const reportedAgain = {object_id: crew, replaces: 'reported'};
    // Half a metre is still left on the crew object, so the refusal can come only from the hook,
    // which runs after the row has been inserted.
    expectRefused(db, () => writeOff(0.5, reportedAgain), refusal);
  });

  it('is refused once the owner has closed the object', () => {
    const {db, cable, deps, crewObject} = cableBooks();
    const closed = crewObject({revoked_at: deps.now()});
    const input = {material_id: cable, object_id: closed, qty: 1};
    // Nothing lies on this object either, but the closed access is what gets told: the place is
    // checked before the stock.
    const message = 'Заказчик закрыл доступ к этому объекту бригады: новые записи недоступны';
    expectRefused(db, () => createManualWriteoff(db, input, deps), message);
  });
});

test('what was settled before is taken so, whatever lies on the object', () => {
  const {db, cable, site, writeOff, at} = cableBooks();
  // The total rounds to 4.063 and the own part is what remains after 0.5, that is 3.563. Only 3
  // lie there, so the object goes to -0.563 and nothing is sought at the warehouse.
  writeOff(4.0625, {taken: {customer: 0.5, objectOwn: 3.563}});
  expect(at(cable, site)).toEqual([-0.563, 1.5]);
  expect(at(cable, null)).toEqual([10, 0]);
  expectPlacesMatchCards(db);
});
