/*
 * Checks the text that documentText draws from a file, and the status it refuses with. The files
 * are built in memory as small ZIP archives, so each case shows the XML that matters.
 */
import {strToU8, zipSync} from 'fflate';
import {expect, test} from 'vitest';
import {documentText} from './document-text';

/**
 * Neither the name nor the type hints at a format, so the bytes alone have to tell it.
 */
const textOf = (bytes: Uint8Array) =>
  documentText({name: 'прайс', type: '', bytes: new Uint8Array(bytes)});
const packed = (path: string, xml: string) => zipSync({[path]: strToU8(xml)});

test('a row is a line, and an empty line follows each sheet', () => {
  const sheet = (name: string) =>
    `<table:table><table:table-row><table:table-cell><text:p>${name}</text:p></table:table-cell></table:table-row></table:table>`;
  const xml = `<office:spreadsheet>${sheet('Щит')}${sheet('Штроба')}</office:spreadsheet>`;
  expect(textOf(packed('content.xml', xml))).toBe('Щит\n\nШтроба');
});

/** Some kilobytes that would become half a gigabyte of text. */
const repeated = () => {
  // Each cell points at the one shared string: 500 characters in 100 cells of 10,000 rows make
  // 500,000,000.
  const cells = '<c t="s"><v>0</v></c>'.repeat(100);
  return zipSync({
    'xl/sharedStrings.xml': strToU8(`<sst><si><t>${'я'.repeat(500)}</t></si></sst>`),
    'xl/worksheets/sheet1.xml': strToU8(`<row>${cells}</row>`.repeat(10_000)),
  });
};

// Each file comes from a function, so it is built only when its own case runs.
test.each<[string, number, () => Uint8Array]>([
  ['an old binary workbook', 415, () => Uint8Array.of(0xd0, 0xcf, 0x11, 0xe0, 0, 0)],
  ['another archive', 415, () => packed('notes.txt', 'Щит')],
  ['a broken archive', 415, () => packed('content.xml', 'Щит').slice(0, 20)],
  ['a bomb', 413, () => zipSync({'content.xml': new Uint8Array(32_000_000)}, {level: 1})],
  ['a workbook that repeats itself', 413, repeated],
])('%s is refused with %i', (_name, status, bytes) => {
  expect(() => textOf(bytes())).toThrow(expect.objectContaining({status}) as Error);
});
