/*
 * Checks the way of a material between its stored card and the text fields of its form. Fields
 * start from defaults, a name or a stored card, and cardOf turns them back into a card, taking
 * from the stored one what the form doesn't decide. Some cases go through a real in-memory ledger,
 * so they also cover what it keeps and what it refuses.
 */
import {describe, expect, it, test} from 'vitest';
import {createMaterial, getMaterialOrThrow} from '#/ledger/stock/materials';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {cardOf, fieldsNamed, fieldsOf, unitOfKind, unitWarning} from './material-fields';

const typed = {...fieldsOf(), name: 'Коронка алмазная 68 мм'};

/**
 * Writes the card and reads it back, so a test starts from what the ledger holds, not from what
 * was passed in.
 */
function stored(changes: Partial<Parameters<typeof createMaterial>[1]>) {
  const db = memoryDb();
  const card = {name: 'Коронка', unit: 'шт', is_consumable: false, ...changes};
  return getMaterialOrThrow(db, createMaterial(db, card, fixedDeps()));
}

// Cards sharing the stem of the first word decide the unit if they agree. Glue is known in both
// «кг» and «л», so it falls back to «шт»; ШВВП has no such card and gets metres as a cable.
test.each([
  ['Кабель ПВС 3×1,5', 'м'],
  ['Гофра 25 мм', 'м'],
  ['ШВВП 2х0,75', 'м'],
  ['Клей обойный', 'шт'],
  ['Розетка', 'шт'],
  ['', 'шт'],
])('«%s» is counted as others of its kind: in %s', (name, unit) => {
  const known = [
    ['Кабель ВВГ 3×1,5', 'м'],
    ['Гофротруба 20', 'м'],
    ['Клей плиточный', 'кг'],
    ['Клей ПВА', 'л'],
  ] as const;
  expect(
    unitOfKind(
      name,
      known.map(([name, unit]) => ({name, unit})),
    ),
  ).toBe(unit);
});

test.each([
  ['Шуруповёрт Bosch', {is_reusable: true, bill_price: 0}],
  ['Коронка алмазная 68 мм', {is_reusable: false, bill_price: null}],
])('a new card for «%s» charges no customer for a tool', (name, card) => {
  expect(cardOf(fieldsNamed(name, []))).toMatchObject(card);
});

it('saves a new material with the defaults of the form', () => {
  expect(cardOf(typed)).toEqual({
    name: 'Коронка алмазная 68 мм',
    unit: 'шт',
    is_consumable: false,
    is_reusable: false,
    low_stock_threshold: null,
    resource_objects: 4,
    bill_price: null,
  });
});

it('gives back an edited material as it was stored', () => {
  const crown = stored({
    unit: 'бухта',
    is_reusable: true,
    resource_objects: 12,
    bill_price: 12350,
    low_stock_threshold: 1.5,
  });
  expect(fieldsOf(crown)).toMatchObject({threshold: '1,5', billPrice: '123,5', unit: 'бухта'});
  // The stored material is the one matched against the card, because it also has fields that a
  // card lacks, such as its stock.
  expect(crown).toMatchObject(cardOf(fieldsOf(crown), crown));
});

it('warns that figures stay as they are in another unit', () => {
  const cable = {...stored({unit: 'м'}), stock_qty: 100};
  expect(unitWarning(cable, 'компл')).toBe(
    'Числа не пересчитаются: остаток 100\u00a0м станет 100\u00a0компл. Проверьте нормы расхода и цены.',
  );
  // A new card has no stock, so the sentence about the remainder drops out.
  expect(unitWarning(stored({}), 'м')).toBe(
    'Числа не пересчитаются. Проверьте нормы расхода и цены.',
  );
});

describe('the price for the customer', () => {
  test.each([
    ['', null],
    ['120,5', 12050],
  ])('"%s" is %s', (billPrice, price) => {
    // The kind matters here: for any other the price would be null whatever was typed.
    expect(cardOf({...typed, kind: 'reusable', billPrice}).bill_price).toBe(price);
  });

  it('is refused when it is no amount', () => {
    expect(() => cardOf({...typed, kind: 'reusable', billPrice: '12,345'})).toThrow(
      'Проверьте цену для заказчика',
    );
  });

  it('goes when a material stops being reusable; the resource stays', () => {
    const crown = stored({is_reusable: true, resource_objects: 12, bill_price: 12350});
    // The emptied resource is not read for a consumable: 12 comes from the stored card, and
    // without that card it would be the default 4.
    const card = cardOf({...fieldsOf(crown), kind: 'consumable', resource: ''}, crown);
    expect(card).toMatchObject({is_consumable: true, resource_objects: 12, bill_price: null});
  });
});

it('takes a threshold that is no number for none', () => {
  expect(cardOf({...typed, threshold: 'мало'}).low_stock_threshold).toBeNull();
});

it('leaves it to the ledger to refuse an emptied resource', () => {
  // Number('') is 0, so cardOf passes a zero on without throwing, and the ledger's range from 1 to
  // 1000 stops it.
  const card = cardOf({...typed, kind: 'reusable', resource: ''});
  expect(() => createMaterial(memoryDb(), card, fixedDeps())).toThrow(
    'Ресурс - целое число объектов, от 1 до 1000',
  );
});
