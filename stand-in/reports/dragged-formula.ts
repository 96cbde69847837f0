import {columnOf} from '#/domain/xlsx-cells';

/** Texts and the names of sheets are passed over; then a cell, or two whole columns. */
const TOKEN =
  /"[^"]*"|'[^']*'|(?<![\w.$\u0400-\u04ff])(?:(\$?[A-Z]{1,3})(\$?\d{1,7})|(\$?[A-Z]{1,3}):(\$?[A-Z]{1,3}))(?![\w.(!\u0400-\u04ff])/gi;

/** The formula as it reads so many rows and columns further on; what a "$" holds stays. */
export function draggedFormula(formula: string, rows: number, columns: number): string {
  const movedColumn = (name: string) =>
    name.startsWith('$') ? name : columnName((columnOf(name) ?? 0) + columns);
  const movedRow = (number: string) =>
    number.startsWith('$') ? number : String(Number(number) + rows);
  return formula.replace(
    TOKEN,
    (token, column?: string, row?: string, from?: string, to?: string) => {
      if (column && row) return movedColumn(column) + movedRow(row);
      return from && to ? `${movedColumn(from)}:${movedColumn(to)}` : token;
    },
  );
}

/** 0 is A, 26 is AA. */
function columnName(index: number): string {
  const last = String.fromCharCode(65 + (index % 26));
  return index < 26 ? last : columnName(Math.floor(index / 26) - 1) + last;
}
