/*
 * Writes a report into a customer's workbook at the places that a mapping names. Each address is
 * first resolved to the cell that shows there, then the table is filled, then the single values,
 * and the workbook is packed again. A mapping or report that doesn't fit the sheet is refused with
 * 422 instead of being written in part. Money arrives in hundredths and is divided by 100 on its
 * way into a cell.
 */
import type {Cell, Sheet} from 'xlsx-populate';
import type {ReportMapping} from '#/content/report-templates';
import type {ReportModel, ReportRow} from '#/domain';
import {formatDate, formatPeriod, NO_ZONE} from '#/domain';
import {writableText} from '#/reports/documents/workbook/markup-text';
import {Refusal} from '../frame/refusal';
import {
  blankBytes,
  hasRow,
  lastRow,
  MAX_COLUMN,
  MAX_ROW,
  mergedRanges,
  openBlank,
} from './blank-workbook';

type Value = string | number | null;
type HeaderField = ReportMapping['header'][number]['field'];
type Column = keyof ReportMapping['table']['columns'];

/** The cell in which a value meant for that place is seen. */
type Shown = (row: number, column: number) => Cell;

/** Excel offers to repair a file with more in a cell. */
const MAX_TEXT = 32_767;

const MOSCOW_OFFSET_MS = 3 * 60 * 60 * 1000;

/** The customer's file with the report in it; all else in the file stays as it is. */
export async function filledBlank(bytes: Uint8Array, mapping: ReportMapping, model: ReportModel) {
  const workbook = await openBlank(bytes);
  const sheet = workbook.sheet(mapping.sheet);
  if (!sheet) throw misfit(`В бланке нет листа «${mapping.sheet}».`);
  const shown = shownCells(sheet);

  const values = headerValues(model);
  const total = mapping.total ? [{field: 'total' as const, ...mapping.total}] : [];
  // The total is treated as one more header field, so it limits the table and takes part in the
  // check for clashes.
  const singles = [...mapping.header, ...total].map(({field, cell: address}) => {
    const named = sheet.cell(address);
    return {cell: shown(named.rowNumber(), named.columnNumber()), value: values[field]};
  });
  const taken = singles.map(({cell}) => cell);
  fillTable(sheet, shown, mapping.table, model.rows, taken);
  // Comes after the table, for clearing spare rows can reach one of these cells through a merged
  // range.
  for (const {cell, value} of singles) write(cell, value);
  return blankBytes(workbook);
}

function misfit(what: string): Refusal {
  return new Refusal(422, `${what} Разметьте бланк заново.`);
}

function shownCells(sheet: Sheet): Shown {
  const ranges = mergedRanges(sheet);
  return (row, column) => {
    if (row > MAX_ROW || column > MAX_COLUMN) throw misfit('Разметка выходит за пределы листа.');
    // Only the top left cell of a merged range is seen. A value meant for B7 inside A6:C8 goes to
    // A6.
    const merged = ranges.find(
      ({top, left, bottom, right}) =>
        top <= row && row <= bottom && left <= column && column <= right,
    );
    return merged ? sheet.cell(merged.top, merged.left) : sheet.cell(row, column);
  };
}

function fillTable(
  sheet: Sheet,
  shown: Shown,
  table: ReportMapping['table'],
  rows: readonly ReportRow[],
  taken: readonly Cell[],
): void {
  const {first_row, max_rows} = table;
  // Columns that the mapping leaves unset are skipped; the letters become numbers by way of the
  // first row.
  const columns = Object.entries(table.columns).flatMap(([key, letter]) =>
    letter ? [{key: key as Column, number: sheet.cell(1, letter).columnNumber()}] : [],
  );
  const numbers = columns.map(({number}) => number);
  const room = roomOf(table, numbers, taken);
  if (rows.length > room) {
    const advice = 'Добавьте строки в бланк или отправьте Excel.';
    throw new Refusal(422, `В бланке ${room} строк, а в отчёте ${rows.length}. ${advice}`);
  }

  // Without a stated end, what stands under the rows may be the blank's own words.
  const end = max_rows === null ? 0 : Math.min(first_row + room - 1, lastRow(sheet));
  // Empties the rows that the report leaves over. With first_row 10, room for 8 and 3 rows to
  // write, these are 13 to 17. An end of 0 skips the loop.
  for (let row = first_row + rows.length; row <= end; row += 1) {
    if (hasRow(sheet, row)) for (const number of numbers) shown(row, number).clear();
  }

  // Starts with the single cells, so a row that runs into one is refused. The same goes for two
  // columns within one merged range: with A10:B10 merged, both values would land in A10.
  const written = new Set(taken);
  rows.forEach((row, index) => {
    const values = rowValues(row, index + 1);
    for (const {key, number} of columns) {
      const cell = shown(first_row + index, number);
      if (written.has(cell)) throw misfit(`В ячейку ${cell.address()} попадают два значения.`);
      written.add(cell);
      write(cell, values[key]);
    }
  });
}

/** How many rows fit. A cell beside the table doesn't end it where the blank states its length. */
function roomOf(
  {first_row, max_rows}: ReportMapping['table'],
  columns: readonly number[],
  taken: readonly Cell[],
): number {
  const isBeside = (column: number) =>
    column < Math.min(...columns) || column > Math.max(...columns);
  // Cells above the table give negative distances and don't count. With first_row 10 and the total
  // in row 18, 8 rows fit, even if max_rows says 12. With no limit at all the room is infinite.
  const distances = taken
    .filter(cell => max_rows === null || !isBeside(cell.columnNumber()))
    .map(cell => cell.rowNumber() - first_row)
    .filter(distance => distance >= 0);
  return Math.min(max_rows ?? Infinity, ...distances);
}

/** A text stays a text, whatever it begins with. */
function write(cell: Cell, value: Value): void {
  // A zero is written as a number; only null and an empty text clear the cell.
  if (value === null || value === '') cell.clear();
  else cell.value(typeof value === 'string' ? writableText(value.slice(0, MAX_TEXT)) : value);
}

function rowValues(row: ReportRow, index: number): Record<Column, Value> {
  const {zone, unit, qty, price, amount} = row;
  const name = zone && zone !== NO_ZONE ? `${zone}: ${row.name}` : row.name;
  return {index, name, unit, qty, price: price / 100, amount: amount / 100};
}

function headerValues(model: ReportModel): Record<HeaderField, Value> {
  const {object, period, performer} = model;
  return {
    object_name: object.name,
    object_address: object.address,
    period: formatPeriod(period),
    period_from: formatDate(period.from),
    period_to: formatDate(period.to),
    performer_name: performer.name,
    performer_phone: performer.phone,
    customer_name: model.customer.name,
    foreman_name: model.foreman.name,
    intro: model.intro,
    total: model.total / 100,
    report_date: moscowDate(model.generated_at),
  };
}

function moscowDate(moment: string): string | null {
  // Shifted by three hours, the UTC date reads as the Moscow one: 22:30 on March 1 becomes 01:30
  // on March 2.
  const there = new Date(Date.parse(moment) + MOSCOW_OFFSET_MS);
  // Has to be tested first, since toISOString throws on an invalid date. A null leaves the cell
  // empty.
  return Number.isNaN(there.getTime()) ? null : formatDate(there.toISOString().slice(0, 10));
}
