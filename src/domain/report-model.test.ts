/*
 * Covers the way from raw ledger rows to a finished customer report: zone notes are cleaned and
 * compared, equal rows are added up and priced, and the model is then split into sections and
 * zones or told as a short text. Zones are matched by keys rather than by their text, so differing
 * spellings of a room end up under one heading. Prices and amounts are whole kopecks and become
 * roubles only in the text. Quantities are fractional, so sums are expected to be rounded before
 * they are compared or priced.
 */
import {describe, expect, it, test} from 'vitest';
import {
  aggregateCustomerMaterials,
  aggregateReportRows,
  buildReportModel,
  customerText,
  customerZone,
  reportSections,
  reportZones,
  roomKey,
  zoneKey,
} from './report-model';
import type {ReportModelInput, ReportRow} from './report-model';

/**
 * Stands between digit groups and before the rouble sign in the expected text; written as an
 * escape because it looks just like an ordinary space.
 */
const NBSP = '\u00a0';

function socket(zone: string | null, qty = 1, price = 35000) {
  return {name: 'Розетка', unit: 'шт', qty, price, zone};
}

/**
 * The quantity is 1, so price and amount are the same number and subtotals can be read off the
 * arguments.
 */
function billed(name: string, amount: number, more: Partial<ReportRow> = {}): ReportRow {
  return {name, unit: 'шт', qty: 1, price: amount, amount, ...more};
}

// Case, outer and repeated spaces, a closing mark and ё don't count, and ordinal endings are
// brought to one form. An ending must be a word of its own: in «3 йод» the й starts a noun and
// stays. A blank zone has no key, the same as null.
test.each([
  ['2 Этаж.', '2 этаж'],
  ['  2\u00a0 этаж ', '2 этаж'],
  ['2-ой этаж', '2-й этаж'],
  ['2 ЫЙ этаж', '2-й этаж'],
  ['Подъезд 3й', 'подъезд 3-й'],
  ['3 йод', '3 йод'],
  ['Счётная!', 'счетная'],
  [' ', null],
  [null, null],
])('the zone %j has the key %j', (zone, key) => {
  expect(zoneKey(zone)).toBe(key);
});

// Looser than zoneKey: numerals in words, word order and common short forms are evened out too.
// The false pairs set the limits. A number stays with its noun, so swapping 2 and 3 between
// «Кабинет» and «этаж» gives another room; a minus sign counts; and a word that merely begins like
// a numeral, as «Пятно» does, is no number.
test.each([
  ['4 группа', '4-я группа', true],
  ['4 группа', 'Четвёртая группа.', true],
  ['4 группа', 'группа 4я', true],
  ['2-й этаж', 'Этаж 2', true],
  ['Третье крыло', '3-е крыло', true],
  ['Двенадцатый кабинет', 'Кабинет 12', true],
  ['Спальня четвёртой группы', 'Спальня 4 группы', true],
  ['Ванная', 'ванная комната', true],
  ['Ванная', 'ванна', true],
  ['С/у 2', 'Сан. узел 2', true],
  ['Столовая', 'Столярка', false],
  ['Комната 2', 'Вторая комната', true],
  ['Комната 2', '2 этаж', false],
  ['Комната 2 этаж', '2 этаж', false],
  ['4 группа', '5 группа', false],
  ['4 группа', 'Спальня 4 группы', false],
  ['-1 этаж', '1 этаж', false],
  ['Кабинет 2, этаж 3', 'Кабинет 3, этаж 2', false],
  ['Пятно', '5', false],
  ['Кухня', null, false],
])('the zones %j and %j are one room: %j', (zone, other, isSame) => {
  // Compares the two keys with each other and not with a fixed text, so the form of the key may
  // change as long as equal rooms stay equal.
  expect(roomKey(zone) === roomKey(other)).toBe(isSame);
});

// A crew prefix is cut off only with its colon, even when the crew's name has quotes inside
// quotes. A crew with no room after it, or the bare word, leaves no zone; other notes that begin
// with the same word are kept whole.
test.each([
  ['Бригада «Север»: Кухня', 'Кухня'],
  [' БРИГАДА : Кухня', 'Кухня'],
  ['Бригада «ООО «Север»»: Кухня', 'Кухня'],
  ['Бригада «Север»:', null],
  ['Бригада', null],
  ['Бригада сантехников', 'Бригада сантехников'],
  ['Бригада «Север» Кухня', 'Бригада «Север» Кухня'],
  [' ', null],
  [null, null],
])('the customer reads the note %j as the zone %j', (note, zone) => {
  expect(customerZone(note)).toBe(zone);
});

describe('aggregateReportRows', () => {
  // In floating point 1.1 + 2.2 is 3.3000000000000003, which toEqual would not take for 3.3. Then
  // 3.3 × 95 = 313.5 becomes 314. The row at 96 stays separate, since price is part of what makes
  // rows equal.
  it('adds up equal rows and rounds the sum before it is priced', () => {
    const cable = {name: 'Кабель ВВГ 3х2,5', unit: 'м', price: 95};
    expect(
      aggregateReportRows([
        {...cable, qty: 1.1},
        {...cable, qty: 5, price: 96},
        {...cable, qty: 2.2},
      ]),
    ).toEqual([
      {...cable, qty: 3.3, amount: 314},
      {...cable, qty: 5, price: 96, amount: 480},
    ]);
  });

  it('splits by zones under their usual spelling, rows without one last', () => {
    const rows = [
      socket(null),
      socket('Зал'),
      socket('КУХНЯ'),
      socket('Бригада «Север»: Кухня'),
      socket('зал', 2),
      socket('Кухня'),
    ];
    // «Зал» adds 1 + 2, and the kitchen adds three rows, one of them behind a crew prefix. The row
    // without a zone was given first but still comes last.
    expect(aggregateReportRows(rows).map(row => [row.zone, row.qty, row.amount])).toEqual([
      ['Зал', 3, 105000],
      ['Кухня', 3, 105000],
      ['Без зоны', 1, 35000],
    ]);
    // With zones turned off all six rows become one, 7 × 35000 = 245000.
    expect(aggregateReportRows(rows, {zones: false})).toEqual([
      {name: 'Розетка', unit: 'шт', qty: 7, price: 35000, amount: 245000},
    ]);
  });

  it('titles a zone by the spelling that was the most frequent first', () => {
    // Both spellings of the kitchen occur twice, but the capitalised one gets to two first. The
    // kitchen also stays ahead of «Зал», so zones follow their first appearance and not the
    // alphabet.
    const spelled = ['кухня', 'Кухня', 'Кухня', 'кухня', 'Зал'].map(zone => socket(zone));
    expect(aggregateReportRows(spelled).map(row => row.zone)).toEqual(['Кухня', 'Зал']);
    // A lone lower-case spelling still gets a capital letter in the title.
    const small = aggregateReportRows([socket('кухня')], {zones: true});
    expect(small.map(row => row.zone)).toEqual(['Кухня']);
  });

  it('does not split for a single zone, unless that is asked for', () => {
    // The first two are one zone despite case and the full stop. A row without a zone doesn't
    // count as a second one, so by default all three are added up as 3 × 35000.
    const rows = [socket('Кухня'), socket('кухня.'), socket(null)];
    const [row, ...others] = aggregateReportRows(rows);
    expect(row).toEqual({name: 'Розетка', unit: 'шт', qty: 3, price: 35000, amount: 105000});
    expect(others).toEqual([]);
    const named = aggregateReportRows(rows, {zones: true}).map(({zone, qty}) => [zone, qty]);
    expect(named).toEqual([
      ['Кухня', 2],
      ['Без зоны', 1],
    ]);
    // Asking for zones has no effect when no row has one. The key itself must be absent, which
    // toEqual wouldn't notice if it were merely undefined.
    expect(aggregateReportRows([socket(null)], {zones: true})[0]).not.toHaveProperty('zone');
  });
});

// 0.1 + 0.2 must come out as exactly 0.3, and the note of the first row survives joining one that
// has none. The glue, 5 - 5, is dropped.
test('customer material is added up, and what comes to nothing is left out', () => {
  expect(
    aggregateCustomerMaterials([
      {name: 'Плитка', unit: 'м²', qty: 0.1, note: 'серая'},
      {name: 'Клей', unit: 'кг', qty: 5},
      {name: 'Плитка', unit: 'м²', qty: 0.2},
      {name: 'Клей', unit: 'кг', qty: -5},
    ]),
  ).toEqual([{name: 'Плитка', unit: 'м²', qty: 0.3, note: 'серая'}]);
});

describe('the finished report', () => {
  const input: ReportModelInput = {
    performer: {name: 'Иван', phone: null},
    customer: {name: 'Пётр', phone: '+7 900 000-00-00'},
    foreman: {name: '', phone: null},
    object: {name: 'Дача', address: null},
    period: {from: '2026-03-01', to: '2026-03-31'},
    lines: [socket('Кухня', 2), socket('Зал')],
    photos: ['a.jpg'],
    generatedAt: '2026-04-01T08:00:00.000Z',
  };

  it('holds the rows, their total and what the caller passed', () => {
    // Lines and generatedAt are taken out because the model holds them in another form, as rows
    // and as generated_at. Everything else must pass through as it is.
    const {lines, generatedAt, ...passed} = input;
    expect(buildReportModel(input)).toEqual({
      ...passed,
      rows: aggregateReportRows(lines),
      total: 105000,
      intro: null,
      generated_at: generatedAt,
      customer_materials: [],
    });
  });

  it('is told in a few lines', () => {
    const model = buildReportModel(input);
    const heading = 'Дача, 01.03.2026 - 31.03.2026';
    // These rows carry no section and are counted as work: 105000 kopecks read as 1 050 roubles.
    expect(customerText(model)).toBe(
      `${heading}\nРаботы: 1${NBSP}050${NBSP}₽\nИтого: 1${NBSP}050${NBSP}₽`,
    );
    // A section with no rows gets no line, but the total is stated even at 0.
    expect(customerText({...model, rows: [], total: 0})).toBe(`${heading}\nИтого: 0${NBSP}₽`);

    const rows = [
      billed('Розетка', 50000, {section: 'work'}),
      billed('Кабель', 9550, {section: 'material'}),
    ];
    expect(customerText({...model, rows, total: 59550})).toBe(
      `${heading}\nРаботы: 500${NBSP}₽\nМатериал: 95,50${NBSP}₽\nИтого: 595,50${NBSP}₽`,
    );
    const total = `${heading}\nРаботы: 1${NBSP}050${NBSP}₽\nИтого: 1${NBSP}050${NBSP}₽`;
    // A small payment isn't mentioned at all. 800 of 1 050 roubles leaves 250 to pay, and an
    // overpayment leaves 0 rather than a negative sum.
    expect([99_99, 800_00, 2_000_00].map(paid => customerText(model, paid))).toEqual([
      total,
      `${total}\nУже оплачено: 800${NBSP}₽, к оплате 250${NBSP}₽`,
      `${total}\nУже оплачено: 2${NBSP}000${NBSP}₽, к оплате 0${NBSP}₽`,
    ]);
  });
});

test('sections stand only in a report with material, zones only in one with zones', () => {
  const kitchen = billed('Розетка', 500, {section: 'work', zone: 'Кухня'});
  const hall = billed('Розетка', 300, {section: 'work', zone: 'Зал'});
  const delivery = billed('Доставка', 100, {section: 'work'});
  const cable = billed('Кабель', 70, {section: 'material'});

  // Work alone needs no section headings, while material gets its own even when it stands alone.
  expect(reportSections([kitchen, delivery])).toBeNull();
  expect(reportSections([cable])).toEqual([{title: 'Материалы', rows: [cable], subtotal: 70}]);
  // Work comes first although the cable was given first.
  expect(reportSections([cable, kitchen, hall])).toEqual([
    {title: 'Работы', rows: [kitchen, hall], subtotal: 800},
    {title: 'Материалы', rows: [cable], subtotal: 70},
  ]);

  expect(reportZones([delivery, cable])).toBeNull();
  // Material is skipped, and delivery moves to the end under the heading for rows without a zone.
  // The repeated kitchen row is kept twice, 500 + 500 = 1000: this step groups rows and doesn't
  // add them up.
  expect(reportZones([delivery, kitchen, cable, hall, kitchen])).toEqual([
    {title: 'Кухня', rows: [kitchen, kitchen], subtotal: 1000},
    {title: 'Зал', rows: [hall], subtotal: 300},
    {title: 'Без зоны', rows: [delivery], subtotal: 100},
  ]);
  // The two spellings differ in word order yet are one room, titled as it was first written, with
  // 300 + 300 = 600.
  const [second, ownPrice] = ['Комната 2', '2 комната'].map(zone => ({...hall, zone}));
  expect(reportZones([second!, ownPrice!])).toMatchObject([{title: 'Комната 2', subtotal: 600}]);
});
