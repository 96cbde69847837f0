import {strFromU8, strToU8, unzipSync, zipSync} from 'fflate';
import type {Cell, Sheet, Workbook} from 'xlsx-populate';
import XlsxPopulate from 'xlsx-populate';
import {MIB} from '../frame/incoming';
import {Refusal} from '../frame/refusal';

/** A small file can hold a workbook that fills the memory. */
const MAX_UNPACKED_BYTES = 60 * MIB;
/** Of a sheet; a form says what it is long before that. */
const MAX_CELLS_TOLD = 2000;

// The library makes a number of a text of digits, and a tax number would print as 5E+11.
// Such texts carry a mark while it reads them.
const PART_WITH_TEXTS = /^xl\/(worksheets\/[^/]+|sharedStrings)\.xml$/;
const TEXT_OF_DIGITS = /(<(?:si|is)><t(?: [^<>]*)?>)(-?[\d.]+<\/t>)/g;
const MARK = '\ue000';

export async function openBlank(bytes: Uint8Array): Promise<Workbook> {
  try {
    const parts = unpacked(bytes);
    for (const [path, xml] of Object.entries(parts)) {
      if (PART_WITH_TEXTS.test(path)) parts[path] = withMarkedDigits(xml);
    }
    // Packed anew, for the library would unpack more than the directory declares.
    const workbook = await XlsxPopulate.fromDataAsync(zipSync(parts, {level: 0}));
    workbook.sheets().flatMap(cellsIn).forEach(unmarkDigits);
    return workbook;
  } catch (error) {
    if (error instanceof Refusal) throw error;
    throw new Refusal(422, 'Не получилось открыть бланк. Пересохраните его в Excel как .xlsx.');
  }
}

function unpacked(bytes: Uint8Array): Record<string, Uint8Array> {
  let total = 0;
  return unzipSync(bytes, {
    filter({name, size, originalSize}) {
      total += Math.max(size, originalSize);
      if (total <= MAX_UNPACKED_BYTES) return !name.endsWith('/');
      throw new Refusal(422, 'Бланк слишком большой. Оставьте в файле только лист с формой.');
    },
  });
}

function withMarkedDigits(xml: Uint8Array): Uint8Array {
  return strToU8(strFromU8(xml).replace(TEXT_OF_DIGITS, `$1${MARK}$2`));
}

function unmarkDigits(cell: Cell): void {
  const value = cell.value();
  if (typeof value === 'string' && value.startsWith(MARK)) cell.value(value.slice(1));
}

/** The library writes the parts that a file came without as empty ones, which are no XML. */
export async function blankBytes(workbook: Workbook): Promise<Uint8Array> {
  const written = await workbook.outputAsync();
  return zipSync(unzipSync(written, {filter: ({originalSize}) => originalSize > 0}));
}

function cellsIn(sheet: Sheet): Cell[] {
  return sheet._rows.flatMap(row => row?._cells.filter(cell => cell !== undefined) ?? []);
}

export function mergedRanges(sheet: Sheet): string[] {
  return Object.keys(sheet._mergeCells);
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
  const merged = mergedRanges(sheet).slice(0, MAX_CELLS_TOLD);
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
