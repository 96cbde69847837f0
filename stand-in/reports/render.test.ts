import {strFromU8, strToU8, unzipSync, zipSync} from 'fflate';
import {describe, expect, test} from 'vitest';
import XlsxPopulate from 'xlsx-populate';
import type {ReportMapping} from '#/content/report-templates';
import type {ReportModel, ReportRow} from '#/domain';
import {readXlsxCells} from '#/domain';
import {demoReportModel} from '#/reports/blanks/demo-report';
import {bareDevice, formOf} from '../../tests/server/device';
import {testPhone} from '../../tests/server/phone';
import {testStandIn} from '../../tests/server/stand-in';
import {ACT_MAPPING, actBlank, cellsOf} from '../../tests/workbooks/act';
import {parseStrictXml} from '../../tests/workbooks/strict-xml';
import {filledBlank} from './blank-filling';
import {openBlank} from './blank-workbook';

/**
 * Half past nine in the evening UTC is already 15 March in Moscow, the date that F1 has to show
 * below.
 */
const DEMO = demoReportModel(new Date('2026-03-14T21:30:00.000Z'));
/**
 * Money is in kopecks: 350_50 is 350.50 rubles, and 1.5 of them make 525.75.
 */
const ROW: ReportRow = {name: 'Розетка', unit: 'шт', qty: 1.5, price: 350_50, amount: 525_75};
const withRows = (count: number) => ({...DEMO, rows: Array.from({length: count}, () => ROW)});

/**
 * Keeps the other fields of the table. As fill spreads one level only, a bare table with one field
 * would replace the whole of it.
 */
const table = (changed: Partial<ReportMapping['table']>) => ({
  table: {...ACT_MAPPING.table, ...changed},
});
const fill = async (model: ReportModel, changed: Partial<ReportMapping> = {}) =>
  filledBlank(await actBlank(), {...ACT_MAPPING, ...changed}, model);

describe('a filled blank', () => {
  test('holds the report in rubles and keeps what is its own', async () => {
    // The second name looks like a formula and ends in a character that XML can't hold. It has to
    // arrive as the plain text "=1+1", and the shared strings have to pass a strict parser. Its
    // zone adds no prefix, while the first row's does.
    const rows = [
      {...ROW, zone: '1-й этаж'},
      {name: '=1+1\u0000', unit: 'усл', qty: 1, price: -25_00, amount: -25_00, zone: 'Без зоны'},
    ];
    const bytes = await fill({...DEMO, rows, total: 500_75});
    const cells = await cellsOf(bytes);
    // C3 lies inside the merged B3:F3, so the name goes into B3 and C3 stays empty.
    expect(cells('F1', 'B3', 'C3', 'C4')).toEqual([
      '15.03.2026',
      DEMO.object.name,
      undefined,
      '01.03.2026 - 31.03.2026',
    ]);
    expect(cells('A8', 'B8', 'C8', 'D8', 'E8', 'F8')).toEqual([
      1,
      '1-й этаж: Розетка',
      'шт',
      1.5,
      350.5,
      525.75,
    ]);
    // Row 19 is the last of the table. Its old text has to go, though the report fills only two
    // rows.
    expect(cells('B9', 'F9', 'B19', 'D19')).toEqual(['=1+1', -25, undefined, undefined]);
    // The total is the report's, 525.75 - 25.00 = 500.75, while F21 below it remains a formula.
    expect(cells('A2', 'B20', 'F20', 'F21')).toEqual([
      '500100732259',
      'Итого',
      500.75,
      {formula: 'F20*0.2'},
    ]);
    parseStrictXml(strFromU8(unzipSync(bytes)['xl/sharedStrings.xml']!));
  });

  test('keeps a total that was dragged right, and shows what each formula gives', async () => {
    const workbook = await XlsxPopulate.fromDataAsync(await actBlank());
    const sheet = workbook.sheet('Акт')!;
    // A formula set on a range is written as a shared one, held by its first cell. The mapping
    // puts the total into that cell, so F20 has to get a formula of its own, moved one column to
    // the right.
    sheet.range('E20:F20').formula('SUM(E$8:E$19)');
    sheet.cell('B22').value('Всего с НДС');
    sheet.cell('F22').formula('ROUND(F20+F21,2)');
    sheet.cell('F23').formula('"К оплате "&TEXT(Акт!F22,"0.00")');
    // F24 reads itself and F25 calls a function that doesn't exist, so both are shown without a
    // result, and the formulas above still get theirs.
    sheet.cell('F24').formula('F24+1');
    sheet.cell('F25').formula('НЕТТАКОЙ(F20)');
    const mapping = {...ACT_MAPPING, total: {cell: 'E20'}};
    const bytes = await filledBlank(await workbook.outputAsync(), mapping, withRows(2));
    expect((await cellsOf(bytes))('E20', 'F20')).toEqual([14_300, {formula: 'SUM(F$8:F$19)'}]);

    const shown = readXlsxCells(unzipSync(bytes));
    // Column F in rows 20 to 25: two rows of 525.75 make 1051.5, a fifth of that is 210.3, and
    // together they are 1261.8.
    const results = shown.slice(19, 25).map(row => row[5] ?? '');
    expect(results).toEqual(['1051.5', '210.3', '1261.8', 'К оплате 1261.80', '', '']);
  });

  test('gets no empty parts where its file has no properties', async () => {
    // The blank is packed again without its docProps parts; the filled file may not have a part
    // that this one lacks.
    const bare = unzipSync(await actBlank(), {filter: ({name}) => !name.startsWith('docProps')});
    const parts = unzipSync(await filledBlank(zipSync(bare), ACT_MAPPING, DEMO));
    expect(Object.keys(parts).filter(name => !(name in bare))).toEqual([]);
  });

  // With a number in max_rows the unused rows are emptied, and even a billion stops short of the
  // total in row 20. With null nothing is known of their end, so the old text in B19 stays.
  test.each([
    [{max_rows: 12}, 12, 'Розетка'],
    [{max_rows: 1e9}, 1, undefined],
    [{max_rows: null}, 1, 'Старая работа'],
  ])('with %o and %i rows is left alone from its total down', async (changed, count, last) => {
    const cells = await cellsOf(await fill(withRows(count), table(changed)));
    expect(cells('B19', 'B20', 'B21')).toEqual([last, 'Итого', 'НДС']);
  });

  // A max_rows of 300 doesn't make room for 200 rows, as the total ends the table after 12. A
  // table that starts in row 3 meets the merged B3:F3, where several columns fall into one cell.
  test.each<[Partial<ReportMapping>, number, string]>([
    [
      table({max_rows: 5}),
      6,
      'В бланке 5 строк, а в отчёте 6. Добавьте строки в бланк или отправьте Excel.',
    ],
    [table({max_rows: null}), 13, 'В бланке 12 строк, а в отчёте 13.'],
    [table({max_rows: 300}), 200, 'В бланке 12 строк, а в отчёте 200.'],
    [{...table({first_row: 3}), header: []}, 1, 'В ячейку B3 попадают два значения.'],
    [{total: {cell: 'ZZZ1'}}, 1, 'за пределы листа'],
    [{sheet: 'Смета'}, 1, 'В бланке нет листа «Смета».'],
  ])('is refused rather than losing a value (%#)', async (changed, count, message) => {
    await expect(fill(withRows(count), changed)).rejects.toThrow(message);
  });
});

describe('a blank of a few kilobytes that claims a huge sheet', () => {
  // Inserts the claim before the first occurrence of the place in the sheet's XML and packs the
  // file again.
  async function spoilt(place: string, claim: string): Promise<Uint8Array> {
    const path = 'xl/worksheets/sheet1.xml';
    const parts = unzipSync(await actBlank());
    const xml = strFromU8(parts[path]!).replace(place, claim + place);
    return zipSync({...parts, [path]: strToU8(xml)});
  }
  // XFD is the last column of a sheet, the 16384th. Each row is a few dozen bytes, yet 5000 of
  // them span about 82 million cells.
  const wideRows = (count: number) =>
    Array.from({length: count}, (_, i) => `<row r="${i + 30}"><c r="XFD${i + 30}"/></row>`).join(
      '',
    );

  // In the escaped case "&#51;" is the digit 3, so an XML parser reads the same 300000000 as in
  // the case above it.
  test.each([
    ['a row', '</sheetData>', '<row r="300000000"><c r="A300000000"/></row>'],
    ['a column', '</sheetData>', '<row r="30"><c r="ZZZZZ30"/></row>'],
    ['the end of columns', '<sheetData>', '<cols><col min="1" max="300000000"/></cols>'],
    ['an escaped end', '<sheetData>', '<cols><col min="1" max="&#51;00000000"/></cols>'],
    ['many wide rows', '</sheetData>', wideRows(5000)],
    ['countless elements', '</worksheet>', '<a/>'.repeat(1_100_000)],
  ])('by %s is refused', async (_name, place, claim) => {
    const blank = await spoilt(place, claim);
    // Repeated markup packs well, so the size of the file gives no hint of what it unpacks to.
    expect(blank.length).toBeLessThan(50_000);
    await expect(openBlank(blank)).rejects.toThrow('Бланк слишком большой');
  });

  test('by a last row or a merged range is filled all the same', async () => {
    // The last cell that a sheet can have: far away, but within the limits. With no total and a
    // max_rows of a billion, the table's old rows still have to be emptied.
    const last = '<row r="1048576"><c r="XFD1048576"/></row>';
    const bytes = await filledBlank(
      await spoilt('</sheetData>', last),
      {...ACT_MAPPING, ...table({max_rows: 1e9}), total: null},
      withRows(1),
    );
    expect((await cellsOf(bytes))('B8', 'B19')).toEqual(['Розетка', undefined]);
    const merged = await spoilt('<mergeCell ', '<mergeCell ref="H1:I300000000"/>');
    expect((await cellsOf(await filledBlank(merged, ACT_MAPPING, DEMO)))('B20')).toEqual(['Итого']);
  });
});

describe('the routes', () => {
  async function open() {
    const standIn = testStandIn();
    const device = await bareDevice(standIn);
    const upload = (path: string, bytes: Uint8Array) => {
      const payload = JSON.stringify({model: DEMO, mapping: ACT_MAPPING});
      return device.send(`POST ${path}`, formOf({payload}, [['template', new Uint8Array(bytes)]]));
    };
    return {standIn, upload};
  }

  test('give the standard spreadsheet of a report with a discount', async () => {
    const {client} = await testPhone(testStandIn());
    const rows = [{...ROW, price: -100_00, amount: -150_00}];
    const bytes = await client.renderStandardXlsx({...DEMO, rows, total: -150_00});
    // The amounts are sent in kopecks, so -150_00 has to come out as -150 rubles.
    expect(strFromU8(unzipSync(bytes)['xl/worksheets/sheet1.xml']!)).toContain('<v>-150</v>');
  });

  test('refuse what is no workbook or unpacks beyond measure', async () => {
    const {upload} = await open();
    const huge = Buffer.from(zipSync({'xl/workbook.xml': new Uint8Array(100)}, {level: 0}));
    // In a zip's central directory, which starts with this signature, offset 24 holds the unpacked
    // size. The entry has 100 bytes but now claims a billion, so the refusal has to come from the
    // claim.
    huge.writeUInt32LE(1e9, huge.indexOf('PK\x01\x02') + 24);
    for (const [bytes, words] of [
      [new Uint8Array(100), 'Не получилось открыть бланк'],
      [zipSync({'word/document.xml': new Uint8Array(1)}), 'Не получилось открыть бланк'],
      [huge, 'Бланк слишком большой'],
    ] as const) {
      for (const path of ['/report/render', '/llm/template-map']) {
        expect(await upload(path, bytes)).toMatchObject({
          status: 422,
          body: {detail: expect.stringContaining(words) as string},
        });
      }
    }
  });

  test('show the model the blank, and take no mapping for a sheet that it lacks', async () => {
    const {standIn, upload} = await open();
    const proposal = {mapping: ACT_MAPPING, confidence: 0.8};
    // Two scripted replies, used up in turn by the two calls of map. The first names a sheet that
    // the blank has; the second names 'Лист1', which it lacks, so the same upload then ends in an
    // error.
    standIn.model.script('template_map', proposal, {
      ...proposal,
      mapping: {...ACT_MAPPING, sheet: 'Лист1'},
    });
    const map = async () => (await upload('/llm/template-map', await actBlank())).body;
    expect(await map()).toEqual(proposal);
    // JSON.stringify writes line breaks as escapes, so the dots in the pattern can run across the
    // lines of the message.
    expect(JSON.stringify(standIn.model.calls[0]!.messages[1])).toMatch(
      /Лист «Акт».*B7: Наименование.*F21: =F20\*0.2.*Объединены: B3:F3/,
    );
    expect(await map()).toMatchObject({detail: {code: 'llm_invalid_output'}});
  });
});
