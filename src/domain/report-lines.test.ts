/*
 * Follows report lines from their making to the customer's bill: they start as ledger facts or
 * extra charges, are filtered by whether the customer pays for used material, then totalled,
 * turned into rows of a report model, and joined where they read alike. The shared sample lines
 * are spread into new objects where a case needs other figures, so the cases don't depend on their
 * order. Money is in whole kopecks. Each line holds its figures twice, as fact and as billed, and
 * the cases check which side a result is taken from.
 */
import {describe, expect, it, test} from 'vitest';
import {linesTakenOut, sumTakenOut} from './left-out';
import {lineAmount} from './money';
import {
  applyReportLines,
  billedRows,
  extraLine,
  factLines,
  FOR_ALL,
  joinAlike,
  reportTotals,
  sectionTotals,
  usedMaterials,
  visibleLines,
} from './report-lines';
import type {ReportLine} from './report-lines';
import {buildReportModel} from './report-model';
import {inRoom} from './room-prices';

/**
 * Goes through factLines, so the billed side starts equal to the fact: 2 at 1000. The overrides
 * are spread on last and nothing recomputes is_adjusted, so a line with changed figures still says
 * false unless a case sets it.
 */
function line(kind: ReportLine['kind'], name: string, more: Partial<ReportLine> = {}): ReportLine {
  const [made] = factLines([{name, unit: 'шт', qty: 2, price: 1000}], kind);
  return {...made!, ...more};
}

/**
 * The sides differ in both quantity and price, 2 × 1000 = 2000 against 3 × 1100 = 3300, so a total
 * that mixes them up comes out wrong.
 */
const work = line('work', 'Розетка', {qty_billed: 3, price_billed: 1100});
const delivery = extraLine('Доставка', 'усл', 1, 5000);
/**
 * A fact quantity without the stock flag makes this material used by the work, which
 * includeMaterials can hide.
 */
const usedCable = line('material', 'Кабель');
const soldLamp = line('material', 'Лампа', {stock: true});
/**
 * Without a fact quantity it doesn't count as used by the work, so it stays on the bill even when
 * material by fact is left off.
 */
const typedBox = line('material', 'Короб', {qty_fact: 0, price_fact: 0});

test('a fact line bills what the ledger holds', () => {
  const row = {name: 'Розетка', unit: 'шт', qty: 2, price: 35000};
  const billed = {qty_fact: 2, qty_billed: 2, price_fact: 35000, price_billed: 35000};
  const expected = {name: 'Розетка', unit: 'шт', ...billed, is_adjusted: false};
  // toStrictEqual also tells a missing key from an undefined one: a null zone must leave no zone
  // key at all.
  expect(
    factLines([
      {...row, zone: 'Кухня'},
      {...row, zone: null},
    ]),
  ).toStrictEqual([
    {kind: 'work', zone: 'Кухня', ...expected},
    {kind: 'work', ...expected},
  ]);
  expect(factLines([row], 'material')).toStrictEqual([{kind: 'material', ...expected}]);
});

test('what he took out may be billed later, but not the material that no customer pays for', () => {
  const out = {qty_billed: 0, is_adjusted: true};
  const lines = [
    {...work, ...out},
    {...usedCable, ...out},
    {...usedCable, qty_billed: 0},
    delivery,
  ];
  // The work and the first cable give 2 × 1000 each, at the fact price and not at the billed 1100.
  // The second cable isn't marked as adjusted, so it is hidden material rather than a choice, and
  // delivery has no fact to lose.
  expect(sumTakenOut(lines)).toBe(4000);
  // Of 12 done, billing 2 leaves out enough to be listed, while billing 11.5 passes for rounding.
  // Neither line is marked as adjusted, so the quantities alone decide.
  const [some, rounded] = [2, 11.5].map(qty_billed => ({...work, qty_fact: 12, qty_billed}));
  expect(linesTakenOut([some!, rounded!])).toEqual([some]);
});

test('an extra is billed without a fact, and never for nothing', () => {
  expect(delivery).toEqual({
    kind: 'extra',
    name: 'Доставка',
    unit: 'усл',
    qty_fact: 0,
    price_fact: 0,
    qty_billed: 1,
    price_billed: 5000,
    is_adjusted: true,
  });
  // The quantity is rounded before it is checked, so one that rounds down to 0 is refused as well.
  expect(extraLine('Выезд', 'км', 1.2345, 100).qty_billed).toBe(1.235);
  expect(() => extraLine('Выезд', 'усл', 0, 100)).toThrow(
    new RangeError('Количество должно быть > 0, получено 0'),
  );
  // NaN compares false with everything, so a bare "not above 0" test written as qty <= 0 would let
  // it through.
  expect(() => extraLine('Выезд', 'усл', NaN, 100)).toThrow(RangeError);
});

describe('material by fact', () => {
  // Out of bill order on purpose: visibleLines has to put work first, then material, then charges,
  // keeping the given order within a kind.
  const lines = [delivery, usedCable, soldLamp, typedBox, work];

  it('is in the bill only when the customer pays for it', () => {
    expect(visibleLines(lines, true)).toEqual([work, usedCable, soldLamp, typedBox, delivery]);
    expect(visibleLines(lines, false)).toEqual([work, soldLamp, typedBox, delivery]);
  });

  it('is listed as used, with a price when it is billed', () => {
    const lamp = {name: 'Лампа', unit: 'шт', qty: 2, price: 1000, amount: 2000};
    const unbilled = {unit: 'шт', qty: 2, price: null, amount: null};
    expect(usedMaterials([work, usedCable, soldLamp, delivery], false)).toEqual([
      {...unbilled, name: 'Кабель'},
      lamp,
    ]);
    // Here the customer does pay for material, but a billed quantity of 0 keeps the cable off the
    // bill. It is still listed, with its fact quantity of 2 and no price.
    expect(usedMaterials([{...usedCable, qty_billed: 0}, soldLamp], true)).toEqual([
      {...unbilled, name: 'Кабель'},
      lamp,
    ]);
    // Neither billed nor used: with both quantities at 0 there is nothing to list.
    expect(usedMaterials([{...typedBox, qty_billed: 0}], true)).toEqual([]);
  });
});

test('totals set the fact beside the bill, section by section', () => {
  const lines = [work, usedCable, delivery];
  // The charge adds 5000 to the billed side and nothing to the fact, hence 3300 + 2000 + 5000 =
  // 10300 against 2000 + 2000 = 4000.
  expect(sectionTotals(lines)).toEqual({
    work: {fact: 2000, billed: 3300},
    material: {fact: 2000, billed: 2000},
    extra: {fact: 0, billed: 5000},
    all: {fact: 4000, billed: 10300},
  });
  expect(reportTotals(lines)).toEqual({fact: 4000, billed: 10300});
});

describe('applyReportLines', () => {
  // Its own row and total are replaced by applyReportLines; the other fields must come through
  // unchanged.
  const model = buildReportModel({
    performer: {name: 'Иван', phone: null},
    customer: {name: 'Пётр', phone: null},
    foreman: {name: '', phone: null},
    object: {name: 'Дача', address: null},
    period: {from: '2026-03-01', to: '2026-03-31'},
    lines: [{name: 'Розетка', unit: 'шт', qty: 2, price: 1000}],
    photos: [],
    generatedAt: '2026-04-01T08:00:00.000Z',
  });

  // No line has a zone, so the rows aren't regrouped and delivery stays between the two materials.
  // The work billed at 0 drops out, leaving 2000 + 5000 + 2000 = 9000.
  it('bills the lines in their order and leaves the rest of the report alone', () => {
    const row = {unit: 'шт', qty: 2, price: 1000, amount: 2000};
    expect(
      applyReportLines(model, [usedCable, {...work, qty_billed: 0}, delivery, soldLamp]),
    ).toEqual({
      ...model,
      rows: [
        {...row, name: 'Кабель', section: 'material'},
        {name: 'Доставка', unit: 'усл', qty: 1, price: 5000, amount: 5000, section: 'work'},
        {...row, name: 'Лампа', section: 'material'},
      ],
      total: 9000,
    });
  });

  it('names no material that costs the customer nothing, but all work', () => {
    const free = {price_billed: 0};
    // A charge of 10 percent of the material counts as material here, so at a price of 0 it is
    // left off like the cable and the lamp.
    const share = extraLine('Закупка', 'усл', 1, 0, 10);
    const lines = [{...work, ...free}, {...usedCable, ...free}, {...soldLamp, ...free}, share];
    expect(applyReportLines(model, lines).rows.map(row => row.name)).toEqual(['Розетка']);
    expect(usedMaterials(lines, true).map(({price, amount}) => [price, amount])).toEqual([
      [null, null],
      [null, null],
    ]);
  });

  it('groups the work by zone, then come charges, which belong to none, and the material', () => {
    const inZone = (zone: string) => ({...work, zone});
    // A charge that has a room is grouped with that room's work instead of standing below with
    // delivery.
    const price = inRoom(extraLine('Кухня под ключ', 'усл', 1, 5000), 'Кухня');
    const inRooms = [inZone('Кухня'), work, inZone('Зал'), inZone('Кухня')];
    const lines = [delivery, usedCable, ...inRooms, price];
    // Rooms come in the order of their first line, and work without one goes last under its own
    // heading. Charges and material follow without a zone, although delivery and the cable were
    // given first.
    expect(applyReportLines(model, lines).rows.map(row => [row.name, row.zone])).toEqual([
      ['Розетка', 'Кухня'],
      ['Розетка', 'Кухня'],
      ['Кухня под ключ', 'Кухня'],
      ['Розетка', 'Зал'],
      ['Розетка', 'Без зоны'],
      ['Доставка', undefined],
      ['Кабель', undefined],
    ]);
  });

  it('has no headings where all that it bills is the price of the whole flat', () => {
    const flat = {...work, name: 'Квартира под ключ', zone: 'Без зоны'};
    // The second line is recorded work in a real room but billed at 0. It must not bring headings
    // back: zones are looked for among the rows that are billed, and the flat alone gives none.
    const {rows} = applyReportLines(model, [flat, {...work, zone: 'Зал', qty_billed: 0}]);
    expect(rows.map(row => [row.name, row.zone])).toEqual([['Квартира под ключ', undefined]]);
  });
});

describe('rows that read alike', () => {
  const socket = {name: 'Розетка', unit: 'шт', price: 220_00, section: 'material'} as const;
  const cable = {name: 'Кабель', unit: 'м', price: 33};

  // Section, zone, name, unit and price must all match for rows to join, and a joined row stands
  // where its first one stood, so 6 + 8 sockets come before the cable. Two half metres at 33 make
  // 16.5 each, rounded to 17, so 34 together; one metre would cost 33, and the rows stay apart.
  it.each([
    [
      'are one',
      [
        {...socket, qty: 6},
        {...cable, qty: 2},
        {...socket, qty: 8},
      ],
      [14, 2],
    ],
    ['stay apart in two rooms', ['Зал', 'Кухня'].map(zone => ({...cable, zone, qty: 2})), [2, 2]],
    [
      'stay apart at two prices',
      [180_00, 190_00].map(price => ({...socket, price, qty: 2})),
      [2, 2],
    ],
    [
      'stay apart where their sum would change',
      [0.5, 0.5].map(qty => ({...cable, qty})),
      [0.5, 0.5],
    ],
    ['are one without a price', [3, 4].map(qty => ({...cable, price: null, qty})), [7]],
  ])('%s', (_, rows, expected) => {
    const priced = rows.map(row => ({
      ...row,
      amount: row.price === null ? null : lineAmount(row.qty, row.price),
    }));
    const joined = joinAlike(priced);
    expect(joined.map(({qty}) => qty)).toEqual(expected);
    // Rows without a price count as 0. Whatever is joined, the sum that the customer adds up must
    // not move by a kopeck.
    const total = (all: typeof priced) => all.reduce((sum, {amount}) => sum + (amount ?? 0), 0);
    expect(total(joined)).toBe(total(priced));
  });
});

// The name depends on the size of the amount regardless of its sign, so a large discount isn't
// called rounding either.
it.each([
  [60_00, 'Округление'],
  [28_963_00, 'По договорённости'],
  [-5_000_00, 'По договорённости'],
])('a bill brought to its price by %i kopecks says so as «%s»', (sum, name) => {
  expect(billedRows([extraLine(FOR_ALL, 'усл', 1, sum)])).toMatchObject([{name, amount: sum}]);
});
