import {cutCell} from './table-cell';
import {attribute, elements, unescapeXml} from './xlsx-cells-xml';
import type {XmlElement} from './xlsx-cells-xml';

/** The unpacked workbook: bytes by path inside the archive. */
type WorkbookEntries = Readonly<Record<string, Uint8Array>>;

const MAX_ROWS = 20000;
/** Price lists use a handful of columns; a single cell far to the right must not fill the memory. */
const MAX_COLUMNS = 256;
/** Of all texts, each place counting as one more: a few kilobytes can repeat one text for ever. */
const MAX_CHARACTERS = 10_000_000;

/** The cell texts of the first sheet, rows and columns at their places. Raises when there are too many. */
export function readXlsxCells(entries: WorkbookEntries): string[][] {
  const [first] = listedSheets(entries);
  const sheet = entryText(entries, first?.path ?? 'xl/worksheets/sheet1.xml');
  return sheetCells(sheet, sharedStrings(entries), {left: MAX_CHARACTERS});
}

/** The same of every sheet, in the order in which they are shown. */
export function readXlsxSheets(entries: WorkbookEntries): {name: string; rows: string[][]}[] {
  const shared = sharedStrings(entries);
  const room = {left: MAX_CHARACTERS};
  const listed = listedSheets(entries).filter(({path}) => path !== undefined);
  const loose = Object.keys(entries)
    .filter(path => /^xl\/worksheets\/[^/]+\.xml$/.test(path))
    .map(path => ({name: '', path}));
  return (listed.length > 0 ? listed : loose).map(({name, path = ''}) => ({
    name,
    rows: sheetCells(entryText(entries, path), shared, room),
  }));
}

function sheetCells(xml: string, shared: readonly string[], room: {left: number}): string[][] {
  const grid: string[][] = [];
  for (const row of elements(xml, 'row')) {
    const number = attribute(row, 'r');
    const index = number === null ? grid.length : Number(number) - 1;
    if (index >= MAX_ROWS) break;
    if (!Number.isInteger(index) || index < 0) continue;
    while (grid.length < index) grid.push([]);
    const cells = (grid[index] = rowCells(row, shared));
    room.left -= cells.reduce((sum, text) => sum + text.length + 1, 0);
    if (room.left < 0) throw new RangeError('The workbook says too much');
  }
  return grid;
}

function entryText(entries: WorkbookEntries, path: string): string {
  return Object.hasOwn(entries, path) ? new TextDecoder().decode(entries[path]) : '';
}

/** A sheet has no path where the workbook names a part that it lacks. */
function listedSheets(entries: WorkbookEntries): {name: string; path?: string}[] {
  const links = elements(entryText(entries, 'xl/_rels/workbook.xml.rels'), 'Relationship');
  const targets = new Map(
    Array.from(links, link => [attribute(link, 'Id'), attribute(link, 'Target')]),
  );
  return Array.from(elements(entryText(entries, 'xl/workbook.xml'), 'sheet'), sheet => {
    const target = targets.get(attribute(sheet, 'r:id'));
    const path =
      target && (target.startsWith('/') ? target.slice(1) : `xl/${target.replace(/^\.\//, '')}`);
    return {
      name: attribute(sheet, 'name') ?? '',
      ...(path && Object.hasOwn(entries, path) && {path}),
    };
  });
}

function sharedStrings(entries: WorkbookEntries): string[] {
  return Array.from(elements(entryText(entries, 'xl/sharedStrings.xml'), 'si'), joinedText);
}

/** The runs of a rich text are one text. */
function joinedText(element: XmlElement): string {
  return Array.from(elements(element.content, 't'), run => unescapeXml(run.content)).join('');
}

function rowCells(row: XmlElement, shared: readonly string[]): string[] {
  const cells: string[] = [];
  let column = -1;
  for (const cell of elements(row.content, 'c')) {
    column = columnOf(attribute(cell, 'r')) ?? column + 1;
    if (column >= MAX_COLUMNS) continue;
    while (cells.length < column) cells.push('');
    cells[column] = cutCell(cellText(cell, shared));
  }
  return cells;
}

/** A is 0, Z is 25, AA is 26. */
export function columnOf(reference: string | null): number | null {
  const letters = /^[a-z]+/i.exec(reference ?? '')?.[0];
  if (!letters) return null;
  return (
    [...letters.toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1
  );
}

function cellText(cell: XmlElement, shared: readonly string[]): string {
  const [element] = elements(cell.content, 'v');
  const value = element?.content ?? '';
  switch (attribute(cell, 't')) {
    case 's':
      return shared[parseInt(value, 10)] ?? '';
    case 'inlineStr':
      return joinedText(cell);
    case 'str':
    case 'e':
      return unescapeXml(value);
    case 'b':
      return value === '1' ? 'ИСТИНА' : value === '0' ? 'ЛОЖЬ' : '';
    default:
      return numberText(value);
  }
}

/** Without the noise of double precision: 0.30000000000000004 is 0.3. */
function numberText(value: string): string {
  const number = value.trim() === '' ? NaN : Number(value);
  return Number.isFinite(number) ? String(Number(number.toPrecision(15))) : value;
}
