/*
 * These cases pin the path of a rate through the form: a stored rate becomes a draft of a mode and
 * a text, the text is read back into hundredths, and the result is compared with what is stored.
 * Most run on one cable rate with overrides, half of 9000 kopecks, so the expected numbers can be
 * worked out by hand. The rest cover the previews, the edits of all rows at once and the choice
 * between crew and object rates.
 */
import {expect, it, test} from 'vitest';
import type {Rate} from '#/server/formats/team/crews';
import type {DraftMode} from './rate-drafts';
import {
  allInherit,
  allShare,
  basePriceLine,
  brigadePrice,
  changedCount,
  changedRates,
  isObjectMode,
  parseShare,
  parseSum,
  ratePreview,
  toDraft,
  withMode,
} from './rate-drafts';

/** Half of 90 ₽, as for the whole crew. */
function rate(own: Partial<Rate> = {}): Rate {
  return {
    work_type_id: 'cable',
    name: 'Кабель',
    unit: 'м',
    owner_price: 9000,
    objects: [],
    mode: 'share',
    value: 5000,
    brigade_price: 4500,
    updated_at: null,
    ...own,
  };
}

/**
 * Its work type is the one that rate() has, so changedRates finds the stored rate for it.
 */
const draft = (mode: DraftMode, text = '') => ({work_type_id: 'cable', mode, text});
/**
 * Formatted sums are compared with ordinary spaces.
 */
const plain = (text: string) => text.replaceAll('\u00a0', ' ');

// A percent sign is accepted in a share only, and a ruble sign in a sum only. A third decimal is
// refused by both, not rounded, and 9999999,99 is the largest sum that passes.
test.each([
  ['55,5', 5550, 5550],
  ['55.55', 5555, 5555],
  ['0,05', 5, 5],
  ['100', 10_000, 10_000],
  ['100,01', null, 10_001],
  ['7 %', 700, null],
  ['12\u00a0345,6 ₽', null, 1_234_560],
  ['9999999,99', null, 999_999_999],
  ['10000000', null, null],
  ['55,555', null, null],
  ['-1', null, null],
  ['5,', null, null],
  ['', null, null],
])('«%s» is the share %s and the sum %s', (text, share, sum) => {
  expect([parseShare(text), parseSum(text)]).toEqual([share, sum]);
});

// Half of 3 kopecks is 1.5 and rounds up to 2, while 33.33 % of 1000 is 333.3 and rounds down to
// 333. A fixed sum needs no base price.
test.each<[DraftMode, number, number | null, number | null]>([
  ['share', 5000, 3, 2],
  ['share', 3333, 1000, 333],
  ['share', 5000, null, null],
  ['share', 5000, -100, null],
  ['fixed', 700, null, 700],
  ['none', 0, 1000, null],
  ['inherit', 0, 1000, null],
])('%s %i of a price of %s gives the crew %s', (mode, value, base, price) => {
  expect(brigadePrice(mode, value, base)).toBe(price);
});

// 60 % of 9000 is 5400 kopecks, but base_price wins over owner_price where both are there, which
// gives 6000. The last row has a default share without its number, so it reads as 0 %.
test.each<[DraftMode, string, Partial<Rate>, string]>([
  ['share', '60', {}, 'бригаде 54 ₽'],
  ['share', '60', {base_price: 10_000}, 'бригаде 60 ₽'],
  ['share', '60', {owner_price: null}, 'бригада цену не видит'],
  ['share', '', {}, 'укажите число'],
  ['fixed', '1500,5', {}, 'бригаде 1 500,50 ₽'],
  ['none', '', {}, 'бригада цену не видит'],
  ['inherit', '', {}, 'как у бригады: без цены'],
  ['inherit', '', {default_mode: 'fixed', default_value: 700}, 'как у бригады: 7 ₽'],
  ['inherit', '', {default_mode: 'share', default_value: 5550}, 'как у бригады: 55,5 % = 49,95 ₽'],
  ['inherit', '', {default_mode: 'share', owner_price: null}, 'как у бригады: 0 %'],
])('a row of %s «%s» over %j says «%s»', (mode, text, own, preview) => {
  expect(plain(ratePreview(draft(mode, text), rate(own)))).toBe(preview);
});

// A base price of zero is a price that is set; null alone falls back to the 9000 of owner_price.
test.each<[Partial<Rate>, string]>([
  [{owner_price: null}, 'ваша цена не задана'],
  [{base_price: 0, base_source: 'object'}, 'ваша цена 0 ₽ · на объекте'],
  [{base_price: null, base_source: 'work_type'}, 'ваша цена 90 ₽ · вида работ'],
])("the owner's price of %j reads «%s»", (own, line) => {
  expect(plain(basePriceLine(rate(own)))).toBe(line);
});

// Opening a form and saving it untouched must send nothing, so the text made from a value has to
// parse back to that same value. The last row holds a share of its own, yet opens as inherited
// because its source isn't the object.
test.each<[Partial<Rate>, boolean, DraftMode, string]>([
  [{value: 5550}, false, 'share', '55,5'],
  [{mode: 'fixed', value: 150_000, source: 'object'}, true, 'fixed', '1500'],
  [{mode: 'none', value: 0}, false, 'none', ''],
  [{source: 'brigade'}, true, 'inherit', ''],
])('%j (on an object: %s) opens unchanged as %s «%s»', (own, objectMode, mode, text) => {
  expect(toDraft(rate(own), objectMode)).toEqual(draft(mode, text));
  expect(changedRates([rate(own)], [draft(mode, text)], objectMode)).toEqual([]);
});

// «50,00» equals the stored 5000 and is no change, while a fixed «50» has the same number in
// another mode and is one. Half typed over an inherited half is saved too, since the object then
// gets a rate of its own.
test.each<[Rate['source'], DraftMode, string, number | null]>([
  [undefined, 'share', '50,00', null],
  [undefined, 'share', '60', 6000],
  [undefined, 'fixed', '50', 5000],
  [undefined, 'none', '', 0],
  ['brigade', 'share', '50', 5000],
  ['object', 'share', '50', null],
  ['object', 'inherit', '', 0],
])('over half from the source %s, %s «%s» is saved as %s', (source, mode, text, value) => {
  expect(changedRates([rate({source})], [draft(mode, text)], source !== undefined)).toEqual(
    value === null ? [] : [{work_type_id: 'cable', mode, value}],
  );
});

// The first row is valid and changed, but the bad second row stops the whole save. The count gives
// null where the save throws.
test.each<[DraftMode, string]>([
  ['share', 'Доля - число от 0 до 100 %, до сотых'],
  ['fixed', 'Сумма в рублях, до копеек'],
])('a %s that is no number saves nothing', (mode, refusal) => {
  const drafts = [draft('share', '60'), draft(mode, 'много')];
  expect(() => changedRates([rate()], drafts)).toThrow(refusal);
  expect(changedCount([rate()], drafts, false)).toBeNull();
});

it('sets all rows at once, or none', () => {
  const drafts = [draft('fixed', '7'), draft('none')];
  expect(allShare(drafts, 60)).toEqual([draft('share', '60'), draft('share', '60')]);
  expect(allShare(drafts, '55.50 %')[0]).toEqual(draft('share', '55,5'));
  expect(allInherit(drafts)).toEqual([draft('inherit'), draft('inherit')]);
  // The text «150» fails in parseShare and the number 150 in the range check. NaN fails there as
  // well, because no comparison with it holds.
  for (const percent of ['много', '150', 150, -1, NaN]) {
    expect(() => allShare(drafts, percent)).toThrow('Свой процент - число от 0 до 100');
  }
});

it('keeps the number between a share and a sum only', () => {
  expect(withMode(draft('share', '50'), 'fixed')).toEqual(draft('fixed', '50'));
  expect(withMode(draft('share', '50'), 'none')).toEqual(draft('none'));
});

// A null source still counts as rates by object; one undefined source among them is enough to say
// no.
test.each<[Rate['source'][], string | undefined, boolean]>([
  [[null, 'object'], 'house', true],
  [[], 'house', true],
  [['object', undefined], 'house', false],
  [['brigade'], undefined, false],
])('rates from %j, asked for %s, are those of an object: %s', (sources, object, objectMode) => {
  const rates = sources.map(source => rate({source}));
  expect(isObjectMode(rates, object)).toBe(objectMode);
});
