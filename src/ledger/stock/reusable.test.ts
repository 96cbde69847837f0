/*
 * Checks how the price of a reusable tool is shared among the objects that use it, and from which
 * places worn pieces are taken. The tests start from one reusable card and enter purchases and
 * uses through helpers that first move a common clock on. The order of entries decides the costs,
 * so whether a purchase stands before or after a use is part of each case.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {objects} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {addGiven} from '#/ledger/crews/reserve';
import {expectRefused, openBooks} from '../../../tests/books/books';
import type {MaterialCard} from './materials';
import {
  createUse,
  deleteUse,
  getUse,
  reusableState,
  updateUse,
  usedObjects,
  wearOut,
} from './reusable';

const USE_DATE = '2026-03-10';
const GONE = 'Использование уже удалено';

function drillBooks(card: Partial<MaterialCard> = {}) {
  const books = openBooks();
  const {db, deps, object, material} = books;
  let minute = Date.parse(deps.now());
  // Each purchase and use gets a minute of its own, since a share depends on what was entered
  // before it.
  const later = () => deps.at(new Date((minute += 60_000)).toISOString());
  const buy = (...purchase: Parameters<typeof books.buy>) => {
    later();
    return books.buy(...purchase);
  };
  const drill = material({name: 'Бур', unit: 'шт', is_reusable: true, ...card});
  const use = (object_id = object(), use_date = USE_DATE) => {
    later();
    return createUse(db, {material_id: drill, object_id, use_date}, deps);
  };
  return {...books, buy, drill, use};
}

describe('the price of reusable material', () => {
  it('is spread over the objects it serves, and then is paid off', () => {
    const {db, drill, buy, use} = drillBooks();
    buy(drill, 1, 100_000);
    // One piece serves 4 objects at 100,000 / 4 = 25,000 each. The fifth use costs 0 and so isn't
    // counted; the second purchase raises the capacity to 2 × 4 = 8 and gives that use a share,
    // which makes used 5.
    expect([1, 2, 3, 4].map(() => use().cost)).toEqual([25_000, 25_000, 25_000, 25_000]);
    expect(reusableState(db, drill)).toEqual({used: 4, capacity: 4, worn: true});
    expect(use().cost).toBe(0);
    buy(drill, 1, 100_000);
    expect(reusableState(db, drill)).toEqual({used: 5, capacity: 8, worn: false});
  });

  it('is also for the object that was served before anything was bought', () => {
    const {db, drill, buy, use} = drillBooks();
    const {id, cost} = use(undefined, '2026-03-01');
    buy(drill, 1, 100_000);
    // The returned cost is the one at the moment of entry; the later purchase changes the stored
    // row, so only reading it again shows 100,000 / 4.
    expect([cost, getUse(db, id)?.cost]).toEqual([0, 25_000]);
  });

  it('is shared to the kopeck, also when nothing was ever bought', () => {
    const {db, drill, buy, use} = drillBooks({resource_objects: 3});
    expect(reusableState(db, drill).capacity).toBe(3);
    buy(drill, 0.5, 10_000);
    // Half a piece counts as one, because piecesOf never goes below 1: the capacity stays 1 × 3,
    // and 10,000 / 3 is kept in whole kopecks.
    expect(use().cost).toBe(3_333);
    expect(reusableState(db, drill).capacity).toBe(3);
  });
});

test('an object uses a material once', () => {
  const {db, drill, buy, object, use} = drillBooks();
  buy(drill, 1, 100_000);
  const site = object();
  const first = use(site);
  // The dearer purchase would change a share reckoned anew, so the equal cost below shows that the
  // second call hands back the stored use.
  buy(drill, 1, 300_000);
  expect(first.created).toBe(true);
  expect(use(site)).toEqual({...first, created: false});
  expect(usedObjects(db, drill)).toBe(1);
});

test('other material is written off instead', () => {
  const {db, deps, material, object} = drillBooks();
  const input = {material_id: material(), object_id: object(), use_date: USE_DATE};
  const message = '«Кабель» не многоразовый - спишите его как материал';
  expectRefused(db, () => createUse(db, input, deps), message);
});

describe('a changed use', () => {
  it('keeps its share with another date, and with another object', () => {
    const {db, deps, drill, buy, object, use} = drillBooks({resource_objects: 1});
    buy(drill, 1, 100_000);
    const {id} = use();
    // With a resource of 1 the use bears the whole 100,000. Moved to another object, it must keep
    // its place before this purchase, or its share would follow the new price.
    buy(drill, 1, 300_000);
    const target = object();
    const site = getUse(db, id)?.object_id ?? '';
    expect(updateUse(db, id, {object_id: site, use_date: '2026-03-01'}, deps)).toBe(id);
    expect(getUse(db, id)).toMatchObject({use_date: '2026-03-01', cost: 100_000});

    const moved = updateUse(db, id, {object_id: target, use_date: USE_DATE}, deps);
    expect(getUse(db, moved)).toMatchObject({object_id: target, cost: 100_000});
    expect(getUse(db, id)).toBeNull();
    // A move retires the old row and inserts one with a new id, without putInTrash, which
    // deleteUse calls.
    expect(db.select().from(trash).all()).toEqual([]);
  });

  it('does not join another use of the same object', () => {
    const {db, deps, object, use} = drillBooks();
    const site = object();
    use(site);
    const {id} = use();
    const message = 'На этом объекте использование уже отмечено - второй раз не считается';
    const change = {object_id: site, use_date: USE_DATE};
    // The old use is already retired when useAgain finds the object taken; the throw undoes that
    // with the transaction.
    expectRefused(db, () => updateUse(db, id, change, deps), message);
  });
});

test('a deleted use goes to the trash, once', () => {
  const {db, deps, use} = drillBooks();
  const {id} = use();
  deleteUse(db, id, deps);
  expect(db.select().from(trash).all()).toMatchObject([{kind: 'use', record_id: id}]);
  expectRefused(db, () => deleteUse(db, id, deps), GONE);
  const change = {object_id: 'any', use_date: USE_DATE};
  expectRefused(db, () => updateUse(db, id, change, deps), GONE);
});

test('pieces wear out wherever they lie, those at hand first', () => {
  const {db, deps, object, crewObject, buy, drill, at} = drillBooks();
  const [house, dacha] = [object('Дом'), object('Дача')];
  const owners = crewObject();
  for (const place of [null, house, dacha]) buy(drill, 2, 100, place);
  const left = () => [null, house, dacha].map(place => at(drill, place)[0]);
  const wear = (qty: number, object_id: string | null) =>
    wearOut(db, {material_id: drill, qty, object_id}, deps);
  expect(() => wear(1, owners)).toThrow('Не хватает на объекте бригады');
  // House and warehouse hold 4, enough for 3, so the dacha isn't touched. Next, 2 from the
  // warehouse finds 1 there and takes 1 from the dacha, which then also gives the last piece for
  // the house. With nothing left, the warehouse goes to -1.
  wear(3, house);
  expect(left()).toEqual([1, 0, 2]);
  wear(2, null);
  expect(left()).toEqual([0, 0, 1]);
  wear(1, house);
  expect(left()).toEqual([0, 0, 0]);
  wear(1, null);
  expect(left()).toEqual([-1, 0, 0]);
});

test('pieces that a crew holds, the customer’s and those of deleted objects stay', () => {
  const {db, deps, object, buy, drill, at} = drillBooks();
  const places = ['У бригады', 'С чужим', 'Удалён'].map(name => object(name));
  const [crews, customers, deleted] = places as [string, string, string];
  for (const place of places) buy(drill, 1, 100, place);
  buy(drill, 1, 100, customers, {is_customer_supplied: true});
  const given = {member_id: 'member', object_id: crews, material_id: drill, part: 'own'} as const;
  addGiven(db, {...given, id: 'given', qty: 1, source: 'handover', ref_id: 'handover'}, deps.now());
  db.update(objects).set({deleted_at: deps.now()}).where(eq(objects.id, deleted)).run();
  wearOut(db, {material_id: drill, qty: 1}, deps);
  // Each pair is the own and the customer's quantity. The objects are passed over because the crew
  // holds the piece, because a customer's piece lies beside it, and because the object is deleted,
  // so the warehouse bears the loss.
  expect([null, ...places].map(place => at(drill, place))).toEqual([
    [-1, 0],
    [1, 0],
    [1, 1],
    [1, 0],
  ]);
});
