/*
 * Feeds readXlsxCells small workbooks written as XML strings and compares the resulting grid of
 * texts. The cases go from finding the first sheet, through cell types and placement, to input
 * that is oversized, oddly escaped or cut short. Each builds its entries with the two helpers
 * below, which stand in for an unpacked archive.
 */
import {describe, expect, it, test} from 'vitest';
import {readXlsxCells} from './xlsx-cells';

function workbook(files: Record<string, string>) {
  const bytes = new TextEncoder();
  return Object.fromEntries(Object.entries(files).map(([path, xml]) => [path, bytes.encode(xml)]));
}

/**
 * Puts the rows at the default sheet path, which is read because no workbook part lists a sheet.
 * The rowBreaks element is a trap: matched by prefix as a row, it would add an empty one at the
 * end.
 */
function sheet(rows: string) {
  return workbook({
    'xl/worksheets/sheet1.xml': `<worksheet><cols><col min="1"/></cols><sheetData>${rows}</sheetData><rowBreaks count="1"/></worksheet>`,
  });
}

describe('the first sheet', () => {
  // The first sheet's name holds a ">", which must not end its tag, and its id is rId7, listed
  // second in the relationships. Taking the first relationship instead would yield 'второй'.
  const names = `<workbook><sheets><sheet state="visible" name="A > B" r:id="rId7"/><sheet name="Два" r:id="rId1"/></sheets></workbook>`;
  const links = (target: string) =>
    `<Relationships><Relationship Target="worksheets/b.xml" Id="rId1"/><Relationship Id='rId7' Target='${target}'/></Relationships>`;
  const row = (text: string) => `<row><c t="str"><v>${text}</v></c></row>`;

  // The first three targets lead to the same part. The others fall back to sheet1.xml, including
  // '/constructor', which a plain object inherits but does not own as an entry.
  test.each([
    ['worksheets/a.xml', 'первый'],
    ['./worksheets/a.xml', 'первый'],
    ['/xl/worksheets/a.xml', 'первый'],
    ['worksheets/gone.xml', 'запасной'],
    ['', 'запасной'],
    ['/constructor', 'запасной'],
  ])('is found through its relationship %j', (target, text) => {
    const entries = workbook({
      'xl/': '',
      'xl/workbook.xml': names,
      'xl/_rels/workbook.xml.rels': links(target),
      'xl/worksheets/a.xml': row('первый'),
      'xl/worksheets/b.xml': row('второй'),
      'xl/worksheets/sheet1.xml': row('запасной'),
    });
    expect(readXlsxCells(entries)).toEqual([[text]]);
  });

  it('may be missing', () => {
    expect(readXlsxCells({})).toEqual([]);
  });
});

test('every kind of cell becomes its text', () => {
  // The empty second item still takes index 1, so the rich text stays at index 2 and its two runs
  // join into one string.
  const strings = `<sst><si><t>Ра</t></si><si/><si><r><rPr><b/></rPr><t xml:space="preserve">Монтаж </t></r><r><t>A&amp;B</t></r></si></sst>`;
  const cells: [xml: string, text: string][] = [
    ['<c t="s"><v>2</v></c>', 'Монтаж A&B'],
    ['<c s="1" t="s"><v>1</v></c>', ''],
    ['<c t="s"><v>9</v></c>', ''],
    ['<c t="s"/>', ''],
    ['<c t="inlineStr"><is><t>Щит</t><t/><t> &#8470;&#x31;</t></is></c>', 'Щит №1'],
    ['<c t="str"><f>A1&amp;"!"</f><v>&quot;да&quot;</v></c>', '"да"'],
    ['<c t="e"><v>#N/A</v></c>', '#N/A'],
    ['<c t="b"><v>1</v></c>', 'ИСТИНА'],
    ['<c t="b"><v>0</v></c>', 'ЛОЖЬ'],
    ['<c><v>0.30000000000000004</v></c>', '0.3'],
    ['<c t="n"><v>45000</v></c>', '45000'],
    ['<c t="d"><v>2026-03-07</v></c>', '2026-03-07'],
    ['<c><v></v></c>', ''],
    ['<c/>', ''],
  ];
  const entries = {
    ...sheet(`<row r="1">${cells.map(([xml]) => xml).join('\n')}</row>`),
    ...workbook({'xl/sharedStrings.xml': strings}),
  };
  expect(readXlsxCells(entries)).toEqual([cells.map(([, text]) => text)]);
});

// Row 2 leaves an empty row before it, and "b2" leaves one empty cell. The unnumbered rows follow
// on as the third and fourth, since "hr" must not be read as "r". AA is column 26, hence 26
// blanks.
test('rows and cells stand where their references put them', () => {
  const rows = [
    '<row spans="1:2" r="2"><c s="4" r="b2"><v>1</v></c><c><v>2</v></c></row>',
    '<row/>',
    '<row hr="9"><c r="AA4"><v>3</v></c></row>',
  ];
  expect(readXlsxCells(sheet(rows.join('')))).toEqual([
    [],
    ['', '1', '2'],
    [],
    [...Array<string>(26).fill(''), '3'],
  ]);
});

describe('a file from outside', () => {
  it('cannot ask for more rows and columns than a price list has', () => {
    // Rows 0 and 1.5 are skipped, as is the far column, after which A1 is still read. Row 20001
    // ends the reading, so row 3 after it never appears.
    const rows = [
      '<row r="0"><c><v>0</v></c></row>',
      '<row r="1.5"><c><v>0</v></c></row>',
      '<row r="1"><c r="ZZZZZZZ1"><v>0</v></c><c r="A1"><v>1</v></c></row>',
      '<row r="20000"><c><v>2</v></c></row>',
      '<row r="20001"><c><v>3</v></c></row>',
      '<row r="3"><c><v>4</v></c></row>',
    ];
    const grid = readXlsxCells(sheet(rows.join('')));
    expect(grid).toHaveLength(20000);
    expect(grid.filter(row => row.length > 0)).toEqual([['1'], ['2']]);
  });

  it('has its cells cut, however many of them share one long text', () => {
    const long = 'я'.repeat(500_000);
    const cells = [`<c t="s"><v>0</v></c>`, `<c t="inlineStr"><is><t>${long}</t></is></c>`];
    const entries = {
      ...sheet(`<row>${cells.join('')}<c><v>${long}</v></c></row>`),
      ...workbook({'xl/sharedStrings.xml': `<sst><si><t>${long}</t></si></sst>`}),
    };
    expect(readXlsxCells(entries)[0]?.map(cell => cell.length)).toEqual([500, 500, 500]);
  });

  it('keeps escapes that name no character', () => {
    // The first three codes name no allowed character and stay as written. One pass turns &#38;lt;
    // into &lt; and no further.
    const text = '&#x110000; &#xD800; &#0; &#38;lt; &nbsp; &amp;amp; &';
    const entries = sheet(`<row><c t="str"><v>${text}</v></c></row>`);
    expect(readXlsxCells(entries)).toEqual([['&#x110000; &#xD800; &#0; &lt; &nbsp; &amp; &']]);
  });

  it('is read as far as it goes when it breaks off', () => {
    const read = (xml: string) => readXlsxCells(workbook({'xl/worksheets/sheet1.xml': xml}));
    // An unclosed cell runs to the end of the text, so its 2 is kept. An unfinished opening tag
    // ends the scan, and the rows before it remain.
    expect(read('<row><c><v>1</v></c><c><v>2')).toEqual([['1', '2']]);
    expect(read('<row><c><v>1</v></c></row><row r="')).toEqual([['1']]);
  });
});
