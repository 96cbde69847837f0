/*
 * Checks the way of a buy item from the route to the form and back into the ledger. openBuy makes
 * the starting fields, readBuy turns them into input for the ledger, and the round trip between
 * them must lose nothing. The other cases cover what makes an entry ready to store and which texts
 * the form offers.
 */
import {expect, it} from 'vitest';
import {addBuyItem, deleteBuyItem, getBuyItem, updateBuyItem} from '#/ledger/buying/buy-list';
import {openBooks} from '../../../tests/books/books';
import type {BuyEntry} from './buy-form';
import {closingTexts, placeTexts, readBuy} from './buy-form';
import {openBuy} from './open-buy';

/**
 * The last evening of March, so that tomorrow is only right if the day rolls over into the next
 * month.
 */
const NOW = new Date('2026-03-31T20:30:00+03:00');
const NO_DATE = {text: '', iso: null};

it('starts a new item for tomorrow, with what the way here names', () => {
  const {db, object, material} = openBooks();
  const [house, cable] = [object(), material()];
  const empty = {
    who: 'self',
    place: null,
    material_id: null,
    name: '',
    unit: '',
    qty: '',
    note: '',
  };
  expect(openBuy(db, {}, NOW)).toEqual({item: null, due: '2026-04-01', start: empty});
  const params = {who: 'customer', objectId: house, materialId: cable};
  expect(openBuy(db, params, NOW)?.start).toEqual({
    ...empty,
    who: 'customer',
    place: house,
    material_id: cable,
  });
  // Route parameters are plain strings: a side that isn't known falls back to self, and ids that
  // aren't found become null instead of an error.
  const unknown = {who: 'anyone', objectId: 'unknown', materialId: 'unknown'};
  expect(openBuy(db, unknown, NOW)?.start).toEqual(empty);
});

it('gives a stored item back unchanged when nothing was edited', () => {
  const {db, deps, object, material} = openBooks();
  // One item with its own name, unit and fractional quantity, and one with a material, where the
  // form leaves the name blank. Between them they take both branches of openedForEdit, with and
  // without a due date.
  const items = [
    {name: 'Щит на 24 модуля', unit: 'шт', qty: 1.5, who: 'self', due_date: null, note: 'белый'},
    {
      name: '',
      material_id: material(),
      who: 'customer',
      object_id: object(),
      due_date: '2026-04-02',
    },
  ] as const;
  for (const input of items) {
    const id = addBuyItem(db, input, deps);
    const {item, due, start} = openBuy(db, {id}, NOW)!;
    // A missing due date goes in as empty text with a null iso, which readBuy takes as no date and
    // not as a wrong one.
    updateBuyItem(db, id, readBuy(start, {text: due ?? '', iso: due})!, deps);
    expect(getBuyItem(db, id)).toEqual(item);

    deleteBuyItem(db, id, deps);
    expect(openBuy(db, {id}, NOW)).toBeNull();
  }
});

it('is ready with a material or a name, and a date that is right or none', () => {
  const entry: BuyEntry = {
    who: 'self',
    place: null,
    material_id: null,
    name: 'Саморез',
    unit: '',
    qty: '',
    note: '',
  };
  expect(readBuy(entry, NO_DATE)).toMatchObject({name: 'Саморез', qty: null, due_date: null});
  expect(readBuy({...entry, name: ' '}, NO_DATE)).toBeNull();
  expect(readBuy({...entry, name: '', material_id: 'cable'}, NO_DATE)).not.toBeNull();
  expect(readBuy(entry, {text: '31.0', iso: null})).toBeNull();
  // A sum is worked out, a comma is a decimal sign and 0 stays 0. For '1,5,0' the result is null
  // and not undefined, which shows that readBuy still returned an entry: a bad quantity doesn't
  // block saving, while a bad date does.
  const qtyOf = (qty: string) => readBuy({...entry, qty}, NO_DATE)?.qty;
  expect(['12+8', '1,5', '0', '1,5,0'].map(qtyOf)).toEqual([20, 1.5, 0, null]);
});

it('offers the warehouse only for what the user buys, and a purchase for a known material or what is ticked off', () => {
  expect(placeTexts('self').none).toBe('Склад');
  expect(placeTexts('customer').none).toBeUndefined();
  const own = {who: 'self', material_id: null, done_at: null} as const;
  // Three cases: neither a material nor a tick, a material alone, a tick alone. Either of the last
  // two is enough to offer the purchase.
  const offered = [own, {...own, material_id: 'cable'}, {...own, done_at: '2026-03-10T09:00:00Z'}];
  const purchase = 'Купил - оформить приход';
  expect(offered.map(item => closingTexts(item).purchase)).toEqual([null, purchase, purchase]);
});
