/*
 * Builds receipt codes from one valid set of pairs, changing or adding a few at a time, and checks
 * what is read or that the whole code is refused.
 */
import {expect, test} from 'vitest';
import {parseFiscalQr} from './fiscal-qr';

/**
 * `fp` stands last, so a changed value can carry further pairs behind it, such as a second `fp`.
 */
const pairs = {t: '20240315T1430', s: '1234.50', fn: '0071', i: '0042', fp: '0123'};
const code = (changed: Partial<Record<string, string>> = {}) =>
  Object.entries({...pairs, ...changed})
    .map(([key, value]) => `${key}=${value}`)
    .join('&');

test('a receipt code gives its date, sum and numbers with their leading zeros', () => {
  expect(parseFiscalQr(` ${code({n: '1'})}\n`)).toEqual({
    raw: code({n: '1'}),
    docDate: '2024-03-15',
    total: 123450,
    fn: '0071',
    fd: '0042',
    fp: '0123',
    isReturn: false,
  });
  expect(parseFiscalQr(code({n: '2'}))).toMatchObject({isReturn: true});
});

// Kopecks are padded to two digits, so 1234.5 gives 123450. A value ends at a second "=", and of a
// repeated key the later one counts.
test.each([
  [{t: '20240315T143005'}, {docDate: '2024-03-15'}],
  [{s: '12'}, {total: 1200}],
  [{s: '0.07'}, {total: 7}],
  [{s: '1234.5'}, {total: 123450}],
  [{i: '12=34'}, {fd: '12'}],
  [{fp: '1&fp=2'}, {fp: '2'}],
  [{fp: '1&=9&junk'}, {fp: '1'}],
])('%j is accepted', (changed, result) => {
  expect(parseFiscalQr(code(changed))).toMatchObject(result);
});

// The long sum exceeds the safe integers once in kopecks; the empty second `fp` replaces the good
// one.
test.each([
  {t: '20240230T1430'},
  {t: '20240315'},
  {t: '20240315T14'},
  {s: '1234,50'},
  {s: '1234.505'},
  {s: '-5'},
  {s: '99999999999999999'},
  {fn: ''},
  {i: '12a'},
  {fp: '1&fp='},
])('%j is not a receipt', changed => {
  expect(parseFiscalQr(code(changed))).toBeNull();
});

test('keys are taken exactly and none may be missing', () => {
  expect(parseFiscalQr('fn=1')).toBeNull();
  expect(parseFiscalQr(code().replace('t=', 'T='))).toBeNull();
});

test('a code is at most 300 characters long', () => {
  // The unknown key `x` is ignored, so length alone decides, measured after trimming.
  const padded = (length: number) => `${code()}&x=`.padEnd(length, '1');
  expect(parseFiscalQr(`  ${padded(300)}  `)).not.toBeNull();
  expect(parseFiscalQr(padded(301))).toBeNull();
});
