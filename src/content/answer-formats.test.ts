/*
 * Feeds the schemas for model answers with flawed input and checks what is read from it. A field
 * that can't be read gets a neutral value instead of failing the answer, and rubles are turned
 * into kopecks with a warning. The constants below are parts of answers that the cases spread and
 * override.
 */
import {expect, test} from 'vitest';
import type {z} from 'zod';
import {LLM_OUTPUT_SCHEMAS} from '#/server/formats/model-tasks';
import {PriceImportResultSchema} from '#/server/formats/price-import';

const sure = {unit: 'шт', confidence: 1};
/**
 * What a line gets when its unit and confidence are left out or unreadable.
 */
const unsure = {unit: '', confidence: 0};
const head = {transcript: '', warnings: []};
const receipt = {...head, supplier: null, doc_date: null, total: null};
const prices = {materials: [], norms: [], warnings: []};
const socket = {...sure, name: 'Розетка', work_match: 'socket', price: 60_000};
const dowel = {...sure, name: 'Дюбель', material_match: null, qty: 10, price: 200, amount: 2000};
const chase = {...sure, work_name: 'Штроба', work_match: null, qty: 3};
/**
 * A dictated line as it is read when no price was spoken.
 */
const chased = {...chase, price: 0, amount: 0, spoken_price: null};

test.each<[string, z.ZodType, object, object]>([
  [
    'price list',
    LLM_OUTPUT_SCHEMAS.price_import,
    {
      works: [
        {...socket, src: [1]},
        {name: 'Щит', price: 'договорная'},
      ],
      norms: [{work_name: 'Щит', material_name: 'Рейка', qty_per_unit: null}],
    },
    {
      ...prices,
      works: [
        {...socket, src: [1]},
        {...unsure, name: 'Щит', work_match: null, price: 0, src: []},
      ],
    },
  ],
  [
    'receipt',
    LLM_OUTPUT_SCHEMAS.receipt,
    {...receipt, doc_date: '10.03.2026', items: [dowel, {name: 'Клипса', price: '?', qty: null}]},
    {
      ...receipt,
      items: [
        dowel,
        {...unsure, name: 'Клипса', material_match: null, qty: 0, price: null, amount: 0},
      ],
    },
  ],
  [
    'dictated day',
    LLM_OUTPUT_SCHEMAS.voice_output,
    {...head, items: [chased, {work_name: 'Щит', confidence: 95}], buys: [{name: 'Клей'}]},
    {
      ...head,
      items: [chased, {...chased, ...unsure, work_name: 'Щит', qty: 0}],
      writeoffs: [],
      buys: [
        {
          ...{name: 'Клей', material_match: null, qty: null, unit: null},
          ...{who: 'self', due_date: null, note: null},
        },
      ],
    },
  ],
])('one bad line of a %s costs no other', (_, schema, answer, read) => {
  // The good line comes back unchanged. In the bad one 'договорная' becomes a price of 0, a
  // confidence of 95 is out of range and becomes 0, and the date 10.03.2026, not in ISO form,
  // becomes null. A norm without a quantity says nothing and is dropped.
  expect(schema.parse(answer)).toEqual(read);
});

test.each([{price: -3000}, {amount: -3000}, {price: '-30.00', amount: '-30.00'}])(
  'a discount on a line of its own, %j, is no material',
  discount => {
    const items = [dowel, {name: 'Скидка по карте', qty: 1, ...discount}];
    const read = LLM_OUTPUT_SCHEMAS.receipt.parse({...receipt, items});
    // The lists must be equally long to match, so this also proves that the discount line is gone.
    expect(read).toMatchObject({items: [{name: 'Дюбель'}]});
  },
);

// One telling amount converts the entire answer: beside 1250.9, the whole 60 000 becomes 6 000
// 000. '1 250.00' is a whole number, yet its two written decimals tell the same. 0.29 * 100 falls
// just short of 29 in floating point, so the result has to be rounded.
test.each<[string, z.ZodType, object, object]>([
  [
    'a price list',
    PriceImportResultSchema,
    {...prices, works: [{...socket, price: 1250.9}, socket]},
    {works: [{price: 125_090}, {price: 6_000_000}]},
  ],
  [
    'a price list with its prices in quotes',
    PriceImportResultSchema,
    {...prices, works: [{...socket, price: '1 250.00'}]},
    {works: [{price: 125_000}]},
  ],
  [
    'dictated prices',
    LLM_OUTPUT_SCHEMAS.voice_prices,
    {...head, prices: [{...sure, work_name: 'Щит', work_match: null, price: 83.45}]},
    {prices: [{price: 8345}]},
  ],
  [
    'a receipt, by its total',
    LLM_OUTPUT_SCHEMAS.receipt,
    {...receipt, total: 1234.5, items: [{...dowel, price: 83.45, amount: 834}]},
    {total: 123_450, items: [{price: 8345, amount: 83_400}]},
  ],
  [
    'a receipt, by the sum of a line',
    LLM_OUTPUT_SCHEMAS.voice_receipt,
    {...receipt, items: [{...dowel, price: 0.29, amount: 2.9}]},
    {items: [{price: 29, amount: 290}]},
  ],
  [
    'a dictated day',
    LLM_OUTPUT_SCHEMAS.voice_output,
    {...head, items: [{...chased, spoken_price: 500.5}]},
    {items: [{spoken_price: 50_050}]},
  ],
])('%s in rubles becomes one in kopecks, and says so', (_, schema, answer, read) => {
  const warnings = ['Проверьте цены: модель могла ошибиться в сто раз.'];
  const taken = schema.parse(answer);
  expect(taken).toMatchObject({...read, warnings});
  // A second reading must change nothing, or the prices would grow a hundredfold again.
  expect(schema.parse(taken)).toEqual(taken);
});

test('numbers in quotes are numbers', () => {
  // '35000' has no decimals and stays in kopecks. The fraction in the confidence doesn't count, as
  // it isn't money.
  const works = [{...socket, price: '35000', confidence: '0.9'}];
  const taken = LLM_OUTPUT_SCHEMAS.price_import.parse({...prices, works});
  expect(taken).toMatchObject({works: [{price: 35_000, confidence: 0.9}], warnings: []});
});

test('a price per unit may have parts of a kopeck', () => {
  // 10 000 / 3 gives 3333.33, so a fraction in a unit price is no sign of rubles. It is rounded,
  // and no warning is added.
  const third = {...dowel, qty: 3, price: 3333.33, amount: 10_000};
  expect(LLM_OUTPUT_SCHEMAS.receipt.parse({...receipt, total: 10_000, items: [third]})).toEqual({
    ...receipt,
    total: 10_000,
    items: [{...third, price: 3333}],
  });
});
