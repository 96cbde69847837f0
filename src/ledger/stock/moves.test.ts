/*
 * Checks how own material travels between objects and the warehouse, and how a move is deleted,
 * replaced or made in bulk. Most tests start from the same small books, where a crew holds part of
 * the cable, so what lies on an object and what is free to leave it differ. A test makes its
 * moves, then compares the quantities at both ends. Refusals are matched by their exact message,
 * which also fixes the order in which the rules are checked.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {stockMoves} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {brigadeLinks} from '#/db/schema/team';
import {NO_MOVES} from '#/ledger/crews/links';
import type {GivenEntry} from '#/ledger/crews/reserve';
import {addGiven, HANDOVER_MOVE} from '#/ledger/crews/reserve';
import {standing} from '#/ledger/trash/versions';
import {expectPlacesMatchCards, expectRefused, openBooks} from '../../../tests/books/books';
import type {MoveInput} from './moves';
import {createMove, deleteMove, getMove, moveAllFromObject, updateMove} from './moves';
import {createManualWriteoff} from './writeoff-booking';

const MOVE_DATE = '2026-03-10';
/**
 * Repeats the text that deleteMove throws, since the module does not export it; the two must stay
 * alike.
 */
const USED = 'Перемещённое уже израсходовано или перемещено дальше - сначала поправьте те записи';

/** Five metres of cable on object А, two of them handed to a crew. */
function moveBooks() {
  const books = openBooks();
  const {db, deps, object, material, buy} = books;
  const [cable, a, b] = [material(), object('А'), object('Б')];
  buy(cable, 5, 100, a);
  // An entry can override the defaults: a negative quantity with the source 'return' gives
  // material back, and a move_id ties the entry to a move.
  const handOver = (entry: Partial<GivenEntry> = {}) => {
    const given = {material_id: cable, object_id: a, part: 'own', qty: 2} as const;
    const event = {id: deps.newId(), member_id: 'ivan', ref_id: 'handover'};
    addGiven(db, {...event, ...given, source: 'handover', ...entry}, deps.now());
  };
  // Of the 5 on the object 2 are now held, so 3 are free, just what the default move below takes.
  handOver();
  const input = (values: Partial<MoveInput> = {}): MoveInput => ({
    material_id: cable,
    from_object_id: a,
    to_object_id: b,
    qty: 3,
    move_date: MOVE_DATE,
    ...values,
  });
  const move = (values?: Partial<MoveInput>) => createMove(db, input(values), deps);
  return {...books, cable, a, b, input, move, handOver};
}

describe('a move', () => {
  it('carries own material and touches no price', () => {
    const {db, cable, a, b, move, at, card} = moveBooks();
    // Quantities are rounded to three decimals before they are stored, so 2.0004 is carried as 2
    // and leaves 3 of the 5.
    const id = move({qty: 2.0004});
    expect([at(cable, a)[0], at(cable, b)[0]]).toEqual([3, 2]);
    expect(card(cable)).toEqual([5, 0, 100]);
    expect(getMove(db, id)?.qty).toBe(2);
    expectPlacesMatchCards(db);
  });

  it('is refused where nothing can be moved', () => {
    const {db, a, b, object, crewObject, material, buy, move} = moveBooks();
    const shared = object('Общий', {shared_at: '2026-01-01T00:00:00.000Z'});
    const crew = crewObject();
    const drill = material({name: 'Бур', is_reusable: true});
    buy(drill, 1, 100, a);
    // A fractional stock shows that the refusal tells its number with a comma, 5,012, and not with
    // a point.
    const sand = material({name: 'Песок'});
    buy(sand, 5.012, 100, a);
    const mixed =
      'Между объектом бригады и личным объектом перемещать нельзя. Переместите через склад.';
    // Several rows break two rules at once to pin which is told first: the date before the places,
    // the places before the material, the material before the quantity, and the quantity before
    // the ban on moving tools. An empty string and null both mean the warehouse. The quantity
    // 0.0004 is refused because it rounds to 0.
    const cases: [string, Partial<MoveInput>][] = [
      ['Некорректная дата перемещения', {move_date: '2026-02-30', to_object_id: a}],
      ['Откуда и куда - одно и то же место', {from_object_id: '', to_object_id: null}],
      ['Откуда и куда - одно и то же место', {to_object_id: a}],
      [mixed, {to_object_id: shared}],
      [NO_MOVES, {to_object_id: crew, material_id: 'gone'}],
      [NO_MOVES, {from_object_id: crew, to_object_id: null}],
      ['Материал не найден', {material_id: 'gone', qty: 0}],
      ['Количество перемещения должно быть > 0, получено 0', {qty: 0.0004}],
      ['Переместить можно не больше 3', {qty: 4}],
      ['Переместить можно не больше 0', {from_object_id: null, to_object_id: b}],
      ['Переместить можно не больше 1', {material_id: drill, qty: 2}],
      ['Переместить можно не больше 5,012', {material_id: sand, qty: 6}],
      [
        'Многоразовое не перемещается - оно «используется» на объектах',
        {material_id: drill, qty: 1},
      ],
    ];
    for (const [message, values] of cases) expectRefused(db, () => move(values), message);
    // The way refused directly works in two steps: the 3 free metres go to the warehouse, and from
    // there to the shared object.
    move({to_object_id: null});
    move({from_object_id: null, to_object_id: shared});
  });
});

test.each([
  ['member', 'compensate'],
  ['compensate', 'member'],
])('carries what a crew has left to the next object of its owner: %s', (terms, others) => {
  const {crewObject, cable, buy, move, at, db} = moveBooks();
  const [from, next] = [1, 2].map(() => crewObject({material_terms: terms}));
  // This object differs from the other two in both space and terms. The two rows swap the terms,
  // so the refusal is checked in either direction.
  const other = crewObject({space: 'other', material_terms: others});
  buy(cable, 5, 100, from);
  // The link of the source is revoked before the move, which must still go through to the next
  // object of the same space and terms.
  db.update(brigadeLinks)
    .set({revoked_at: MOVE_DATE})
    .where(eq(brigadeLinks.object_id, from!))
    .run();
  move({from_object_id: from, to_object_id: next});
  // Nothing is handed out on this source, so all 5 were free and 2 stay after the default move of
  // 3.
  expect([at(cable, from)[0], at(cable, next)[0]]).toEqual([2, 3]);
  expectRefused(db, () => move({from_object_id: next, to_object_id: other}), NO_MOVES);
});

describe('undoing a move', () => {
  it('brings the material back and leaves a line in the trash', () => {
    const {db, deps, cable, a, b, move, at} = moveBooks();
    const id = move();
    deleteMove(db, id, deps);
    // The 3 return to the 2 that the crew held there all along, which makes 5 again.
    expect([at(cable, a)[0], at(cable, b)[0]]).toEqual([5, 0]);
    expect(getMove(db, id)).toBeNull();
    expect(db.select().from(trash).all()).toMatchObject([{kind: 'move', record_id: id}]);
    expectRefused(db, () => deleteMove(db, id, deps), 'Перемещение уже удалено');
  });

  it('is refused once the material is used, or held by a crew', () => {
    const {db, deps, cable, b, move, handOver} = moveBooks();
    const id = move();
    // The crew now holds 1 of the 3 that came, so 2 are free and the move lacks 1 to be undone.
    // The object had used nothing before the move that could excuse the lack.
    handOver({object_id: b, qty: 1});
    expectRefused(db, () => deleteMove(db, id, deps), USED);
    // The return frees all 3 again, so the next refusal comes from the write-off alone: it leaves
    // 1, and 2 are lacking.
    handOver({object_id: b, qty: -1, source: 'return'});
    createManualWriteoff(db, {material_id: cable, object_id: b, qty: 2}, deps);
    expectRefused(db, () => deleteMove(db, id, deps), USED);
  });

  it('is left to the handover that made the move', () => {
    const {db, deps, b, move, handOver, input} = moveBooks();
    const id = move();
    // The tie to the handover is checked before the stock, so this message comes even though the
    // crew also holds 2 of the 3. An edit that changes nothing is refused as well.
    handOver({object_id: b, move_id: id});
    expectRefused(db, () => deleteMove(db, id, deps), HANDOVER_MOVE);
    expectRefused(db, () => updateMove(db, id, input(), deps), HANDOVER_MOVE);
  });
});

test('an edited move is a new record that stands for the old one', () => {
  const {db, deps, cable, a, b, move, input, at} = moveBooks();
  const id = move();
  const tooMuch = input({qty: 9});
  // The old move is carried back before the new one is checked, so the limit is the 3 free metres
  // and not 0. The refusal rolls all of it back, and the edit below starts from the old move still
  // in place.
  expectRefused(db, () => updateMove(db, id, tooMuch, deps), 'Переместить можно не больше 3');

  const edited = updateMove(db, id, input({qty: 1}), deps);
  expect([at(cable, a)[0], at(cable, b)[0]]).toEqual([4, 1]);
  expect(getMove(db, id)).toBeNull();
  // A replaced move is retired without a line in the trash, unlike a deleted one; its id leads to
  // the new record instead.
  expect(db.select().from(trash).all()).toEqual([]);
  expect(standing(db, 'move', [id])).toEqual([edited]);
});

describe('clearing an object', () => {
  it('moves what is own and free', () => {
    const {db, deps, cable, a, b, material, buy, at} = moveBooks();
    const [paint, glue] = [material({name: 'Краска'}), material({name: 'Клей'})];
    // Paint brought by the customer is not own material, so clearing the object passes it by and
    // makes two moves, for cable and glue.
    buy(paint, 4, 0, a, {is_customer_supplied: true});
    buy(glue, 1, 100, a);
    expect(moveAllFromObject(db, a, b, MOVE_DATE, deps)).toBe(2);
    expect([at(cable, b), at(glue, b), at(paint, b)]).toEqual([
      [3, 0],
      [1, 0],
      [0, 0],
    ]);
    // What is left, the crew's 2 metres and the customer's paint, can't leave, so no move is made
    // and nothing is refused.
    expect(moveAllFromObject(db, a, null, MOVE_DATE, deps)).toBe(0);
    expect(moveAllFromObject(db, b, null, MOVE_DATE, deps)).toBe(2);
    // Two moves to the second object and two on to the warehouse; the empty clearing adds no
    // record.
    expect(db.select().from(stockMoves).all()).toHaveLength(4);
    expectPlacesMatchCards(db);
  });

  it('leaves a tool, and is refused where there is nowhere to go', () => {
    const {db, deps, cable, a, material, buy, at} = moveBooks();
    const screwdriver = material({name: 'Шуруповёрт', is_reusable: true});
    buy(screwdriver, 1, 100, a);
    // The tool is skipped rather than refused, so it does not stop the cable from leaving.
    expect(moveAllFromObject(db, a, null, MOVE_DATE, deps)).toBe(1);
    expect([at(cable, null), at(screwdriver, a)]).toEqual([
      [3, 0],
      [1, 0],
    ]);
    const same = 'Объект назначения совпадает с исходным';
    expectRefused(db, () => moveAllFromObject(db, a, a, MOVE_DATE, deps), same);
    // An empty string as the source is the warehouse, the same place as null.
    expectRefused(db, () => moveAllFromObject(db, '', null, MOVE_DATE, deps), same);
  });
});
