/*
 * Builds two workbooks from prices: one for a customer, with a title, a note and numbered rows,
 * and one for editing, whose first row holds the column titles. Both go through the same one-sheet
 * package and cell styles. The list for editing also carries the id of each work in a hidden
 * column, which comes back with the file.
 */
import type {WorkRef} from '#/domain';
import {templateRows} from '#/domain';
import {PRICE_STYLE} from '#/reports/documents/workbook/cell-styles';
import type {Cell, Column} from '#/reports/documents/workbook/sheet-xml';
import {XlsxPackage} from '#/reports/documents/workbook/xlsx-package';
import type {PriceListDoc} from './price-list';
import {priceListNote} from './price-list';

function priceWorkbook(columns: readonly Column[], rows: readonly (readonly Cell[])[]): Uint8Array {
  return XlsxPackage({kind: 'price', sheets: [{name: 'Прайс', columns, rows}]});
}

const textCell = (value: string | number): Cell => ({value, style: PRICE_STYLE.text});
const titleCell = (value: string): Cell => ({value, style: PRICE_STYLE.title});
/** Running text stands in the wide column, where its row grows with it. */
const running = (cell: Cell): Cell[] => [{value: null}, cell];
/**
 * Takes roubles, not the hundredths in which a price list keeps its prices.
 */
const priceCell = (value: number): Cell => ({value, style: PRICE_STYLE.price});

/** The price list to send on. */
export function buildPriceXlsx(doc: PriceListDoc): Uint8Array {
  // The second column is the wide one that running text relies on. Prices are divided by 100 here,
  // so 50_050 is written as 500.5.
  return priceWorkbook(
    [{width: 6}, {width: 60}, {width: 8}, {width: 14}],
    [
      running(titleCell(doc.title)),
      running(textCell(priceListNote(doc))),
      [],
      ['№', 'Работа', 'Ед.', 'Цена, ₽'].map(titleCell),
      ...doc.rows.map(({name, unit, price}, index) => [
        textCell(index + 1),
        textCell(name),
        textCell(unit),
        priceCell(price / 100),
      ]),
    ],
  );
}

/** The price list to edit in a spreadsheet program and bring back. */
export function buildPriceTemplateXlsx(works: readonly WorkRef[]): Uint8Array {
  // The first of the template rows holds the titles; the others are works.
  const [titles = [], ...rows] = templateRows(works);
  // Prices aren't divided here: the template's value is written as it stands, turned into a
  // number.
  return priceWorkbook(
    [{width: 60}, {width: 8}, {width: 14}, {width: 38, hidden: true}],
    [
      titles.map(titleCell),
      ...rows.map(([name = '', unit = '', price = '', id = '']) => [
        textCell(name),
        textCell(unit),
        priceCell(Number(price)),
        {value: id},
      ]),
    ],
  );
}
