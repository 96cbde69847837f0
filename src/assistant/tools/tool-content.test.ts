import {expect, test} from 'vitest';
import {errorContent, toContent} from './tool-content';

const truncated = 'показана часть списков — сузьте период или выберите объект';
const TOO_MUCH = {error: 'Данных слишком много — сузьте период или выберите объект'};

const rows = (count: number, letters = 37) => Array<string>(count).fill('я'.repeat(letters));

test.each([
  ['what fits in letters, if not in bytes', {a: rows(700)}, {a: rows(700)}],
  ['one long list', {a: rows(1000)}, {truncated, data: {a: rows(500)}}],
  [
    'the first of two equal lists, wherever it lies',
    {a: {b: rows(401)}, c: rows(401)},
    {truncated, data: {a: {b: rows(201)}, c: rows(401)}},
  ],
  [
    'the longest by its text',
    {a: rows(99, 1), b: rows(2, 15_000)},
    {truncated, data: {a: rows(99, 1), b: rows(1, 15_000)}},
  ],
  ['a half that fits only without the wrapper', rows(1474), {truncated, data: rows(369)}],
  ['no list', {a: 'я'.repeat(30_000)}, TOO_MUCH],
  ['a list of one', [{a: rows(1000)}], TOO_MUCH],
])('%s', (_name, value, expected) => {
  const before = structuredClone(value);
  expect(toContent(value)).toBe(JSON.stringify(expected));
  expect(value).toEqual(before);
});

test('an error is cut by the length of its JSON text', () => {
  const content = errorContent('нет "поля"; '.repeat(20_000));
  expect(content.length).toBeLessThanOrEqual(29_500);
  expect((JSON.parse(content) as {error: string}).error).toMatch(/^(нет "поля"; ){1000}/);
});
