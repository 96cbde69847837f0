/*
 * Checks the price list in its three forms: the printed page, the workbook to send on and the
 * workbook that is edited and read back. Most cases start from the same two works and a document
 * with a fixed date, so the expected texts can be written out in full. Workbooks are opened with a
 * strict helper as well as with the app's own cell reader. The last group follows an edited list
 * through reading and review, then feeds the reader files that it has to turn down.
 */
import {strToU8, unzipSync, zipSync} from 'fflate';
import {describe, expect, it, test} from 'vitest';
import type {WorkRef} from '#/domain';
import {buildReview, readXlsxCells, reviewChanges} from '#/domain';
import {listOf, openStrictly} from '../../../../tests/workbooks/strict-workbook';
import type {PriceListDoc} from './price-list';
import {priceFileBase} from './price-list';
import {renderPriceHtml} from './price-page';
import {buildPriceTemplateXlsx, buildPriceXlsx} from './price-workbooks';
import {readPriceTemplate} from './read-price-template';

/**
 * Holds a closing tag, a quote, an entity that is already spelled out, and two characters that XML
 * 1.0 doesn't allow. The space before them shows where a reader trims.
 */
const HOSTILE = '</t><b>"&amp;\' \ufffe\0';

/**
 * Prices are in hundredths of a rouble: 50_050 is 500.5 in a cell. The zero price has to be shown,
 * not dropped as empty.
 */
const WORKS: WorkRef[] = [
  {id: 'a', name: 'Розетка', unit: 'шт', price: 50_050},
  {id: 'b', name: HOSTILE, unit: 'м', price: 0},
];

function docOf(performer: PriceListDoc['performer'], rows: PriceListDoc['rows'] = WORKS) {
  return {title: 'Прайс на работы', performer, date: '2026-03-07', rows};
}

/** The cell texts of the first sheet. */
function cellsOf(bytes: Uint8Array): string[][] {
  // The result isn't needed here; the call makes a workbook that the helper throws on fail the
  // test.
  openStrictly(bytes);
  return readXlsxCells(unzipSync(bytes));
}

// With neither name nor phone, the separator goes as well and the date stands alone.
test.each([
  [{name: 'Электромонтаж 24', phone: '+7 900'}, 'Электромонтаж 24, +7 900 · на 07.03.2026'],
  [{name: '', phone: '+7 900'}, '+7 900 · на 07.03.2026'],
  [{name: '', phone: null}, 'на 07.03.2026'],
])('%j stands on the page and in the workbook as «%s»', (performer, note) => {
  expect(renderPriceHtml(docOf(performer))).toContain(`<p>${note}</p>`);
  // The title and note have an empty cell before them because they stand in the second, wide
  // column. The hostile name loses its two forbidden characters and keeps its space.
  expect(cellsOf(buildPriceXlsx(docOf(performer)))).toEqual([
    ['', 'Прайс на работы'],
    ['', note],
    [],
    ['№', 'Работа', 'Ед.', 'Цена, ₽'],
    ['1', 'Розетка', 'шт', '500.5'],
    ['2', '</t><b>"&amp;\' ', 'м', '0'],
  ]);
});

test('the workbook prints its prices on one page with their works', () => {
  const sheet = openStrictly(buildPriceXlsx(docOf({name: ''}))).get('xl/worksheets/sheet1.xml')!;
  expect(sheet.children[0]!.children[0]!.attributes).toEqual({fitToPage: '1'});
  // One page wide and, with a height of 0, as many pages long as the rows need. The print setup is
  // expected to be the last element of the sheet.
  expect(sheet.children.at(-1)!.attributes).toMatchObject({fitToWidth: '1', fitToHeight: '0'});
});

test('a long name wraps, in the price list as in the one for editing', () => {
  // 17 characters repeated 9 times make 153, which need three lines in a column 60 wide, hence a
  // row of at least 3 × 15 points.
  const works = [{...WORKS[0]!, name: 'Прокладка кабеля '.repeat(9)}];
  for (const bytes of [buildPriceXlsx(docOf({name: ''}, works)), buildPriceTemplateXlsx(works)]) {
    const parts = openStrictly(bytes);
    const row = listOf(parts.get('xl/worksheets/sheet1.xml')!, 'sheetData').at(-1)!;
    expect(Number(row.attributes.ht)).toBeGreaterThanOrEqual(3 * 15);
    // The first cell with inline text is the name in both workbooks, since the row number before
    // it in the price list is stored as a number.
    const name = row.children.find(cell => cell.children[0]?.name === 'is')!;
    // The cell's s attribute is an index into the cell formats of the style sheet.
    const look = listOf(parts.get('xl/styles.xml')!, 'cellXfs')[Number(name.attributes.s)];
    expect(look?.children[0]?.attributes.wrapText).toBe('1');
  }
});

test('the page shows every work with its price, whatever it is called', () => {
  const page = renderPriceHtml(docOf({name: HOSTILE}));
  expect(page).toContain('<td class="price">500,50\u00a0₽</td>');
  expect(page).toContain('<td class="price">0\u00a0₽</td>');
  // The hostile text is both the performer and a work here, so the whole page is searched for it.
  expect(page).not.toMatch(/<b>|\0|\ufffe/);
});

// The last name is cut at 30 characters: 29 letters and the underscore made from the space remain,
// and the joining underscore follows, so two stand in a row.
test.each([
  ['Электромонтаж 24', 'Прайс_Электромонтаж_24_07.03.2026'],
  ['', 'Прайс_07.03.2026'],
  ['ИП «Ёж» & Сыновья, монтаж и ремонт', 'Прайс_ИП_Ёж_Сыновья_монтаж_и_ремонт_07.03.2026'],
  [`${'а'.repeat(29)} б`, `Прайс_${'а'.repeat(29)}__07.03.2026`],
])('the price list of «%s» is the file %s', (name, file) => {
  expect(priceFileBase(docOf({name}))).toBe(file);
});

describe('the price list for editing', () => {
  it('comes back as it went out', () => {
    const [socket, hostile] = WORKS;
    // Ids and prices survive, the name loses its trailing space and forbidden characters, and the
    // keys count the rows from t1.
    expect(readPriceTemplate(buildPriceTemplateXlsx(WORKS))).toEqual([
      {...socket, key: 't1'},
      {...hostile, name: '</t><b>"&amp;\'', key: 't2'},
    ]);
    openStrictly(buildPriceTemplateXlsx([]));
    // An empty list is still recognised as a template; null would mean some other file.
    expect(readPriceTemplate(buildPriceTemplateXlsx([]))).toEqual([]);
  });

  it('keeps each price on its work when ids slip or rows are copied', () => {
    const work = (id: string, name: string, price: number): WorkRef => ({
      id,
      name,
      unit: 'шт',
      price,
    });
    const known = [work('a', 'Розетка', 500), work('b', 'Люстра', 900), work('c', 'Щит', 7_000)];
    const edited = [
      // The cells of the first row were deleted, so that the others moved up; their ids did not.
      work('a', 'Люстра', 950),
      work('b', 'Щит', 7_500),
      // A copy of the last row, turned into a new work.
      work('c', 'Щит', 7_500),
      work('c', 'Теплый пол', 8_000),
    ];
    const rows = readPriceTemplate(buildPriceTemplateXlsx(edited))!;
    const {updates, creates} = reviewChanges(buildReview(rows, known, 'excel'));
    // Names win over the ids beside them: the row with id a updates b, since it is called
    // "Люстра". The two rows for "Щит" give one update, and "Розетка", which no row names now,
    // gets none.
    expect(updates).toEqual([
      {work_type_id: 'b', old_price: 900, price: 950},
      {work_type_id: 'c', old_price: 7_000, price: 7_500},
    ]);
    expect(creates).toMatchObject([{name: 'Теплый пол', price: 8_000}]);
  });

  it('is not taken for one once its hidden column is gone', () => {
    expect(readPriceTemplate(buildPriceXlsx(docOf({name: ''})))).toBeNull();
  });

  const template = buildPriceTemplateXlsx(WORKS);
  // Each file fails at another point: the first two lack the archive's opening bytes, the torn one
  // has lost the directory at its end, and the last unpacks but holds no workbook.
  it.each([
    ['nothing', new Uint8Array()],
    ['text', strToU8('Розетка;шт;500')],
    ['a torn archive', template.slice(0, 900)],
    ['another archive', zipSync({'word/document.xml': strToU8('<w/>')})],
  ])('%s gives no prices', (_, bytes) => {
    expect(readPriceTemplate(bytes)).toBeNull();
  });

  it('unpacks no pictures, and no more text than a price list can have', () => {
    const parts = unzipSync(template);
    const megabytes = (count: number) => new Uint8Array(count * 1_000_000);
    // 61 MB is above the limit of 60 million bytes, yet the picture isn't counted because it is
    // never unpacked.
    const picture = {...parts, 'xl/media/image1.png': megabytes(61)};
    expect(readPriceTemplate(zipSync(picture, {level: 0}))).toHaveLength(2);
    // Either part would fit alone; together they come to 62 million bytes, so this fails unless
    // the sizes are added up.
    const bomb = {...parts, 'xl/a.xml': megabytes(31), 'xl/b.xml': megabytes(31)};
    expect(readPriceTemplate(zipSync(bomb, {level: 0}))).toBeNull();
  });
});
