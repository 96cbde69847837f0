import {strFromU8, strToU8, unzipSync, zipSync} from 'fflate';
import type {Cell, Sheet, Workbook} from 'xlsx-populate';
import XlsxPopulate from 'xlsx-populate';
import {MIB} from '../frame/incoming';
import {Refusal} from '../frame/refusal';

/** A small file can hold a workbook that fills the memory. */
const MAX_UNPACKED_BYTES = 60 * MIB;
/** Of a sheet; a form says what it is long before that. */
const MAX_CELLS_TOLD = 2000;

const SHARED_TEXTS = 'xl/sharedStrings.xml';

export async function openBlank(bytes: Uint8Array): Promise<Workbook> {
  try {
    const parts = unpacked(bytes);
    if (parts[SHARED_TEXTS]) parts[SHARED_TEXTS] = digitsAsText(parts[SHARED_TEXTS]);
    // Packed anew, for the library would unpack more than the directory declares.
    return await XlsxPopulate.fromDataAsync(zipSync(parts, {level: 0}));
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

/** The library makes a number of a plain text of digits: a tax number would print as 5E+11. */
function digitsAsText(xml: Uint8Array): Uint8Array {
  const digits = /<si>(<t(?: [^<>]*)?>-?[\d.]+<\/t>)<\/si>/g;
  return strToU8(strFromU8(xml).replace(digits, '<si><r>$1</r></si>'));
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
  const filled = sheet._rows.flatMap(row => row?._cells.flatMap(cellLines) ?? []);
  const merged = mergedRanges(sheet).slice(0, MAX_CELLS_TOLD);
  return [
    `Лист «${sheet.name()}»`,
    ...filled.slice(0, MAX_CELLS_TOLD),
    ...(merged.length > 0 ? [`Объединены: ${merged.join(', ')}`] : []),
  ].join('\n');
}

function cellLines(cell: Cell | undefined): string[] {
  const text = cell && cellText(cell).replace(/\s+/g, ' ').trim().slice(0, 300);
  return text ? [`${cell.address()}: ${text}`] : [];
}

function cellText(cell: Cell): string {
  const formula = cell.formula();
  if (formula) return `=${formula}`;
  const value = cell.value() ?? '';
  return typeof value === 'object' ? (value.text?.() ?? '') : String(value);
}
