/*
 * Checks how `createManualPurchase` turns a purchase into stock, average price, photos and a cash
 * operation, and which input it refuses. Each test opens its own books and then reads back either
 * the tables or the short forms: `card` gives total quantity, customer quantity and average price,
 * `at` gives own and customer quantity at one place, where null is the warehouse. Prices are in
 * kopecks. The crew cases at the end depend on what was bought earlier in the same test.
 */
import {describe, expect, it, test} from 'vitest';
import {
  cashOps,
  materials,
  materialStock,
  purchaseItems,
  purchasePhotos,
  purchases,
} from '#/db/schema/ledger';
import {NO_CUSTOMER_MATERIAL} from '#/ledger/crews/links';
import {NO_BRIGADE_MATERIAL_PURCHASE} from '#/ledger/stock/materials';
import {expectPlacesMatchCards, expectRefused, openBooks} from '../../../tests/books/books';
import type {PurchaseInput, PurchaseLine} from './purchases';
import {createManualPurchase} from './purchases';

describe('an own purchase', () => {
  it('adds to the place, moves the average and is paid', () => {
    const {db, object, material, buy, at, card} = openBooks();
    const [cable, site] = [material(), object()];
    buy(cable, 2, 15_000, site, {supplier: ' Петрович '});
    expect(card(cable)).toEqual([2, 0, 15_000]);
    buy(cable, 2, 5_000);
    // The average is weighted by quantity: (2 × 15 000 + 2 × 5 000) / 4 = 10 000. A free fifth
    // unit still counts in the divisor, so the next buy gives 40 000 / 5 = 8 000.
    expect(card(cable)).toEqual([4, 0, 10_000]);
    buy(cable, 1, 0);
    expect(card(cable)).toEqual([5, 0, 8_000]);
    expect([at(cable, site), at(cable, null)]).toEqual([
      [2, 0],
      [3, 0],
    ]);
    const payment = {kind: 'out', category: 'material', op_date: '2026-03-10'};
    // Two rows for three purchases: the one at price 0 has a total of 0, and `postPurchase` pays
    // only totals above zero. The note is the supplier with its outer spaces trimmed.
    expect(db.select().from(cashOps).all()).toMatchObject([
      {...payment, amount: 30_000, object_id: site, note: 'Петрович'},
      {...payment, amount: 10_000, object_id: null, note: null},
    ]);
    expectPlacesMatchCards(db);
  });

  it('paid by somebody else takes no cash', () => {
    const {db, material, buy} = openBooks();
    buy(material(), 2, 100, null, {cash_out: false});
    expect(db.select().from(purchases).all()).toMatchObject([{total: 200}]);
    expect(db.select().from(cashOps).all()).toEqual([]);
  });

  it('counts two lines of one material on top of each other', () => {
    const {db, deps, material, at, card} = openBooks();
    const cable = material();
    // The quantities tell when rounding happens. Each line is rounded to thousandths first, giving
    // 1.001 + 1 = 2.001; adding the raw values would give 2. The average is (1.001 × 100 + 1 ×
    // 300) / 2.001, about 199.95, stored as 200.
    const items = [
      {material_id: cable, qty: 1.0005, price: 100},
      {material_id: cable, qty: 0.9995, price: 300},
    ];
    createManualPurchase(db, {doc_date: '2026-03-10', items}, deps);
    expect(db.select().from(purchaseItems).all()).toMatchObject([{qty: 1.001}, {qty: 1}]);
    expect(at(cable, null)).toEqual([2.001, 0]);
    expect(card(cable)).toEqual([2.001, 0, 200]);
  });

  it('draws one id a row, in the order in which the rows are written', () => {
    const {db, deps} = openBooks();
    const drawn: string[] = [];
    const newId = () => {
      drawn.push(deps.newId());
      return drawn.at(-1) ?? '';
    };
    const new_material = {name: 'Гофра', unit: 'м', is_consumable: false};
    const input: PurchaseInput = {
      doc_date: '2026-03-10',
      items: [{new_material, qty: 1, price: 100}],
      photo_uris: ['file:1', 'file:2'],
    };
    createManualPurchase(db, input, {...deps, newId});
    expect(db.select().from(purchasePhotos).all()).toMatchObject([
      {uri: 'file:1', position: 0},
      {uri: 'file:2', position: 1},
    ]);
    expect(db.select().from(purchases).all()).toMatchObject([{photo_uri: 'file:1'}]);
    // The order of this list is the expectation: card, purchase, photos, stock row, line, payment.
    // It can be compared table by table only because there is a single line; with two, the ids of
    // stock rows and lines would alternate.
    const written = [materials, purchases, purchasePhotos, materialStock, purchaseItems, cashOps];
    const rows = written.flatMap(table => db.select({id: table.id}).from(table).all());
    expect(drawn).toEqual(rows.map(({id}) => id));
  });
});

test('customer material costs nothing and leaves the average alone', () => {
  const {db, object, material, buy, at, card} = openBooks();
  const [cable, site] = [material(), object()];
  buy(cable, 2, 100);
  // The price of 900 is dropped: a customer line is stored at 0, so the total is 0 and no second
  // cash operation appears.
  buy(cable, 3, 900, site, {is_customer_supplied: true});
  expect(at(cable, site)).toEqual([0, 3]);
  expect(card(cable)).toEqual([5, 3, 100]);
  expect(db.select().from(purchaseItems).all()).toMatchObject([{price: 100}, {price: 0}]);
  expect(db.select().from(cashOps).all()).toHaveLength(1);
  expectPlacesMatchCards(db);
});

describe('a purchase is refused', () => {
  const NEW = {name: '', unit: 'м', is_consumable: false};
  const line = (values: Partial<PurchaseLine>) => ({items: [{qty: 1, price: 1, ...values}]});

  // Several cases break two rules at once and so fix which check comes first: date before empty
  // list, quantity before price, line before customer's object. 0.0004 passes as positive until it
  // is rounded to 0, and NaN fails because the check is written as "not greater than zero".
  test.each<[string, Partial<PurchaseInput>]>([
    ['Некорректная дата документа', {doc_date: '2024-02-30', items: []}],
    ['Добавьте хотя бы одну позицию', {items: []}],
    ['Количество должно быть больше нуля', line({qty: 0, price: -1})],
    ['Количество должно быть больше нуля', line({qty: 0.0004})],
    ['Количество должно быть больше нуля', line({qty: NaN})],
    ['Цена не может быть отрицательной', line({price: -1})],
    ['Выберите материал для каждой позиции', {...line({}), is_customer_supplied: true}],
    [
      'Материал заказчика - выберите объект, для которого он привезён',
      {...line({new_material: {...NEW, name: 'Клей'}}), is_customer_supplied: true},
    ],
    ['Укажите название материала', line({new_material: NEW})],
    ['Материал не найден', line({material_id: 'gone'})],
  ])('with "%s"', (message, input) => {
    const {db, deps} = openBooks();
    // The case is spread last, so it overrides the valid date and the empty list only where it
    // names them.
    const purchase = {doc_date: '2026-03-10', items: [], ...input};
    expectRefused(db, () => createManualPurchase(db, purchase, deps), message);
  });

  it('when a price is no whole number of kopecks, before it spoils the sums', () => {
    const {db, material, buy} = openBooks();
    const cable = material();
    // The price itself has to be whole: 2 × 0.5 makes a whole total of 1 and is still refused.
    expect(() => buy(cable, 2, 0.5)).toThrow(RangeError);
    expect(db.select().from(purchases).all()).toEqual([]);
  });
});

describe('on a crew object', () => {
  it('customer material comes by handover only, or stays what it was', () => {
    const {db, object, crewObject, material, buy, at} = openBooks();
    const [cable, site, crew] = [material(), object(), crewObject()];
    const customers = {is_customer_supplied: true};
    const own = buy(cable, 1, 100);
    const earlier = buy(cable, 1, 0, site, customers);
    const onCrew = (input: Partial<PurchaseInput>) => () =>
      buy(cable, 1, 0, crew, {...customers, ...input});
    expectRefused(db, onCrew({}), NO_CUSTOMER_MATERIAL);
    // `replaces` wins over `restores` when both are given, so the own purchase is the one looked
    // at, and the customer purchase named beside it doesn't help.
    expectRefused(db, onCrew({replaces: own, restores: earlier}), NO_CUSTOMER_MATERIAL);
    onCrew({replaces: earlier})();
    onCrew({restores: earlier})();
    buy(cable, 1, 0, crew, customers, true);
    // Three accepted purchases of 1 each; the two refused ones left nothing behind.
    expect(at(cable, crew)).toEqual([0, 3]);
  });

  it("the owner's material is not bought", () => {
    const {db, crewObject, handedOver, buy} = openBooks();
    const [cable, crew] = [handedOver(), crewObject()];
    expectRefused(db, () => buy(cable, 1, 100, crew), NO_BRIGADE_MATERIAL_PURCHASE);
    // Refused for the warehouse as well, since the check looks at the material and not at the
    // place.
    expectRefused(db, () => buy(cable, 1, 100), NO_BRIGADE_MATERIAL_PURCHASE);
    buy(cable, 1, 100, crew, {}, true);
  });
});
