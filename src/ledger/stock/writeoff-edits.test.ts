/*
 * Exercises correcting and undoing manual write-offs against a real set of books, checking places,
 * cards, cost, trash and crew reports after each change. Most tests start from `usedBooks`, whose
 * write-off of 5 draws on three sources at once, so a return to the wrong place shows up in the
 * balances. An edit retires the old record and makes a new one with a new id, so chained edits
 * must go on with the id that `updateWriteoff` returns. Only a deletion leaves an entry in the
 * trash.
 */
import {describe, expect, it, onTestFinished, test} from 'vitest';
import {writeoffs} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {setCrewRecordHooks} from '#/ledger/crews/record-hooks';
import {expectPlacesMatchCards, expectRefused, openBooks} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import type {WriteoffInput} from './writeoff-booking';
import {createManualWriteoff} from './writeoff-booking';
import {deleteWriteoff, getWriteoff, revertWriteoffs, updateWriteoff} from './writeoff-edits';

/** On the object two metres of the customer's and one of the user's, the rest at the warehouse. */
function usedBooks() {
  // 13 in all: 10 at the warehouse, and 1 own and 2 customer's on the site. The default write-off
  // of 5 takes the customer's 2 first, then the own 1, then 2 from the warehouse. Only the own 3
  // cost anything, 300 in all.
  const books = openBooks();
  const {db, deps, object, material, buy} = books;
  const [cable, site] = [material(), object()];
  buy(cable, 10, 100);
  buy(cable, 1, 100, site);
  buy(cable, 2, 0, site, {is_customer_supplied: true});
  const writeOff = (input: Partial<WriteoffInput> = {}) =>
    createManualWriteoff(db, {material_id: cable, object_id: site, qty: 5, ...input}, deps);
  return {...books, cable, site, writeOff};
}

test('a deleted write-off gives everything back to where it came from', () => {
  const {db, deps, cable, site, writeOff, at, card} = usedBooks();
  const id = writeOff();
  expect([at(cable, site), at(cable, null)]).toEqual([
    [0, 0],
    [8, 0],
  ]);
  // The split kept on the record decides the return: 2 customer's and 1 own to the site, and 5 - 2
  // - 1 = 2 to the warehouse, from 8 back to 10.
  deleteWriteoff(db, id, deps);
  expect([at(cable, site), at(cable, null)]).toEqual([
    [1, 2],
    [10, 0],
  ]);
  expect(card(cable)).toEqual([13, 2, 100]);
  expect(db.select().from(trash).all()).toMatchObject([
    {kind: 'writeoff', label: 'Списание · Кабель, 5\u00a0м', amount: 300, object_id: site},
  ]);
  // A second return would add 5 that never existed, so the live row is looked up before any stock
  // moves.
  expectRefused(db, () => deleteWriteoff(db, id, deps), 'Списание уже удалено');
});

describe('an edited write-off', () => {
  it('keeps its day and its report unless told otherwise', () => {
    const {db, deps, cable, site, writeOff, at} = usedBooks();
    // Half past one in the morning of the third of May in Moscow.
    deps.at('2026-05-02T22:30:00.000Z');
    const first = writeOff({from_report: true});
    deps.at('2026-05-10T09:00:00.000Z');
    const input = {material_id: cable, object_id: site, qty: 3};
    // The input names no day, so the old write-off's own day is filled in; otherwise the entry
    // would slip to 10 May. The 3 are again the customer's 2 and the own 1, which leaves the site
    // empty.
    const edited = updateWriteoff(db, first, input, deps);
    expect(getWriteoff(db, edited)).toMatchObject({
      qty: 3,
      for_date: '2026-05-03',
      from_report: true,
      created_at: deps.now(),
    });
    expect(at(cable, site)).toEqual([0, 0]);
    // Material, quantity and place are the same, so the row is copied and no stock moves. An
    // explicit null clears the day, since the default stands in for undefined only.
    const cleared = updateWriteoff(db, edited, {...input, for_date: null}, deps);
    expect(getWriteoff(db, cleared)).toMatchObject({for_date: null, from_report: true});
    expect(db.select().from(trash).all()).toEqual([]);
    expectPlacesMatchCards(db);
  });

  it('costs what it would have cost, entered so at once', () => {
    // Each change gets fresh books, as a correction alters stock and cost for whatever follows.
    // The purchase at 300 comes after the write-off and must not leak into its cost.
    const costAfter = (change: (books: ReturnType<typeof usedBooks>) => Partial<WriteoffInput>) => {
      const books = usedBooks();
      const {db, deps, cable, site, writeOff, buy} = books;
      const id = writeOff();
      deps.at('2026-03-11T09:00:00.000Z');
      buy(cable, 8, 300);
      const input = {material_id: cable, object_id: site, qty: 5, ...change(books)};
      return getWriteoff(db, updateWriteoff(db, id, input, deps)).cost;
    };
    // The customer's 2 stay free in the first two cases: 5 - 2 = 3 paid, then 6 - 2 = 4. The other
    // object has none of his, so all 5 are paid, and a material never bought costs 0.
    expect(costAfter(() => ({for_date: '2026-03-09'}))).toBe(3 * 100);
    expect(costAfter(() => ({qty: 6}))).toBe(4 * 100);
    expect(costAfter(({object}) => ({object_id: object('Дача')}))).toBe(5 * 100);
    expect(costAfter(({material}) => ({material_id: material({name: 'Гофра'})}))).toBe(0);
  });

  it('that is refused stays what it was', () => {
    const {db, deps, cable, site, crewObject, writeOff} = usedBooks();
    const [id, crew] = [writeOff(), crewObject()];
    const edit = (input: Partial<WriteoffInput>) => () =>
      updateWriteoff(db, id, {material_id: cable, object_id: site, qty: 1, ...input}, deps);
    // The edit runs in one transaction, so a refusal at any step takes back what was already
    // returned or retired.
    expectRefused(db, edit({qty: 0}), 'Количество списания должно быть больше нуля');
    const message = 'Запись объекта бригады не переносится на другой объект';
    // The move is refused before any stock is touched, even though the write-off itself stands on
    // an ordinary object.
    expectRefused(db, edit({object_id: crew}), message);
  });

  it('on a crew object is reported once, as the next version', () => {
    const {db, deps, cable, crewObject, buy, writeOff} = usedBooks();
    const crew = crewObject();
    // A crew object has no warehouse behind it, so what is used there must be bought there.
    buy(cable, 5, 100, crew);
    const id = writeOff({object_id: crew, qty: 1});
    const reported: unknown[] = [];
    // Set after the first write-off, so only the edit is heard. The skipped argument is the deps;
    // the last one is the id that the new record replaces.
    setCrewRecordHooks({
      saved: (_tx, ...[entity, recordId, , replaces]) =>
        void reported.push([entity, recordId, replaces]),
      deleting: () => undefined,
    });
    // The hooks outlive the test, so they are taken off even when an expectation fails.
    onTestFinished(() => setCrewRecordHooks(null));
    const edited = updateWriteoff(db, id, {material_id: cable, object_id: crew, qty: 2}, deps);
    expect(reported).toEqual([['writeoffs', edited, id]]);
  });
});

test('what an output used changes with the output', () => {
  const {db, deps, object, material, priced, work} = openWorkBooks();
  const [site, cable] = [object(), material()];
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 1}]});
  const [used] = db.select().from(writeoffs).all();
  const message = 'Это списание по выработке - правьте выработку';
  const input = {material_id: cable, qty: 2};
  // Both calls check for an output first, so the missing object in the input plays no part.
  expectRefused(db, () => deleteWriteoff(db, used!.id, deps), message);
  expectRefused(db, () => updateWriteoff(db, used!.id, input, deps), message);
});

test('write-offs are taken off a report without a trace, and only once', () => {
  const {db, deps, cable, writeOff, card} = usedBooks();
  const [first, second] = [writeOff(), writeOff({qty: 1})];
  revertWriteoffs(db, [first], deps);
  // Ids that are no longer live or were never there are dropped, so only the second write-off's 1
  // comes back. Returning the first again would make the card 18 instead of 13.
  revertWriteoffs(db, [first, 'gone', second], deps);
  expect(card(cable)).toEqual([13, 2, 100]);
  expect(db.select().from(trash).all()).toEqual([]);
});
