/*
 * Builds small files in memory and compares what `documentTables` reads from them with the
 * expected lines. The helpers write just enough markup for a workbook, an OpenDocument sheet or a
 * text document, and `packed` zips a single part, so the bytes take the archive path. The expected
 * value is one array for each table, with tabs between the cells, so a lost empty cell would show
 * as a missing tab.
 */
import {strToU8, zipSync} from 'fflate';
import {expect, test} from 'vitest';
import {XlsxPackage} from '#/reports/documents/workbook/xlsx-package';
import {documentTables} from './document-tables';

const packed = (path: string, xml: string) => zipSync({[path]: strToU8(xml)});
/**
 * The empty first row must vanish, while the null between name and price must keep its column,
 * hence two tabs before 900.
 */
const sheet = (title: string, name: string, price: number) => ({
  name: title,
  columns: [{width: 9}, {width: 9}, {width: 9}],
  rows: [[], [{value: name}, {value: null}, {value: price}]],
});

const wordText = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
/**
 * A cell over two columns is followed by one empty cell, which puts the 9 after «Щит» behind two
 * tabs.
 */
const wordCell = (text: string, columns = 1) =>
  `<w:tc><w:tcPr><w:gridSpan w:val="${columns}"/></w:tcPr>${wordText(text)}</w:tc>`;

const cell = (text: string, attributes = '') =>
  `<table:table-cell ${attributes}><text:p>${text}</text:p></table:table-cell>`;
const row = (...cells: string[]) =>
  `<table:table-row table:style-name="r">${cells.join('')}</table:table-row>`;
const times = (count: number) => `table:number-columns-repeated="${count}"`;
const empty = (count: number) => `<table:table-cell ${times(count)}/>`;
const openSheet = (name: string, ...rows: string[]) =>
  `<table:table table:style-name="t" table:name="${name}">${rows.join('')}</table:table>`;

// The Windows-1251 bytes are not valid UTF-8, which is what sends them to the fallback: 0xd9
// becomes 0x429, «Щ». In the OpenDocument case, the merged cell and its three covered ones fill
// four columns, so «итог» comes after four tabs. The 16,000 empty cells are capped and then
// trimmed off the end, and the row repeated a million times is read once and dropped as blank.
test.each<[string, Uint8Array, string[][]]>([
  ['UTF-8', strToU8('Щит;;900\r\n\r\nШтроба;;90'), [['Щит;;900', 'Штроба;;90']]],
  ['Windows-1251', Uint8Array.of(0xd9, 0xe8, 0xf2, 0x20, 0xb9, 0x31, 0x3b, 0xb8), [['Щит №1;ё']]],
  [
    'a line break in a quoted cell, and the mark of an inch',
    strToU8('"Щит\nна ""24""";900\nТруба 1/2";100\nТруба 3/4";200'),
    [['"Щит на ""24""";900', 'Труба 1/2";100', 'Труба 3/4";200']],
  ],
  [
    'a workbook whose sheets are its headings',
    XlsxPackage({
      kind: 'price',
      sheets: [sheet('Лист1', 'Щит\nна стену', 900), sheet('Стены', 'Штроба', 90.5)],
    }),
    [['Щит на стену\t\t900'], ['Стены', 'Штроба\t\t90.5']],
  ],
  [
    'an OpenDocument workbook with empty, equal and covered cells',
    packed(
      'content.xml',
      `<office:spreadsheet>${openSheet(
        'Sheet1',
        row(
          cell('Стены', 'table:number-columns-spanned="4"'),
          '<table:covered-table-cell table:number-columns-repeated="3"/>',
          cell('итог'),
        ),
        row(cell('Щит &amp; <text:s/>короб'), empty(2), cell('900', times(2)), empty(16_000)),
        `<table:table-row table:number-rows-repeated="1000000">${empty(16_384)}</table:table-row>`,
      )}${openSheet('А &amp; Б', row(empty(1), cell('90')))}</office:spreadsheet>`,
    ),
    [
      ['Стены\t\t\t\tитог', 'Щит & короб\t\t\t900\t900'],
      ['А & Б', '\t90'],
    ],
  ],
  [
    'a text document with a table',
    packed(
      'word/document.xml',
      `${wordText('А &amp; Б')}<w:tr w:rsidR="1">${wordCell('Щит', 2)}${wordCell('9')}</w:tr>${wordText('В')}`,
    ),
    [['А & Б', 'Щит\t\t9', 'В']],
  ],
])('%s is read, each cell in its column', (_name, bytes, tables) => {
  expect(documentTables(bytes)).toEqual(tables);
});
