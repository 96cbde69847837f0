/*
 * Exercises stock per place against in-memory expectations: how rows are created and revived, what
 * a write-off may draw on, and how customer material reaches both the place and the material's
 * card. Quantities are mostly set with addToPlace, which changes the place alone, so cards are
 * compared with places just in the last test, where moveCustomerStock changes both.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {materialStock} from '#/db/schema/ledger';
import {addGiven} from '#/ledger/crews/reserve';
import {expectPlacesMatchCards, expectRefused, openBooks} from '../../../tests/books/books';
import {
  addToPlace,
  availableForObject,
  brigadeOwnQty,
  customerToggleAllowed,
  moveCustomerStock,
  placeQty,
} from './places';

type Books = ReturnType<typeof openBooks>;

/**
 * Enters what a crew holds on an object, own and customer's separately. An omitted part is entered
 * as 0.
 */
function handOver(
  {db, deps}: Books,
  material_id: string,
  object_id: string,
  reserve: {own?: number; customer?: number},
) {
  for (const part of ['own', 'customer'] as const) {
    const entry = {id: deps.newId(), member_id: 'ivan', ref_id: 'handover'};
    const given = {material_id, object_id, part, qty: reserve[part] ?? 0};
    addGiven(db, {...entry, ...given, source: 'handover'}, deps.now());
  }
}

describe('a place', () => {
  it('gets its row with the first quantity and keeps it for ever', () => {
    const {db, deps, object, material, at} = openBooks();
    const [cable, site] = [material(), object()];
    // A change of zero returns before the row is looked up, so no empty row appears.
    addToPlace(db, cable, site, {own: 0, customer: 0}, deps);
    expect(db.select().from(materialStock).all()).toEqual([]);

    addToPlace(db, cable, site, {own: 2}, deps);
    db.update(materialStock)
      .set({deleted_at: deps.now()})
      .where(eq(materialStock.material_id, cable))
      .run();
    // A deleted row reads as nothing yet still holds its 2. The next addition builds on that and
    // clears the deletion mark, so 3 more gives 5, not 3.
    expect(at(cable, site)).toEqual([0, 0]);
    addToPlace(db, cable, site, {own: 3}, deps);
    expect(at(cable, site)).toEqual([5, 0]);
  });

  it('takes customer material only on an object', () => {
    const {db, deps, material} = openBooks();
    const cable = material();
    const message = 'Материал заказчика живёт только на объекте';
    expectRefused(db, () => addToPlace(db, cable, null, {customer: 1}, deps), message);
    // An empty place counts as the warehouse just as null does, and the refusal doesn't depend on
    // the sign of the quantity.
    expectRefused(db, () => addToPlace(db, cable, '', {customer: -1}, deps), message);
  });
});

test('only what lies on crew objects is theirs, not what they owe', () => {
  const {db, deps, crewObject, material} = openBooks();
  const [cable, crew] = [material(), crewObject()];
  addToPlace(db, cable, null, {own: 10}, deps);
  addToPlace(db, cable, crew, {own: 1}, deps);
  expect(brigadeOwnQty(db, cable)).toBe(1);
  // The crew object now stands at 1 - 3 = -2, which counts as 0. The 10 in the warehouse stays out
  // of both sums because it lies on no crew object.
  addToPlace(db, cable, crew, {own: -3}, deps);
  expect(brigadeOwnQty(db, cable)).toBe(0);
});

test('a write-off may take what crews left on the object, and the warehouse', () => {
  const books = openBooks();
  const {db, deps, object, crewObject, material} = books;
  const [cable, site, crew] = [material(), object(), crewObject()];
  addToPlace(db, cable, site, {own: 5, customer: 2}, deps);
  addToPlace(db, cable, crew, {own: -1, customer: 2}, deps);
  addToPlace(db, cable, null, {own: -1}, deps);
  handOver(books, cable, site, {own: 4, customer: 3});
  // Of the 5 own, crews hold 4, which leaves 1. They hold 3 of the customer's 2, and neither that
  // excess nor the warehouse's -1 reduces the result.
  expect(availableForObject(db, cable, site)).toBe(1);
  addToPlace(db, cable, null, {own: 11}, deps);
  // The warehouse rises from -1 to 10, which is added to the free 1 on the site.
  expect(availableForObject(db, cable, site)).toBe(11);
  expect(availableForObject(db, cable, null)).toBe(10);
  // A crew object can't draw on the warehouse: its own -1 counts as 0, and the customer's 2
  // remain.
  expect(availableForObject(db, cable, crew)).toBe(2);
});

test('on a crew object only a customer purchase may stay one', () => {
  const {db, object, crewObject, material, buy} = openBooks();
  const [cable, site, crew] = [material(), object(), crewObject()];
  const own = buy(cable, 1, 100);
  const customers = buy(cable, 1, 100, site, {is_customer_supplied: true});
  expect(customerToggleAllowed(db, crew)).toBe(false);
  expect(customerToggleAllowed(db, crew, own)).toBe(false);
  // The purchase was made for another site, but what decides is that it is already the customer's,
  // not where it was booked.
  expect(customerToggleAllowed(db, crew, customers)).toBe(true);
  expect(customerToggleAllowed(db, site)).toBe(true);
  expect(customerToggleAllowed(db, null)).toBe(true);
});

test('material handed over arrives on the object and the card alike', () => {
  const {db, deps, crewObject, material, card} = openBooks();
  const [cable, crew] = [material(), crewObject()];
  moveCustomerStock(db, cable, crew, 5, deps);
  moveCustomerStock(db, cable, crew, -2, deps);
  // Rounds to zero, so it returns before anything is written and the total stays 5 - 2 = 3.
  moveCustomerStock(db, cable, crew, 0.0004, deps);
  expect(placeQty(db, cable, crew)).toEqual({own: 0, customer: 3});
  expect(card(cable)).toEqual([3, 3, 0]);
  expectPlacesMatchCards(db);
  // The quantity has to be other than zero here, since a zero move returns before the material is
  // looked up.
  expectRefused(db, () => moveCustomerStock(db, 'gone', crew, 1, deps), 'Материал не найден');
});
