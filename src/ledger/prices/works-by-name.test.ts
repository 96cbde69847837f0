/*
 * Tests how `worksByName` decides which work a name and unit mean, and which work an addition ends
 * in. A lookup goes through the live works, while an addition may also take up a hidden or deleted
 * one before it makes a new one. Each `worksByName` reads its two indexes at the first need and
 * keeps them, so works that a test prepares by other means have to be there before that.
 */
import {describe, expect, it, test} from 'vitest';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import {deleteWorkType, hideWorkType} from '#/ledger/trash/deletion';
import {openBooks} from '../../../tests/books/books';
import {addKnownWorkToObject} from './object-price-list';
import {createWorkType, listWorkTypes} from './work-types';
import {worksByName} from './works-by-name';

function openWorks() {
  const books = openBooks();
  const {db, deps, object} = books;
  const site = object();
  const work = (name: string, unit: 'шт' | 'м' = 'шт', default_price = 4000) =>
    createWorkType(db, {name, unit, default_price}, deps);
  // The line on the site is what lets `hiddenWorks` find the work once it is hidden; one without
  // it has to lie in the trash.
  const onSite = (name: string) => {
    const id = work(name);
    addKnownWorkToObject(db, site, id, 4000, deps);
    return id;
  };
  // The small first letter shows that «Щит» is found whatever the case, and 4400 against the usual
  // 4000 shows whose price has won.
  const panel = {name: 'щит', unit: 'шт' as const, default_price: 4400};
  const prices = () => listWorkTypes(db).map(({id, default_price}) => [id, default_price]);
  return {...books, site, work, onSite, panel, prices};
}

// The third value is the name of the work as it was stored, or null where none is meant. A sign
// before a size counts: «<5 кг» and «>5 кг» are two works, and «5 кг» is neither.
test.each([
  ['Монт. розетки', 'шт', 'Монтаж розетки'],
  ['2.1. МОНТАЖ  «розетки»', 'шт', 'Монтаж розетки'],
  ['Монтаж розетки', 'м', 'монтаж  розетки'],
  ['Монтаж розетки', 'ч', null],
  ['Монтаж розеток', 'шт', null],
  ['Навес щита < 5 кг', 'шт', 'Навес щита <5 кг'],
  ['Навес щита >5 кг', 'шт', 'Навес щита >5 кг'],
  ['Навес щита 5 кг', 'шт', null],
  ['Кабель‑канал 16*16', 'м', 'Кабель-канал 16×16'],
  ['Кабель-канал 16×25', 'м', null],
  ['Скрытая', 'шт', null],
])('«%s», %s, means %s', (name, unit, expected) => {
  const {db, deps, work, onSite} = openWorks();
  const known = [
    work('Монтаж розетки'),
    work('монтаж  розетки', 'м'),
    work('Навес щита <5 кг'),
    work('Навес щита >5 кг'),
    work('Кабель-канал 16×16', 'м'),
  ];
  // A younger namesake in the same unit, left out of `known`: if it were found instead of the
  // oldest, the expression below would give false and match no row.
  work('монтаж розетки');
  hideWorkType(db, onSite('Скрытая'), deps);
  const found = worksByName(db).named({name, unit});
  expect(
    found && known.includes(found) && listWorkTypes(db).find(({id}) => id === found)?.name,
  ).toBe(expected);
});

describe('a work that is added', () => {
  it('is the hidden one of its name, at the new price', () => {
    const {db, deps, onSite, panel, prices} = openWorks();
    const id = onSite('Щит');
    hideWorkType(db, id, deps);
    const works = worksByName(db);
    // The work still stands on the site, so `addHidden` returns it as it is. `add` then finds no
    // live one, brings this one back, sets 4400 and enters it in the index that `named` reads.
    expect(works.addHidden(panel, deps)).toBe(id);
    expect(prices()).toEqual([]);
    expect(works.add(panel, deps)).toBe(id);
    expect(works.named(panel)).toBe(id);
    expect(prices()).toEqual([[id, 4400]]);
  });

  it('is the one in the trash, which could come back beside it', () => {
    const {db, deps, work, panel, prices} = openWorks();
    const id = work('Щит');
    // No object has this work, so it is found only because it lies in the trash.
    deleteWorkType(db, id, deps);
    worksByName(db).add(panel, deps);
    expect(prices()).toEqual([[id, 4400]]);
  });

  it('is none that was merged into another, or that an owner has sent', () => {
    const {db, deps, site, work, onSite, crewObject, panel, prices} = openWorks();
    const [kept, merged, owners] = [work('Щиток'), work('Щит'), onSite('Щит')];
    mergeWorkTypes(db, kept, merged, deps);
    hideWorkType(db, owners, deps);
    // From here on the site belongs to an owner, so its line no longer makes the hidden «Щит» one
    // of the user's own works.
    crewObject({object_id: site});
    const added = worksByName(db).add(panel, deps);
    expect([kept, merged, owners]).not.toContain(added);
    expect(prices()).toEqual([
      [kept, 4000],
      [added, 4400],
    ]);
  });

  it('is made once, also for an object alone', () => {
    const {db, deps, panel, prices} = openWorks();
    const works = worksByName(db);
    const hidden = works.addHidden(panel, deps);
    // The second call finds the work in the hidden index, revives it and hides it again: the id
    // stays and the price list remains empty.
    expect([works.addHidden(panel, deps), prices()]).toEqual([hidden, []]);
    const lamp = works.add({...panel, name: 'Бра'}, deps);
    // The price of 1 is dropped, since `add` leaves a work that is already offered as it is.
    expect(works.add({...panel, name: 'бра', default_price: 1}, deps)).toBe(lamp);
    expect(prices()).toEqual([[lamp, 4400]]);
  });
});
