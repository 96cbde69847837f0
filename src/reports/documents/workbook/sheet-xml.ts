import {markupText} from './markup-text';

export interface Cell {
  /** Null is a frame without content. */
  value: string | number | null;
  /** Its place in the style sheet. */
  style?: number;
}

export interface Column {
  /** In characters. */
  width: number;
  hidden?: boolean;
}

export interface Sheet {
  name: string;
  /** At most 26. */
  columns: readonly Column[];
  /** From the first on, each with its cells from column A; a row without cells stays empty. */
  rows: readonly (readonly Cell[])[];
}

export const SPREADSHEET = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

/** The row with the column titles of a printed sheet; all down to it stays in view. */
const TITLE_ROW = 4;

/** Spreadsheet programs take no longer text in a cell. */
const LONGEST_TEXT = 32_767;

/** In points. */
const LINE_HEIGHT = 15;
const ROW_PADDING = 4;
const TALLEST_ROW = 409;
/** Of a column's width: letters are wider than the digits that it counts, and words wrap whole. */
const USED_WIDTH = 0.85;

function columnLetter(index: number): string {
  return String.fromCharCode(65 + index);
}

/** The sheet's last cell, such as G12. */
export function lastCell({columns, rows}: Sheet): {column: string; row: number} {
  return {column: columnLetter(columns.length - 1), row: rows.length};
}

/** Every sheet prints a page wide on A4. `printed`: in landscape, with fixed titles and a filter. */
export function sheetXml(sheet: Sheet, {printed}: {printed: boolean}): string {
  const {columns, rows} = sheet;
  const {column, row} = lastCell(sheet);
  const titles = `<pane ySplit="${TITLE_ROW}" topLeftCell="A${TITLE_ROW + 1}" activePane="bottomLeft" state="frozen"/>`;
  const before = `<sheetViews><sheetView workbookViewId="0">${titles}</sheetView></sheetViews>`;
  const after = `<autoFilter ref="A${TITLE_ROW}:${column}${row}"/><printOptions horizontalCentered="1"/><pageMargins left="0.3" right="0.3" top="0.5" bottom="0.5" header="0.2" footer="0.2"/>`;
  const page = `<pageSetup paperSize="9" orientation="${printed ? 'landscape' : 'portrait'}" fitToWidth="1" fitToHeight="0"/>`;
  const content = `<cols>${columns.map(colXml).join('')}</cols><sheetData>${rows.map((cells, index) => rowXml(sheet, cells, index)).join('')}</sheetData>`;
  return `<worksheet xmlns="${SPREADSHEET}"><sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>${printed ? before + content + after : content}${page}</worksheet>`;
}

function colXml({width, hidden}: Column, index: number): string {
  const number = index + 1;
  return `<col min="${number}" max="${number}" width="${width}"${hidden ? ' hidden="1"' : ''} customWidth="1"/>`;
}

/** What the texts of a row need: not every program works that out itself. */
function rowHeight(columns: readonly Column[], cells: readonly Cell[]): number {
  const lines = columns.map(({width, hidden}, index) => {
    const value = cells[index]?.value;
    if (typeof value !== 'string' || hidden) return 0;
    const linesOf = (text: string) => Math.max(1, Math.ceil(text.length / (width * USED_WIDTH)));
    return value.split('\n').reduce((sum, text) => sum + linesOf(text), 0);
  });
  return Math.min(Math.max(1, ...lines) * LINE_HEIGHT + ROW_PADDING, TALLEST_ROW);
}

function rowXml({columns}: Sheet, cells: readonly Cell[], index: number): string {
  if (cells.length === 0) return '';
  const number = index + 1;
  return `<row r="${number}" ht="${rowHeight(columns, cells)}">${cells.map((cell, column) => cellXml(cell, columnLetter(column) + number)).join('')}</row>`;
}

function cellXml({value, style}: Cell, reference: string): string {
  const start = `<c r="${reference}"${style === undefined ? '' : ` s="${style}"`}`;
  if (value === null) return `${start}/>`;
  // What is no number would make the whole workbook unreadable.
  if (Number.isFinite(value)) return `${start}><v>${value}</v></c>`;
  const text = markupText(String(value).slice(0, LONGEST_TEXT));
  return `${start} t="inlineStr"><is><t xml:space="preserve">${text}</t></is></c>`;
}
