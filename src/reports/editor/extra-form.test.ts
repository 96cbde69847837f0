/*
 * Follows a charge from the choice in the list, through the typed form, to the report line that
 * `readExtra` makes of it. The forms come from `extraForm` or `discountForm` with some fields
 * typed over, as the user would do it. Sums are in kopecks in the lines and in rubles in the typed
 * text.
 */
import {describe, expect, it, test} from 'vitest';
import {visibleLines} from '#/domain';
import {choiceNote, discountForm, extraForm, formNote, readExtra, typedExtra} from './extra-form';
import type {ExtraChoice} from './extras';
import {setPriceText} from './line-card';

const trip: ExtraChoice = {
  name: 'Выезд',
  unit: 'выезд',
  mode: 'fixed',
  price: 500_50,
  percent: null,
  mine: true,
};
const supply: ExtraChoice = {
  ...trip,
  name: 'Доставка',
  unit: '',
  mode: 'percent_materials',
  price: null,
  percent: 12.5,
  mine: false,
};

describe('the form', () => {
  // 12.5 % of 1 000,01 ₽ is 125,00 ₽ once rounded to the kopeck, hence '125'. A share of nothing
  // leaves the price empty instead of proposing a zero, and an empty unit becomes «усл».
  test.each<[string, ExtraChoice | null, number, string[], string | null]>([
    ['of an own line', trip, 0, ['Выезд', 'выезд', '1', '500,5'], null],
    ['of a new line', null, 0, ['', 'усл', '1', ''], null],
    [
      'of a share of the material',
      supply,
      1_000_01,
      ['Доставка', 'усл', '1', '125'],
      '12,5 % от материалов в отчёте (1 000,01 ₽)',
    ],
    [
      'of a share of nothing',
      supply,
      0,
      ['Доставка', 'усл', '1', ''],
      'Материалов в отчёте нет - укажите сумму',
    ],
  ])('%s', (_, choice, materials, fields, note) => {
    const {name, unit, qty, price, ...form} = extraForm(choice, materials);
    expect([name, unit, qty, price]).toEqual(fields);
    expect(form.note?.replaceAll('\u00a0', ' ') ?? null).toBe(note);
  });

  it('is of a line whose list says where it comes from', () => {
    // A percent is told before the origin is looked at; a fixed proposal of the app has neither to
    // tell.
    expect([trip, supply, {...trip, mine: false}].map(choiceNote)).toEqual([
      'ваша строка',
      '12,5\u00a0% от материалов в отчёте',
      null,
    ]);
  });
});

test('a discount is taken off, with a minus or without', () => {
  const form = discountForm();
  const ownLine = {...extraForm(null, 0), name: 'скидка другу'};
  // Three ways to be a discount: the flag with its usual name, the flag under another name, and
  // only a name that begins with the word.
  for (const discount of [form, {...form, name: 'Другу'}, ownLine]) {
    // The name alone is nothing to lose, and without a price there is no line yet.
    expect([typedExtra(discount), readExtra(discount)]).toEqual([null, null]);
    expect(formNote(discount)).toBe('Сумма вычтется из отчёта.');
    for (const price of ['1000', '-1000']) {
      // The sign is forced by `-Math.abs`, so a typed minus doesn't turn the discount back into a
      // charge.
      const line = readExtra({...discount, price})!;
      expect(line).toMatchObject({name: discount.name, qty_billed: 1, price_billed: -1000_00});
      // A price typed later on the card of the line has to keep the minus too.
      expect(setPriceText(line, '500')).toMatchObject({price_billed: -500_00});
    }
  }
  // 12.5 % of 1 000 ₽ fills in 125 ₽, but a discount drops the share, and the line keeps its own
  // negative price.
  const share = readExtra({...extraForm(supply, 1_000_00), name: 'Скидка 12,5 %'})!;
  expect(visibleLines([share], true)).toMatchObject([{price_billed: -125_00}]);
});

// Quantities are rounded to thousandths before they are checked: 1,2345 becomes 1.235, while
// 0,0004 becomes 0 and gives no line. A price of '0' is valid and an empty one isn't. The last
// pair can be read, but its product is too large for a sum.
test.each<[Partial<ReturnType<typeof extraForm>>, object | null]>([
  [{name: ' Выезд '}, {name: 'Выезд', unit: 'усл', qty_billed: 1, price_billed: 5_00}],
  [
    {qty: '1,2345', price: '-5'},
    {qty_billed: 1.235, price_billed: -5_00},
  ],
  [{price: '0'}, {price_billed: 0}],
  [{name: ' '}, null],
  [{unit: ''}, null],
  [{qty: '0,0004'}, null],
  [{price: ''}, null],
  [{qty: '99999999999999', price: '99999999999'}, null],
])('a form with %o', (typed, line) => {
  const form = {...extraForm(null, 0), name: 'Выезд', price: '5', ...typed};
  expect(readExtra(form)).toEqual(line && expect.objectContaining({...line, kind: 'extra'}));
});

// An undefined `room` leaves the choice to the name, while null is a choice of none. `roomOf`
// doesn't look at the discount, so that case rests on `inRoom`.
test.each<[string, Partial<ReturnType<typeof extraForm>>, string | undefined]>([
  ['that its name means', {}, 'Спальня'],
  ['that was chosen', {room: 'Зал'}, 'Зал'],
  ['none where that was chosen', {room: null}, undefined],
  ['none for a discount', {isDiscount: true}, undefined],
])('an own line is for the room: %s', (_, typed, room) => {
  const form = {...extraForm(null, 0), name: 'Спальня под ключ', price: '50000', ...typed};
  expect(readExtra(form, ['Зал', 'Спальня'])?.zone).toBe(room);
});
