/*
 * Checks how written units are reduced to the units of works and compared. Spaces, case and
 * closing dots go before the aliases are looked up. `unitsAgree` compares the resulting keys, and
 * `countsAs` also lets pieces stand for one another.
 */
import {describe, expect, it, test} from 'vitest';
import {countsAs, normalizeUnit, unitsAgree} from './work-units';

describe('normalizeUnit', () => {
  test.each([
    ['п. м.', 'м'],
    ['Метров', 'м'],
    ['Кв.М.', 'м²'],
    ['М^2', 'м²'],
    ['шт.', 'шт'],
    ['К-т', 'компл'],
    ['чел. -ч', 'ч'],
    ['Т', 'точка'],
    [' точка ', 'точка'],
    ['ед. изм.', null],
    ['п/м', null],
    ['constructor', null],
    ['', null],
  ])('%s is %s', (written, unit) => {
    expect(normalizeUnit(written)).toBe(unit);
  });

  it('knows extra units only when asked for them', () => {
    for (const [written, unit] of [
      ['м3', 'м³'],
      ['кг', 'кг'],
      ['кило', 'кг'],
      ['День', 'смена'],
      ['чел.-смена', 'смена'],
    ] as const) {
      // Holds while `EXTRA_UNITS_ON` is false, since no option is passed here.
      expect(normalizeUnit(written)).toBeNull();
      expect(normalizeUnit(written, {extra: false})).toBeNull();
      expect(normalizeUnit(written, {extra: true})).toBe(unit);
    }
    expect(normalizeUnit('м2', {extra: true})).toBe('м²');
  });
});

// «квадратных метров» loses its space, is shortened to «кв.м» and then found among the aliases. A
// unit that nobody said, blank or null, contradicts none.
test.each([
  ['метров', 'м', true],
  ['Штук', 'шт.', true],
  ['квадратных метров', 'м²', true],
  ['кв. метра', 'м²', true],
  ['погонных метров', 'м', true],
  ['погонных метров', 'м²', false],
  ['м2', 'м²', true],
  ['упаковки', 'уп', true],
  ['Рулон.', 'рулон', true],
  ['рулон', 'бухта', false],
  ['шт', 'уп', false],
  [' ', 'м', true],
  [null, 'м', true],
])('«%s» and «%s» are one unit: %s', (said, unit, agree) => {
  expect(unitsAgree(said, unit)).toBe(agree);
});

// «мешка» is no known unit, so it counts as a piece and matches «шт» but not «кг». «пачки» is
// named, as a pack, and «грамм» is a measure though no work has it, so neither is a piece.
test.each([
  ['мешка', 'кг', false],
  ['мешка', 'шт', true],
  ['пачки', 'шт', false],
  ['грамм', 'шт', false],
  ['коробки', 'шт', false],
  ['пачки', 'уп', true],
  ['кг', 'шт', false],
  [null, 'кг', true],
])('two «%s» are two «%s»: %s', (said, counted, same) => {
  expect(countsAs(said, counted)).toBe(same);
});
