import type {Money} from './money';
import {parsePriceCell} from './price-table';
import {cutCell} from './table-cell';
import type {WorkRef} from './work-names';

/** A row of the app's own price list, edited in a spreadsheet and brought back. */
export interface TemplateRow {
  key: string;
  id: string | null;
  name: string;
  unit: string;
  price: Money | null;
}

/** Header of the hidden column that ties a row to its work. */
export const TEMPLATE_ID_HEADER = 'varnek_id';

export function templateRows(works: readonly WorkRef[]): string[][] {
  return [
    ['Работа', 'Ед.', 'Цена, ₽', TEMPLATE_ID_HEADER],
    ...works.map(({id, name, unit, price}) => [name, unit, String(Math.round(price) / 100), id]),
  ];
}

/** Null when the sheet is not the app's own template. */
export function readTemplate(grid: readonly (readonly string[])[]): TemplateRow[] | null {
  const cell = (row: readonly string[], column: number) => cutCell(row[column] ?? '').trim();
  const header = grid.findIndex(row => cell(row, 3).toLowerCase() === TEMPLATE_ID_HEADER);
  if (header < 0) return null;
  return grid.flatMap((row, index) => {
    const name = cell(row, 0);
    if (index <= header || name === '') return [];
    const price = parsePriceCell(cell(row, 2));
    return [{key: `t${index}`, id: cell(row, 3) || null, name, unit: cell(row, 1), price}];
  });
}
