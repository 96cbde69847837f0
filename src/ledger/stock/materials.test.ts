/*
 * Checks what a material card accepts and what rewriting it leaves alone, each test on books it
 * opens for itself. Cards are one valid base with some fields replaced, so a refusal comes from
 * the replaced ones. Stock enters through purchases, apart from the card.
 */
import {describe, expect, it, test} from 'vitest';
import {expectRefused, openBooks} from '../../../tests/books/books';
import type {MaterialCard} from './materials';
import {createMaterial, getMaterialOrThrow, listMaterials, updateMaterial} from './materials';

const CARD: MaterialCard = {name: 'Коронка', unit: 'шт', is_consumable: false};

describe('a material card', () => {
  test.each<[string, Partial<MaterialCard>]>([
    ['Укажите название материала', {name: '  ', unit: ''}],
    ['Укажите единицу измерения', {unit: ' ', is_consumable: true, is_reusable: true}],
    [
      'Выберите одно: расходка или многоразовое',
      {is_consumable: true, is_reusable: true, resource_objects: 0},
    ],
    ['Ресурс - целое число объектов, от 1 до 1000', {resource_objects: 0}],
    ['Ресурс - целое число объектов, от 1 до 1000', {resource_objects: 1001}],
    ['Ресурс - целое число объектов, от 1 до 1000', {resource_objects: 2.5}],
  ])('is refused with "%s"', (message, card) => {
    const {db, deps, material} = openBooks();
    const id = material();
    // With several faults the first one checked is told: name, unit, both kinds at once, then
    // resource.
    expectRefused(db, () => createMaterial(db, {...CARD, ...card}, deps), message);
    expectRefused(db, () => updateMaterial(db, id, {...CARD, ...card}, deps), message);
  });

  it('is rewritten whole, stock and price aside', () => {
    const {db, deps, material, buy, card} = openBooks();
    const id = material({is_reusable: true, resource_objects: 9, bill_price: 500});
    buy(id, 3, 1000);
    deps.at('2026-03-11T09:00:00.000Z');
    // The new card leaves out reuse, resource and bill price, so they fall to defaults: 9 objects
    // become 4, 500 becomes null.
    updateMaterial(db, id, {...CARD, name: ' Бур '}, deps);
    expect(getMaterialOrThrow(db, id)).toMatchObject({
      name: 'Бур',
      is_reusable: false,
      resource_objects: 4,
      bill_price: null,
      updated_at: '2026-03-11T09:00:00.000Z',
    });
    expect(card(id)).toEqual([3, 0, 1000]);
  });

  it('shows own stock and whether it runs low', () => {
    const {db, object, material, buy} = openBooks();
    const site = object();
    const id = material({low_stock_threshold: 5});
    material({name: 'Автомат'});
    buy(id, 3, 1000);
    // The customer's 2 bring the stock to 5 but leave 3 own; the threshold looks at the whole
    // stock, and 5 <= 5 is low.
    buy(id, 2, 0, site, {is_customer_supplied: true});
    expect(listMaterials(db)).toMatchObject([
      {name: 'Автомат', is_low: false, own_qty: 0},
      {name: 'Кабель', is_low: true, own_qty: 3},
    ]);
    // At 5.001 it is no longer low, though just 3.001 is own.
    buy(id, 0.001, 1000);
    expect(listMaterials(db)[1]?.is_low).toBe(false);
  });
});
