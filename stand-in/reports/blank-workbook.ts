import {strFromU8, strToU8, unzipSync, zipSync} from 'fflate';
import type {Cell, Sheet, Workbook} from 'xlsx-populate';
import XlsxPopulate from 'xlsx-populate';
import {columnOf} from '#/domain/xlsx-cells';
import {MIB} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import {draggedFormula} from './dragged-formula';
import {FormulaResults} from './formula-results';

/** Excel offers to repair a file that goes beyond these. */
export const MAX_ROW = 1_048_576;
export const MAX_COLUMN = 16_384;

/** A small file can hold a workbook that fills the memory, and its markup grows once more when it is read. */
const MAX_UNPACKED_BYTES = 60 * MIB;
const MAX_MARKUP_BYTES = 4 * MIB;
/** Up to the last row and to the last cell of each: the library walks over those that don't exist, too. */
const MAX_PLACES = 3_000_000;
/** Of all columns and page breaks: the library counts up to the end that each one claims. */
const MAX_CLAIMED = 20_000_000;
const MAX_MERGED = 10_000;
/** Of a sheet; a form says what it is long before that. */
const MAX_CELLS_TOLD = 2000;

// The library makes a number of a text of digits, and a tax number would print as 5E+11.
// Such texts carry a mark while it reads them.
const PART_WITH_TEXTS = /^xl\/(worksheets\/[^/]+|sharedStrings)\.xml$/;
const TEXT_OF_DIGITS = /(<(?:si|is)><t(?: [^<>]*)?>)(-?[\d.]+<\/t>)/g;
const MARK = '\ue000';
const CLAIMED_END = /\smax\s*=\s*["']([^"']*)/g;

const BOOK = 'xl/workbook.xml';

/** A range by its corners, rows and columns counted from 1. */
export interface MergedRange {
  top: number;
  left: number;
  bottom: number;
  right: number;
}

export async function openBlank(bytes: Uint8Array): Promise<Workbook> {
  try {
    const parts = unpacked(bytes);
    for (const [path, xml] of Object.entries(parts)) {
      if (PART_WITH_TEXTS.test(path)) parts[path] = strToU8(checkedTexts(strFromU8(xml)));
    }
    // Packed anew, for the library would unpack more than the directory declares.
    const workbook = await XlsxPopulate.fromDataAsync(zipSync(parts, {level: 0}));
    workbook.sheets().forEach(checkExtent);
    workbook.sheets().flatMap(cellsIn).forEach(unmarkDigits);
    workbook.sheets().forEach(separateFormulas);
    return workbook;
  } catch (error) {
    if (error instanceof Refusal) throw error;
    throw new Refusal(422, 'Не получилось открыть бланк. Пересохраните его в Excel как .xlsx.');
  }
}

function unpacked(bytes: Uint8Array): Record<string, Uint8Array> {
  const room = {all: MAX_UNPACKED_BYTES, markup: MAX_MARKUP_BYTES};
  return unzipSync(bytes, {
    filter({name, size, originalSize}) {
      const taken = Math.max(size, originalSize);
      room.all -= taken;
      if (/\.(xml|rels)$/i.test(name)) room.markup -= taken;
      if (room.all < 0 || room.markup < 0) throw tooLarge();
      return !name.endsWith('/');
    },
  });
}

function tooLarge(): Refusal {
  return new Refusal(422, 'Бланк слишком большой. Оставьте в файле только лист с формой.');
}

function checkedTexts(xml: string): string {
  const ends = Array.from(xml.matchAll(CLAIMED_END), ([, end]) => Number(end));
  const claimed = ends.reduce((sum, end) => sum + (end <= MAX_ROW ? end : Infinity), 0);
  if (claimed > MAX_CLAIMED) throw tooLarge();
  return xml.replace(TEXT_OF_DIGITS, `$1${MARK}$2`);
}

function checkExtent(sheet: Sheet): void {
  const widths = rowsIn(sheet).map(row => row._cells.length);
  const places = widths.reduce((sum, width) => sum + width, sheet._rows.length);
  const isBeyond = sheet._rows.length > MAX_ROW + 1 || widths.some(width => width > MAX_COLUMN + 1);
  const merged = Object.keys(sheet._mergeCells).length;
  if (isBeyond || places > MAX_PLACES || merged > MAX_MERGED) throw tooLarge();
}

function unmarkDigits(cell: Cell): void {
  const value = cell.value();
  if (typeof value === 'string' && value.startsWith(MARK)) cell.value(value.slice(1));
}

/** A formula that was dragged over several cells is kept in the first: the library empties them all with it. */
function separateFormulas(sheet: Sheet): void {
  const sharing = cellsIn(sheet).filter(cell => cell._sharedFormulaId !== undefined);
  const firsts = new Map(
    sharing.flatMap(cell => (cell._formulaRef ? [[cell._sharedFormulaId, cell]] : [])),
  );
  const own = sharing.flatMap(cell => {
    const first = firsts.get(cell._sharedFormulaId);
    const formula = first?.formula();
    if (!first || !formula) return [];
    const rows = cell.rowNumber() - first.rowNumber();
    const columns = cell.columnNumber() - first.columnNumber();
    return [{cell, formula: draggedFormula(formula, rows, columns)}];
  });
  for (const {cell} of own) cell.clear();
  for (const {cell, formula} of own) cell.formula(formula);
}

/** Previews on phones and in messengers work nothing out, and would show an empty total. */
function storeResults(workbook: Workbook): void {
  const results = new FormulaResults(workbook);
  for (const cell of workbook.sheets().flatMap(cellsIn)) {
    const result = results.resultOf(cell);
    if (result === undefined || result === null) continue;
    const type = {string: 'str', boolean: 'b', number: 'n'}[typeof result as 'string'];
    cell._remainingAttributes = {...cell._remainingAttributes, t: type};
    cell._remainingChildren = [
      {name: 'v', children: [typeof result === 'boolean' ? Number(result) : result]},
    ];
  }
}

/** A spreadsheet program takes none of our results on trust. */
function recalculated(xml: string): string {
  return xml.replace(/<calcPr(?![^>]*fullCalcOnLoad)/, '$& fullCalcOnLoad="1"');
}

/** The library writes the parts that a file came without as empty ones, which are no XML. */
export async function blankBytes(workbook: Workbook): Promise<Uint8Array> {
  // What was written may lie far from the rest.
  workbook.sheets().forEach(checkExtent);
  storeResults(workbook);
  const written = await workbook.outputAsync();
  const parts = unzipSync(written, {filter: ({originalSize}) => originalSize > 0});
  return zipSync({...parts, [BOOK]: strToU8(recalculated(strFromU8(parts[BOOK]!)))});
}

/** Those that exist: most of a sheet is holes. */
function rowsIn(sheet: Sheet) {
  return Object.values(sheet._rows).filter(row => row !== undefined);
}

function cellsIn(sheet: Sheet): Cell[] {
  return rowsIn(sheet).flatMap(row => Object.values(row._cells).filter(cell => cell !== undefined));
}

export function mergedRanges(sheet: Sheet): MergedRange[] {
  return Object.keys(sheet._mergeCells).map(address => {
    const [first = '', last = first] = address.split(':');
    const [top, bottom] = [first, last].map(corner => Number(/\d+$/.exec(corner)?.[0]));
    const [left, right] = [first, last].map(corner => (columnOf(corner) ?? NaN) + 1);
    return {top, left, bottom, right} as MergedRange;
  });
}

/** Whether the file holds that row. */
export function hasRow(sheet: Sheet, row: number): boolean {
  return sheet._rows[row] !== undefined;
}

/** The number of the last row that the file holds. */
export function lastRow(sheet: Sheet): number {
  return sheet._rows.length - 1;
}

/** The blank in words, for a model to find the places of a report in. */
export function blankText(workbook: Workbook): string {
  return workbook.sheets().map(sheetText).join('\n\n');
}

function sheetText(sheet: Sheet): string {
  const filled = cellsIn(sheet).flatMap(cellLines);
  const merged = Object.keys(sheet._mergeCells).slice(0, MAX_CELLS_TOLD);
  return [
    `Лист «${sheet.name()}»`,
    ...filled.slice(0, MAX_CELLS_TOLD),
    ...(merged.length > 0 ? [`Объединены: ${merged.join(', ')}`] : []),
  ].join('\n');
}

function cellLines(cell: Cell): string[] {
  const text = cellText(cell).replace(/\s+/g, ' ').trim().slice(0, 300);
  return text ? [`${cell.address()}: ${text}`] : [];
}

function cellText(cell: Cell): string {
  const formula = cell.formula();
  if (formula) return `=${formula}`;
  const value = cell.value() ?? '';
  return typeof value === 'object' ? (value.text?.() ?? '') : String(value);
}
