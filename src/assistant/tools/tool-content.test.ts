/*
 * Checks that a tool's answer fits the limit in characters, that the longest lists are cut first
 * and that the answer tells how many rows each lost. Where cutting lists can not help, an error
 * takes the answer's place, and errors are held to the same limit.
 */
import {expect, test} from 'vitest';
import {errorContent, toContent} from './tool-content';

const LIMIT = 29_500;
const TOO_MUCH = {error: 'Данных слишком много — сузьте период или выберите объект'};

/**
 * A row of 37 letters takes 40 characters in JSON with its quotes and comma. 1000 rows make 40
 * 000, and dropping 266 leaves 29 360, just under the limit.
 */
const rows = (count: number, letters = 37) => Array<string>(count).fill('я'.repeat(letters));

test('what fits in letters, if not in bytes, stays whole', () => {
  expect(toContent({a: rows(700)})).toBe(JSON.stringify({a: rows(700)}));
});

test.each<[string, unknown, Record<string, number>]>([
  ['one long list', {a: rows(1000)}, {a: 266}],
  ['the longer of two, however deep', {a: {b: rows(600)}, c: rows(200)}, {'a.b': 66}],
  ['two long lists alike', {a: rows(1000), b: rows(1000)}, {a: 633, b: 633}],
  ['the longest by its text', {a: rows(99, 1), b: rows(4, 9000)}, {b: 1}],
  ['the value itself', rows(1000), {list: 266}],
])('%s loses only what does not fit, and that is told', (_name, value, left) => {
  // Rows are dropped from a copy, so the caller's value must come out as it went in.
  const before = structuredClone(value);
  const text = toContent(value);
  expect(text.length).toBeLessThanOrEqual(LIMIT);
  expect(value).toEqual(before);

  const {truncated, left_out} = JSON.parse(text) as {truncated: string; left_out: object};
  expect(truncated).toBe('показана часть списков — сузьте период или выберите объект');
  expect(left_out).toEqual(left);
});

test.each([
  ['no list', {a: 'я'.repeat(30_000)}],
  ['a list of one', [{a: rows(1000)}]],
])('%s can not be cut', (_name, value) => {
  // A list keeps at least one row, and lists inside a list's rows are not looked for, so the
  // second value has nothing to lose.
  expect(toContent(value)).toBe(JSON.stringify(TOO_MUCH));
});

test('an error is cut by the length of its JSON text', () => {
  // Each quote takes two characters in JSON, so cutting the message to the limit is not enough:
  // the text around it has to be measured too.
  const content = errorContent('нет "поля"; '.repeat(20_000));
  expect(content.length).toBeLessThanOrEqual(LIMIT);
  expect((JSON.parse(content) as {error: string}).error).toMatch(/^(нет "поля"; ){1000}/);
});
