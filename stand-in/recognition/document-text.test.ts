import {strToU8, zipSync} from 'fflate';
import {expect, test} from 'vitest';
import {XlsxPackage} from '#/reports/documents/workbook/xlsx-package';
import {documentText} from './document-text';

const textOf = (bytes: Uint8Array) =>
  documentText({name: 'прайс', type: '', bytes: new Uint8Array(bytes)});
const packed = (path: string, xml: string) => zipSync({[path]: strToU8(xml)});
const sheet = (name: string, price: number) => ({
  name,
  columns: [{width: 9}, {width: 9}],
  rows: [[], [{value: name}, {value: price}]],
});
const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
const cell = (text: string) => `<w:tc>${paragraph(text)}</w:tc>`;

test.each<[string, Uint8Array, string]>([
  ['UTF-8', strToU8('Щит;900'), 'Щит;900'],
  ['Windows-1251', Uint8Array.of(0xd9, 0xe8, 0xf2, 0x3b, 0x39), 'Щит;9'],
  [
    'a workbook of two sheets',
    XlsxPackage({kind: 'price', sheets: [sheet('Щит', 900), sheet('Штроба', 90.5)]}),
    'Щит\t900\n\nШтроба\t90.5',
  ],
  [
    'a text document with a table',
    packed('word/document.xml', `${paragraph('А &amp; Б')}<w:tr>${cell('Щит')}${cell('9')}</w:tr>`),
    'А & Б\nЩит\t9',
  ],
])('%s is read', (_name, bytes, text) => {
  expect(textOf(bytes)).toBe(text);
});

/** Some kilobytes that would become half a gigabyte of text. */
const repeated = () => {
  const cells = '<c t="s"><v>0</v></c>'.repeat(100);
  return zipSync({
    'xl/sharedStrings.xml': strToU8(`<sst><si><t>${'я'.repeat(500)}</t></si></sst>`),
    'xl/worksheets/sheet1.xml': strToU8(`<row>${cells}</row>`.repeat(10_000)),
  });
};

test.each<[string, number, () => Uint8Array]>([
  ['an old binary workbook', 415, () => Uint8Array.of(0xd0, 0xcf, 0x11, 0xe0, 0, 0)],
  ['another archive', 415, () => packed('notes.txt', 'Щит')],
  ['a broken archive', 415, () => packed('content.xml', 'Щит').slice(0, 20)],
  ['a bomb', 413, () => zipSync({'content.xml': new Uint8Array(32_000_000)}, {level: 1})],
  ['a workbook that repeats itself', 413, repeated],
])('%s is refused with %i', (_name, status, bytes) => {
  expect(() => textOf(bytes())).toThrow(expect.objectContaining({status}) as Error);
});
