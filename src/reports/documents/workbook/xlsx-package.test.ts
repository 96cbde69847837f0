/*
 * Checks workbooks from the outside: a package is built, unzipped and parsed, and the tests look
 * at the resulting parts. They cover escaping, the writing of numbers and long texts, row heights,
 * filter and named ranges, and the order and opening of the parts. Most sheets follow the
 * summary's layout, with titles in row 4 and data from row 5.
 */
import {strFromU8, unzipSync} from 'fflate';
import {describe, expect, it, test} from 'vitest';
import {listOf, openStrictly} from '../../../../tests/workbooks/strict-workbook';
import {markupText} from './markup-text';
import type {Cell} from './sheet-xml';
import {XlsxPackage} from './xlsx-package';

test.each([
  ['Кабель <ВВГ> & "Ко"', 'Кабель &lt;ВВГ&gt; &amp; &quot;Ко&quot;'],
  ["д'Артаньян", "д'Артаньян"],
  ['\0а\fб\x1bв\t\r\nг\x7f', 'абв\t\r\nг\x7f'],
  ['пере\ufffeнос\uffff \ud800 \u{1f600}', 'перенос  \u{1f600}'],
  ['&lt;', '&amp;lt;'],
])('%j is written as %j', (text, written) => {
  expect(markupText(text)).toBe(written);
});

/** The cells of a sheet with this one in A5, as the summary has them. */
function written(cell: Cell) {
  const rows = [[], [], [], [{value: 'Название', style: 1}], [cell]];
  const sheet = {name: 'Лист', columns: [{width: 30}], rows};
  const parts = openStrictly(XlsxPackage({kind: 'summary', sheets: [sheet]}));
  // Empty rows are not written, so `sheetData` has two children: row 4 at place 0 and row 5 at
  // place 1.
  return listOf(parts.get('xl/worksheets/sheet1.xml')!, 'sheetData')[1]!.children[0]!;
}

describe('a cell', () => {
  // Numbers go out in JavaScript's own string form, which is why -0 loses its sign and very large
  // or small values have an exponent.
  it.each([
    [1500, '1500'],
    [1234.56, '1234.56'],
    [-0, '0'],
    [1e-7, '1e-7'],
    [1e21, '1e+21'],
  ])('holds the number %d as %s', (value, text) => {
    const {attributes, children} = written({value, style: 2});
    expect(attributes).toEqual({r: 'A5', s: '2'});
    expect(children).toMatchObject([{name: 'v', text}]);
  });

  it('keeps the blanks and line breaks of a text, and has a frame when there is none', () => {
    const {attributes, children} = written({value: '  две\nстроки '});
    expect(attributes).toEqual({r: 'A5', t: 'inlineStr'});
    expect(children[0]?.children).toMatchObject([
      {name: 't', attributes: {'xml:space': 'preserve'}, text: '  две\nстроки '},
    ]);
    // An empty string still writes a text element; null writes a bare cell that keeps just its
    // style.
    expect(written({value: '', style: 0}).children).toHaveLength(1);
    expect(written({value: null, style: 0}).children).toEqual([]);
  });

  it('takes no more text than a spreadsheet program does, nor half a character', () => {
    // The text has 32,768 UTF-16 units, as the emoji takes two. The cut at 32,767 leaves half of
    // it, and the escaping that follows drops that half as a lone surrogate.
    const [long] = written({value: `${'я'.repeat(32_766)}\u{1f600}`}).children;
    expect(long?.children[0]?.text).toBe('я'.repeat(32_766));
    // NaN is not finite, so it goes out as text instead of a number that would spoil the file.
    expect(written({value: NaN}).attributes.t).toBe('inlineStr');
  });
});

test('a row is as tall as its longest text needs', () => {
  const texts = ['я'.repeat(5), 'я'.repeat(40), 'две\nстроки', 'я'.repeat(9000)];
  const rows = texts.map(value => [{value: 1}, {value}, {value: 'скрытый столбец'}]);
  // A width of 20 holds 20 * 0.85 = 17 characters a line, so 40 letters need 3 lines and 3 * 15 +
  // 4 = 49 points. The 9000 letters reach the limit of 409. The hidden column would need 4 lines,
  // yet does not count.
  const columns = [{width: 5}, {width: 20}, {width: 5, hidden: true}];
  const sheet = {name: 'Лист', columns, rows};
  const parts = openStrictly(XlsxPackage({kind: 'report', sheets: [sheet]}));
  const drawn = listOf(parts.get('xl/worksheets/sheet1.xml')!, 'sheetData');
  expect(drawn.map(row => row.attributes.ht)).toEqual(['19', '49', '34', '409']);
});

test('a summary filters from its titles on and prints all rows', () => {
  const titles = [
    {value: 'Дата', style: 1},
    {value: 'Сумма', style: 1},
  ];
  const columns = [{width: 30}, {width: 18}];
  const sheets = [
    {name: 'Полный', columns, rows: [[], [], [], titles, [{value: 'а'}, {value: 1}]]},
    {name: 'R&D', columns, rows: [[], [], [], titles]},
  ];
  const bytes = XlsxPackage({kind: 'summary', sheets});
  const parts = openStrictly(bytes);
  const filters = [1, 2].map(number =>
    parts.get(`xl/worksheets/sheet${number}.xml`)!.children.find(own => own.name === 'autoFilter'),
  );
  // The filter runs from row 4 to the last row. A sheet with titles alone still gets a valid range
  // of one row.
  expect(filters.map(filter => filter?.attributes.ref)).toEqual(['A4:B5', 'A4:B4']);
  const areas = listOf(parts.get('xl/workbook.xml')!, 'definedNames');
  // Sheet names are quoted, and the ranges begin at row 1, so the rows above the titles belong to
  // them.
  expect(areas.map(area => area.text)).toEqual(["'Полный'!$A$1:$B$5", "'R&D'!$A$1:$B$4"]);
  // Also fixes the order inside the archive: a summary's sheets come before the other parts.
  expect(Object.keys(unzipSync(bytes))).toEqual([
    'xl/worksheets/sheet1.xml',
    'xl/worksheets/sheet2.xml',
    '[Content_Types].xml',
    '_rels/.rels',
    'xl/workbook.xml',
    'xl/_rels/workbook.xml.rels',
    'xl/styles.xml',
  ]);
});

test('only the sheets of a summary, but all parts of a price list begin with a declaration', () => {
  const startsOf = (kind: 'summary' | 'price') => {
    const sheet = {
      name: 'Прайс',
      columns: [{width: 6}],
      rows: [[{value: 1}], [], [], [{value: 1}]],
    };
    const parts = unzipSync(XlsxPackage({kind, sheets: [sheet]}));
    return Object.entries(parts).map(([name, part]) => {
      // Cuts at the root element and keeps what precedes it: the declaration with any line break
      // after it, or nothing if the part begins with its root.
      const [start] = strFromU8(part).split(/<(?=[A-Z]|worksheet|workbook|styleSheet)/);
      return [name, start];
    });
  };
  expect(startsOf('summary').filter(([, start]) => start)).toEqual([
    ['xl/worksheets/sheet1.xml', '<?xml version="1.0" encoding="UTF-8"?>'],
  ]);
  const standalone = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
  // The comparison includes the order of parts, which for a price list starts with the content
  // types and not with the sheets.
  expect(startsOf('price')).toEqual(
    [
      '[Content_Types].xml',
      '_rels/.rels',
      'xl/workbook.xml',
      'xl/_rels/workbook.xml.rels',
      'xl/worksheets/sheet1.xml',
      'xl/styles.xml',
    ].map(name => [name, standalone]),
  );
});
